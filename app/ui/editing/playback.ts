// Joins the three things on the page that make sound, the preview, the auditions and the exported episodes: whichever starts
// silences the others.
import { Failure } from '../../rules/failure.ts';
import { fail, isRecording } from '../kit/media/clips/job.ts';
import { publishEngines } from './engines.ts';
import { Outputs } from './export/outputs.ts';
import type { EditingHost } from './host.ts';
import { Sounds } from './media/sounds.ts';
import { createExpandedPreview } from './preview/expanded.ts';
import { PreviewPlayer } from './preview/player.ts';

export type Playback = ReturnType<typeof createPlayback>;

export function createPlayback(host: EditingHost) {
  publishEngines();
  const sounds: Sounds = new Sounds(host, {
    stopTimeline: () => preview.stopTimeline(),
    pauseOutput: () => outputs.player.pause(),
    clearOutputs: () => outputs.clearOutputs(),
  });
  const outputs: Outputs = new Outputs(host, {
    sounds: () => sounds,
    silence() {
      stopPreviews();
      sounds.player.pause();
    },
  });
  const preview: PreviewPlayer = new PreviewPlayer(host, {
    sounds: () => sounds,
    silence(withMusic) {
      sounds.stopAudition();
      outputs.player.pause();
      if (withMusic) sounds.player.pause();
    },
    closeExpanded: () => expanded.closeExpandedPreview(false),
  });
  const expanded = createExpandedPreview(host, preview);
  // Every redraw of the page refreshes the position, so a changed music volume arrives here too.
  preview.onPosition(() => sounds.music && sounds.followVolume());

  function stopPreviews(): void {
    sounds.stopAudition();
    preview.stopTimeline();
  }

  function pauseAll(): void {
    stopPreviews();
    sounds.player.pause();
    outputs.player.pause();
  }

  /** A hidden page paints no frames: a recording that went on would hold a frozen picture. */
  function onHidden(): void {
    stopPreviews();
    const { job } = host.state;
    if (job?.kind === 'export' && isRecording(job))
      fail(job, new Failure('录制时页面已切到后台，导出已停止。请保持页面在前台。'));
  }

  return { preview, expanded, sounds, outputs, pauseAll, onHidden };
}
