// The content of the fold "提取设置".
import './panel.css';
import type { ComponentChildren, VNode } from 'preact';
import { useState } from 'preact/hooks';
import { ASSET_KINDS } from '../../../../rules/asset-kinds.ts';
import { PROMPT_FILE_ACCEPT } from '../../../../rules/prompt-files.ts';
import { cut } from '../../../../rules/text.ts';
import { FileButton } from '../../../kit/design/file-button.tsx';
import { Button } from '../../../kit/design/button.tsx';
import { Checkbox } from '../../../kit/design/checkbox.tsx';
import { Filter } from '../../../kit/design/tabs.tsx';
import { selectedExtractionShots, studioAssetSource, studioSettings } from '../../core/settings.ts';
import type { AssetKind, StudioEpisode, StudioSettings } from '../../core/types.ts';
import { Choice } from '../../studio/views/choice.tsx';
import type { AssetHost } from '../host.ts';
import { Fold, StatusLine } from '../parts.tsx';
import { extractionKind, extractionLabel, extractionTemplate, savedTemplate, styleExtractionTemplate } from './core.ts';
import type { ExtractionSettings } from './settings.ts';

const MAX_NAMED = 6;
const SOURCES = [
  { value: 'script', label: '原文剧本' },
  { value: 'shots', label: '本集分镜' },
] as const;
const SCOPES = [
  { value: 'all', label: '全量' },
  { value: 'key', label: '关键资产' },
] as const;

/**
 * The settings hold for one render only. Changes go through `panel`, which saves them and renders
 * again, so the parts below keep no copies of their own.
 */
interface KindProps {
  panel: ExtractionSettings;
  settings: StudioSettings;
  episode: StudioEpisode | undefined;
  kind: AssetKind;
}

/**
 * Without a kind, the assets of all kinds are counted. Without an episode, the text falls back to
 * a general title and zeros.
 */
function overviewText(episode: StudioEpisode | undefined, kind: AssetKind | undefined): string {
  const names = (episode?.assets ?? []).filter(asset => !kind || asset.kind === kind).map(asset => asset.name);
  // Eight names give the first six followed by 等; exactly six are listed without it. The text is
  // built even when there are no names, but is then not used.
  const listed = `（${names.slice(0, MAX_NAMED).join('、')}${names.length > MAX_NAMED ? '等' : ''}）`;
  return [
    episode?.title || '当前集',
    `原文 ${(episode?.script.length ?? 0).toLocaleString()} 字`,
    `${episode?.shots?.length ?? 0} 镜`,
    `已有 ${names.length} 项${kind ? extractionLabel(kind) : '资产（人物、场景、道具）'}${names.length ? listed : ''}`,
  ].join(' · ');
}

function ShotSelection({ panel, settings, episode }: KindProps & { episode: StudioEpisode }): VNode {
  const [open, setOpen] = useState(false);
  const shots = episode.shots ?? [];
  const chosen = new Set(selectedExtractionShots(episode, settings).map(({ shot }) => shot.id));
  const disabled = panel.locked();
  /** Without `ids`, all shots are used, including those added later. */
  const save = (ids?: string[]) => {
    // A change replaces the whole field, so the copy has to carry the choices made for other
    // episodes.
    const extractionShotIds = { ...settings.extractionShotIds };
    // An empty list is a choice too: `save([])` stores that no shot is selected, whereas `save()`
    // removes the entry and so selects all of them.
    if (ids) extractionShotIds[episode.id] = ids;
    else delete extractionShotIds[episode.id];
    return panel.change({ extractionShotIds });
  };
  // Rebuilds the list from the episode's shots, which keeps their order and drops ids that no
  // longer exist. With shots a, b and c and only a and c chosen, checking b stores a, b, c. That
  // is still a fixed list, so a shot added later isn't part of it; only the button for all shots
  // gives that.
  const toggle = (id: string, checked: boolean) =>
    save(shots.map(shot => shot.id).filter(other => (other === id ? checked : chosen.has(other))));
  return (
    <Fold title="选择提取分镜" hint={`已选 ${chosen.size} / ${shots.length} 镜`} open={open} onToggle={setOpen}>
      <div class="row">
        <Button size="s" disabled={disabled} onClick={() => save()}>
          使用全部分镜
        </Button>
        <Button size="s" disabled={disabled} onClick={() => save([])}>
          取消全选
        </Button>
      </div>
      <div class="extraction-shots">
        {open &&
          shots.map((shot, index) => (
            <Checkbox
              key={shot.id}
              title={shot.title}
              checked={chosen.has(shot.id)}
              disabled={disabled}
              onChange={checked => toggle(shot.id, checked)}
            >
              {`${index + 1}. ${shot.title}`}
            </Checkbox>
          ))}
      </div>
    </Fold>
  );
}

