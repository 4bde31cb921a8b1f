// Sample services: providers for the sample models. With `sampleWorks`, there are also balance monitors, adaptations and a skill.
import type { ProviderOptions } from '../../../app/rules/video-models.ts';
import type { Cloud } from '../../index.ts';
import type { Skills } from '../../library/library.ts';
import { DAY } from '../../video/tasks.ts';
import { type Monitor, monitorsOf, NEW_MONITOR } from './balance-monitor.ts';
import { providersOf, upscaleOf } from './bindings.ts';
import { digestOf, type KeptKey } from './upstreams.ts';

/**
 * The digest and the mask are made from a plain name, so sample keys can be told apart although no
 * real key stands behind them.
 */
const sampleKey = (name: string): KeptKey => ({
  digest: digestOf(name),
  maskedKey: `********${digestOf(name).slice(0, 4)}`,
  rejected: false,
});

const optionsOf = (withChannels: boolean): ProviderOptions => ({
  auth_type: 'bearer',
  models_path: withChannels ? '/v1/models?channel=standard' : '/v1/models',
  default_model_config: {
    request_mode: 'json',
    create_method: 'POST',
    query_method: 'GET',
    create_path: '/v1/videos',
    query_path: '/v1/videos/{id}',
    task_id_path: 'id',
    status_path: 'status',
    video_url_path: 'video.url',
    success_values: ['succeeded'],
    failed_values: ['failed'],
    request_config: { model_field: 'model', prompt_field: 'prompt', processing_values: ['queued', 'running'] },
  },
});

/** Runs at every start, and does something only where the sample models have no provider yet. */
export function addSampleServices(cloud: Cloud): void {
  const { models } = cloud.catalog;
  // Only undefined counts as unbound. A model whose provider was removed has an empty
  // `apiConfigId`, so it is left alone and the removed sample provider doesn't come back at the
  // next start.
  const unbound = [...models.values()].filter(model => model.apiConfigId === undefined);
  if (!unbound.length) return;
  // The key periods begin 30 days back, so that tasks created since then count for the sample key.
  const startedAt = Math.floor(cloud.clock.now()) - 30 * DAY;
  cloud.state.together(() => {
    // There is one provider for each distinct `apiName`, in the order in which the models first
    // mention them.
    for (const name of new Set(unbound.map(model => model.apiName))) {
      const own = unbound.filter(model => model.apiName === name);
      const id = providersOf(cloud).size + 1;
      // The host name uses the first model's id up to its first hyphen: `yunjing` for
      // `yunjing-2-pro`. Only provider 2 gets a model list with channels.
      providersOf(cloud).set(String(id), {
        id,
        name,
        apiBaseUrl: `https://api.${own[0]?.id.split('-')[0]}.example`,
        enabled: true,
        providerOptions: optionsOf(id === 2),
        periods: [{ ...sampleKey(name), startedAt }],
        standby: [],
        rotatingModels: [],
        updatedAt: startedAt,
      });
      // A sample model's `upscale` has to be expressed in its `callConfig` as well.
      // `changeAndUpdateModels` works it out anew from there at the next change, and would
      // otherwise clear it.
      for (const model of own)
        models.patch(model.id, {
          apiConfigId: String(id),
          callConfig: model.upscale ? { request_config: { video_upscale: { enabled: true, mode: 'service' } } } : {},
        });
    }
    // `resolution` is the value that models get as their `upscale`.
    const fields = { protocol: 'nimbus', apiModel: 'clear-standard', resolution: '1080p' };
    upscaleOf(cloud).set('service', { enabled: true, endpoint: 'https://api.nimbus.example', key: sampleKey('upscale'), fields });
    for (const { id } of cloud.studio.models.records.values())
      cloud.state.table<KeptKey>('inference-keys').set(id, sampleKey(id));
  });
}

/**
 * The story is the input of both sample adaptations, and the script is the result of the one that
 * succeeds.
 */
const STORY = '雨夜，沈青梧推开临江客栈的门。掌柜抬头道：“客官，打尖还是住店？”沈青梧放下斗笠：“等一个人。”';
const SCRIPT = '第1集\n1-1 夜 内 临江客栈\n△ 沈青梧推门而入。\n掌柜：客官，打尖还是住店？\n沈青梧：等一个人。';

/**
 * Writes under fixed ids without looking for existing records. A second call replaces the same
 * monitors and requests, and the user's entry in `skills` is replaced as a whole.
 */
export function addSampleActivity(cloud: Cloud, username: string): void {
  const now = cloud.clock.now();
  // The raw values lie on both sides of their thresholds, 2864.5 against 300 and 18.2 against 50,
  // while the last monitor has no key and takes its other values from `NEW_MONITOR`.
  const monitors: (Partial<Monitor> & Pick<Monitor, 'id' | 'name'>)[] = [
    { id: 'yunjing', name: '云境', unit: '元', raw: 2864.5, threshold: 300, key: sampleKey('yunjing') },
    {
      id: 'rozudovu',
      name: 'Rozudovu',
      adapter: 'workbench',
      unit: '美元',
      raw: 18.2,
      threshold: 50,
      key: sampleKey('rozudovu'),
    },
    { id: 'heyan', name: '鹤岩' },
  ];
  // The order of the spreads matters: the monitor's own fields come last and win over the
  // defaults.
  for (const monitor of monitors)
    monitorsOf(cloud).set(monitor.id, { ...NEW_MONITOR, origin: `https://api.${monitor.id}.example`, ...monitor });

  const outcomes = [
    { status: 502, value: { ok: false, error: '推理服务响应超时', code: 'upstream_timeout' } },
    { status: 200, value: { ok: true, script: SCRIPT } },
  ];
  for (const [index, outcome] of outcomes.entries()) {
    const requestId = `sample-adaptation-${index + 1}`;
    // The failed request is dated 3 hours back and the successful one 2 hours back, like a second
    // attempt.
    const createdAt = now - (3 - index) * 3_600_000;
    const asked = { action: 'adapt', projectId: 'linjiang-inn', body: { title: '临江客栈 · 第一章', text: STORY }, bodyHash: '' };
    const record = { ...outcome, ...asked, requestId, username, model: 'writer-long', amount: 0, createdAt, readyAt: createdAt };
    // The user name is part of the key because the request ids are the same for every user.
    cloud.studio.requests.records.set(`${username}:${requestId}`, record);
  }
  const skill = { id: 'skill-sample', name: '武侠分镜写法', prompt: '每个镜头只写一个动作，先写景别，再写人物。', version: 1 };
  const records = { [skill.id]: { ...skill, skillPackage: null, skillNote: '', source: '', siteSkill: null } };
  cloud.state.table<Skills>('skills').set(username, { revision: 1, records, savedAt: now - DAY });
}
