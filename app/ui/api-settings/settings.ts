// The AI service that a user has chosen for each purpose: the stored setting, and the form that edits it.

export const PURPOSES = {
  reasoning: {
    title: '通用推理',
    about: '用于资产提示词完善。资产提取与分镜选择“跟随通用推理”时，也会使用这一项。',
    sources: ['custom'],
  },
  assets: {
    title: '资产提取',
    about: '用于从剧本中识别人物、场景和道具。可独立配置，也可跟随通用推理。',
    sources: ['custom', 'inherit'],
  },
  storyboard: {
    title: '分镜',
    about: '用于 AI 切分镜和分镜资产分析。可独立配置，也可跟随通用推理。',
    sources: ['custom', 'inherit'],
  },
  image: {
    title: '生图',
    about: '用于 AI 生图、项目参考图和资产批量生图，所有生图入口共用这一项。',
    sources: ['site', 'custom'],
  },
} as const;

export type Purpose = keyof typeof PURPOSES;
export const isPurpose = (name: string): name is Purpose => Object.hasOwn(PURPOSES, name);

interface OwnService {
  endpoint?: string;
  model?: string;
  keyConfigured?: boolean;
}

export interface Settings extends OwnService {
  source?: string;
  selectionSource?: string;
  configured?: boolean;
  site?: { model?: string; configured?: boolean };
  custom?: OwnService;
  purpose?: string;
}

export interface Form {
  source: string;
  endpoint: string;
  model: string;
  apiKey: string;
}

export const ownService = (settings: Settings | null): OwnService => settings?.custom ?? settings ?? {};

/** "script" and "editing" are older names for "custom". */
export function choiceOf({ selectionSource, source, keyConfigured }: Settings): string {
  if (selectionSource) return selectionSource;
  return (source ? ['script', 'editing', 'custom'].includes(source) : keyConfigured) ? 'custom' : 'site';
}

/** The site's own service only makes images. If it is stored for another purpose, that purpose counts as not set up. */
export function normalize(purpose: Purpose, settings: Settings): Settings {
  if (purpose === 'image' || (settings.source !== 'site' && settings.selectionSource !== 'site')) return settings;
  const selectionSource = settings.selectionSource === 'inherit' ? 'inherit' : 'custom';
  return {
    ...settings,
    source: 'custom',
    selectionSource,
    configured: false,
    model: '',
    endpoint: '',
    keyConfigured: false,
    site: undefined,
  };
}

export function formOf(purpose: Purpose, settings: Settings | null): Form {
  const { endpoint = '', model = '' } = ownService(settings);
  return { source: settings ? choiceOf(settings) : PURPOSES[purpose].sources[0], endpoint, model, apiKey: '' };
}

export function effectiveText(settings: Settings | null): string {
  if (!settings) return '尚未读取';
  if (!settings.configured) return '尚未配置可用接口';
  const site = settings.source === 'site';
  const model = (site && settings.site?.model) || settings.model || settings.custom?.model || '已配置模型';
  return `${site ? '站内 API' : '自定义 API'} · ${model}`;
}

/** Returns true if the user must enter a key. A stored key is only sent to the address that it was entered for. */
export function lacksKey(purpose: Purpose, settings: Settings | null, form: Form): boolean {
  if (form.source !== 'custom' || form.apiKey.trim()) return false;
  const ending = purpose === 'image' ? /\/images\/generations$/ : /\/chat\/completions$/;
  const base = (address = '') => address.trim().replace(/\/+$/, '').replace(ending, '');
  const stored = ownService(settings);
  return !stored.keyConfigured || base(stored.endpoint) !== base(form.endpoint);
}

export const modelNames = (listed: unknown[]): string[] => [
  ...new Set(listed.filter((name): name is string => typeof name === 'string' && name.trim() !== '' && name.length <= 200)),
];