function TemplateRow({ panel, settings, kind }: KindProps): VNode {
  const saved = savedTemplate(settings, kind);
  const ofStyle = styleExtractionTemplate(settings, kind);
  // A saved admin template is shown as the default entry, so it must not appear a second time as
  // the user's own.
  const own = saved?.source === 'admin' ? undefined : saved;
  // `saveTemplate` takes the chosen prompt out of this list, so a template isn't offered both as
  // 'saved' and by its index.
  const unused = settings.ownTemplates?.[kind] ?? [];
  const options = [
    { value: 'default', label: panel.templateName(kind) || `默认模板 · 后台${extractionLabel(kind)}提取` },
    ...(ofStyle ? [{ value: 'style', label: ofStyle.name }] : []),
    ...(own ? [{ value: 'saved', label: own.name }] : []),
    ...unused.map(({ name, prompt }, index) => ({ value: `${index}`, label: `${name}：${cut(prompt.trim(), 24)}` })),
  ];
  // A saved admin template means that the default was picked over the art style, so 'style' is
  // shown only when nothing is saved. With a custom style and no saved template the value is
  // 'style'; after `useDefault` it is 'default', although the style's entry is still offered.
  const withoutOwn = ofStyle && !saved ? 'style' : 'default';
  const disabled = panel.locked();
  const choose = (value: string) => {
    // This stores the admin template explicitly, because merely removing the saved one would let a
    // custom art style apply. Removing it is what `followStyle` does.
    if (value === 'default') void panel.useDefault();
    if (value === 'style') void panel.followStyle();
    // Only the unused templates have numeric values: '1' finds the second one. The words give NaN,
    // which finds nothing, so picking 'saved' again changes nothing.
    const template = unused[Number(value)];
    if (template) void panel.useOwn(template);
  };
  return (
    <div class="row extraction-template">
      <span class="scope">
        <span class="label">提示词模板</span>
        <Choice
          label="当前类型提取模板"
          value={own ? 'saved' : withoutOwn}
          options={options}
          disabled={disabled}
          onChange={choose}
        />
      </span>
      <Button kind="quiet" size="s" disabled={disabled} onClick={panel.chooseSkill}>
        选择模板
      </Button>
      <FileButton
        kind="quiet"
        size="s"
        accept={PROMPT_FILE_ACCEPT}
        disabled={disabled}
        onOpen={panel.beginUpload}
        onFiles={panel.upload}
      >
        上传提示词
      </FileButton>
      <Button kind="quiet" size="s" disabled={disabled} onClick={panel.editTemplate}>
        调整提示词
      </Button>
    </div>
  );
}

