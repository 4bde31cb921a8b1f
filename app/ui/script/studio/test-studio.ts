// For tests: the real studio, with a page that keeps its saves in memory, a cloud whose replies the test gives, and plug-ins that
// do nothing.
import { vi } from 'vitest';
import { type Answer, StudioRequestError } from '../../kit/durable-request.ts';
import { newEpisode } from '../core/episodes.ts';
import type { NovelScriptDraft, StudioRequest } from '../core/types.ts';
import { emptyDraft } from '../draft/draft.ts';
import type { StudioHost, StudioPlugins } from './contract.ts';
import { createScriptStudio } from './studio.ts';

export const refusal = (code: string, details?: Answer): Error => new StudioRequestError(code, { code, details });

/** One shot for each line of the text. */
export const shotsOf = (text: string) =>
  text.split('\n').flatMap(line => (line ? [{ title: '镜头', text: line, prompt: `拍摄 ${line}` }] : []));

/** Lines of about a hundred characters; seventeen of them fill one request. */
export const scriptOf = (lines: number): string =>
  Array.from({ length: lines }, (_, index) => `第${index}句${'雨落长街'.repeat(24)}。\n`).join('');

export function draftWith(...scripts: string[]): NovelScriptDraft {
  const episodes = scripts.map((script, index) => newEpisode({ title: `集${index + 1}`, script, inputKind: 'script' }));
  return { ...emptyDraft(), episodes, studio: { styleChoice: { type: 'preset', id: 'ink', version: 1 } } };
}

export function defaultAnswer({ action, text, kinds }: StudioRequest): Answer {
  if (action === 'split') return { shots: shotsOf(text) };
  if (action === 'analyze') return { prompt: `描述 ${text}` };
  return { assets: kinds?.map(kind => ({ kind, name: kind, description: '', evidence: [text.slice(0, 3)] })) };
}

/** Returns a promise that never resolves. It rejects when the signal is aborted, like a fetch. */
export const neverAnswer = (signal?: AbortSignal): Promise<never> =>
  new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)));

export function testStudio(draft: NovelScriptDraft, received: StudioRequest[] = []) {
  const disk = { draft: structuredClone(draft), points: [] as NovelScriptDraft[], full: false };
  const cloud = {
    /** Every posted body, including those from before a restart. */
    received,
    answer: (body: StudioRequest, _signal?: AbortSignal): Answer | Promise<Answer> => defaultAnswer(body),
  };
  const host: StudioHost = {
    projectId: 'project',
    owner: () => 'demo',
    draft: () => draft,
    active: () => true,
    locked: () => false,
    guard() {},
    edit(change) {
      change();
      void host.save();
    },
    type: change => host.edit(change),
    async save({ archiveCurrent } = {}) {
      if (disk.full) throw new Error('disk full');
      if (archiveCurrent) disk.points.push(disk.draft);
      disk.draft = JSON.parse(JSON.stringify(draft));
    },
    flush: async () => {},
    render: () => studio.beforeRender(),
    models: async () => {},
    status: vi.fn(),
    retract() {},
    download() {},
    busy() {},
    preflight: vi.fn(async () => 'model-1'),
    async request(path, body, options) {
      if (body) received.push(structuredClone(body) as StudioRequest);
      const known = body ? received.at(-1) : received.find(({ requestId }) => path.includes(requestId));
      if (!known) throw refusal('script_request_missing');
      return cloud.answer(known, options?.signal);
    },
  };
  const nothing = () => {};
  const members = { style: { name: () => '水墨', templateName: nothing, refresh: nothing }, selectKind: async () => true };
  const idle = () => new Proxy(members, { get: (own, name) => Reflect.get(own, name) ?? nothing }) as never;
  const factories = { assets: idle, adaptation: idle, manual: idle, template: idle, repair: idle, workbench: idle };
  const studio = createScriptStudio<StudioPlugins>(host, factories);
  studio.beforeRender();
  return {
    studio,
    host,
    disk,
    cloud,
    draft,
    /** Waits until every task has ended. */
    idle: () => vi.waitUntil(() => !studio.running()),
    /** Closes the page, and opens it again with the saved draft. */
    restart() {
      const saved = disk.draft;
      studio.close();
      sessionStorage.clear();
      return testStudio(saved, received);
    },
  };
}
