// Loads the three sample clips and imports them into the editing page.
import { Failure } from '../../rules/failure.ts';

export async function until<T>(find: () => T | null | undefined | false): Promise<T> {
  const end = performance.now() + 30_000;
  for (;;) {
    const found = find();
    if (found) return found;
    if (performance.now() >= end) throw new Failure('页面还在准备，请稍后再试。');
    await new Promise(resolve => setTimeout(resolve, 100));
  }
}

export async function sampleClip(number: number): Promise<Blob> {
  const reply = await fetch(`/demo-media/scene-${number}.webm`, { cache: 'no-store', signal: AbortSignal.timeout(30_000) }).catch(
    () => null,
  );
  if (!reply?.ok) throw new Failure(`第 ${number} 段本地样片读取失败，请重新打开模拟体验。`);
  const clip = await reply.blob();
  if (!clip.size || !clip.type.startsWith('video/')) throw new Failure(`第 ${number} 段本地样片内容无效。`);
  return clip;
}

/** Imports the sample clips into the editing page: once per page load, and only if the page has no clips yet. */
export async function importSampleClips(page: Window): Promise<void> {
  const clips = await Promise.all([1, 2, 3].map(sampleClip));
  const editor = await until(() => page.RozudovuAutoEdit);
  await editor.ready;
  const { dataset } = page.document.documentElement;
  const { hasClips, busy } = editor.workflowStatus();
  if (dataset.demoClips || hasClips || busy) return;
  dataset.demoClips = 'true';
  const files = clips.map((clip, index) => new File([clip], `星光旅行-${index + 1}.webm`, { type: 'video/webm' }));
  await editor.importLocalFiles(files);
}