/** The texts may be very long, so they are drawn only while the section is open. */
function Preview({ settings, episode, kind }: KindProps): VNode {
  const [open, setOpen] = useState(false);
  const label = extractionLabel(kind);
  const template = extractionTemplate(settings, kind);
  // The admin template's own `prompt` is empty, so the preview would be blank without this note.
  const adminNote = `使用当前画风的后台${label}提取模板，提示词正文由服务器保管。可上传、选择或编写自己的模板。`;
  return (
    <Fold title="预览提取提示词与内容" open={open} onToggle={setOpen}>
      {open && (
        <div class="pair">
          <div class="field">
            <span>{label}提取提示词</span>
            <pre class="text-preview">{template.source === 'admin' ? adminNote : template.prompt}</pre>
          </div>
          <div class="field">
            <span>{settings.extractionSource === 'shots' ? '本集分镜内容' : '本集原文'}</span>
            <pre class="text-preview">{episode && studioAssetSource(episode, settings)}</pre>
          </div>
        </div>
      )}
      <p class="hint">
        按当前类型和模板提取，长文本会分批处理。默认模板由后台按人物、场景、道具分别维护；上传或自定义模板按所选正文提取。
      </p>
    </Fold>
  );
}

function KindOptions(props: KindProps): VNode {
  const { panel, settings, episode, kind } = props;
  const label = extractionLabel(kind);
  const fromShots = settings.extractionSource === 'shots';
  // Stays 0 without an episode; the number appears in the summary only when shots are the source.
  const shots = episode && fromShots ? selectedExtractionShots(episode, settings).length : 0;
  const summary = fromShots
    ? `从本集所选 ${shots} 镜的原文与描述提取${label}；没有分镜时请先切分或改选原文。`
    : `从当前集完整剧本提取${label}；“更多”中可处理整部剧本的同类资产。`;
  const disabled = panel.locked();
  return (
    <>
      <div class="row extraction-options">
        <span class="scope">
          <span class="label">数据来源</span>
          <Filter
            label="数据来源"
            value={settings.extractionSource}
            choices={SOURCES.map(source => ({ ...source, disabled }))}
            onChange={extractionSource => panel.change({ extractionSource })}
          />
        </span>
        <span class="scope">
          <span class="label">提取范围</span>
          <Choice
            label="提取范围"
            value={settings.scope}
            options={SCOPES}
            disabled={disabled}
            onChange={scope => panel.change({ scope })}
          />
        </span>
        <p class="hint">{summary}</p>
      </div>
      {fromShots && episode && <ShotSelection {...props} episode={episode} />}
      <TemplateRow {...props} />
      <Preview {...props} />
    </>
  );
}

interface PanelProps {
  host: AssetHost;
  panel: ExtractionSettings;
  modelChoice: ComponentChildren;
}

export function ExtractionPanel({ host, panel, modelChoice }: PanelProps): VNode | null {
  const draft = host.draft();
  if (!draft) return null;
  const settings = studioSettings(draft);
  const episode = host.episode();
  // The settings name one kind even while the list shows all of them, with characters as the
  // fallback. The filter below therefore keeps a kind selected when `allKinds` is true, while the
  // overview counts everything and the options of a single kind are hidden.
  const kind = extractionKind(settings);
  const allKinds = host.view.filter === 'all';
  const overview = overviewText(episode, allKinds ? undefined : kind);
  // The counts cover the current episode only. The choices are disabled under the same two
  // conditions that make `apply` refuse a change of kind; `locked`, which the other controls use,
  // would also block the switch during a running task.
  const kinds = ASSET_KINDS.map(value => ({
    value,
    label: `${extractionLabel(value)} ${episode?.assets?.filter(asset => asset.kind === value).length ?? 0}`,
    disabled: panel.busy() || host.blocked(),
  }));
  return (
    <div class="extraction-settings">
      <div class="row">
        <Filter label="选择提取类型" value={kind} choices={kinds} onChange={panel.switchKind} />
        <p class="hint one-line number" title={overview}>
          {overview}
        </p>
      </div>
      {modelChoice}
      {allKinds ? (
        <p class="hint">
          全部资产按人物、场景、道具分别提取，沿用各分类保存的来源与模板；点击左侧分类可调整对应设置。提取结果需确认后添加。
        </p>
      ) : (
        <KindOptions panel={panel} settings={settings} episode={episode} kind={kind} />
      )}
      {panel.status().text && <StatusLine status={panel.status()} />}
    </div>
  );
}
