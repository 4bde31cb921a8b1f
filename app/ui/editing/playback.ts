// Connects the three parts of the page that make sound: the preview, the imported sounds and the exported episodes. When one of
// them starts to play, it stops the others. The only exception: a raw clip in the preview doesn't stop the imported music.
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
  // Every redraw of the page updates the position, so this also runs after the music volume was changed.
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

  /** Stops previews and recordings. A hidden page paints no frames, so a recording would show a frozen picture. */
  function onHidden(): void {
    stopPreviews();
    const { job } = host.state;
    if (job?.kind === 'export' && isRecording(job))
      fail(job, new Failure('录制时页面已切到后台，导出已停止。请保持页面在前台。'));
  }

  return { preview, expanded, sounds, outputs, pauseAll, onHidden };
}
