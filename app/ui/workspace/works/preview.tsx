// The small picture of a work, and the player for a video or a sound. The player loads the file when the user presses play.
import type { VNode } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { Button } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { unload } from '../../kit/media/media.ts';
import type { VideoThumbnails } from '../../kit/media/video-posters.ts';
import { kindOf, nameOf, type Work } from './rows.ts';

const Failed = ({ retry }: { retry(): void }): VNode => (
  <p class="work-preview-failed" role="alert">
    预览未加载成功。
    <Button kind="quiet" size="s" onClick={retry}>
      重试预览
    </Button>
  </p>
);

/** Needs the content as its `key`, so that a failed preview isn't kept when the work gets other content. */
export function Picture({ work }: { work: Work }): VNode {
  const [failed, setFailed] = useState(false);
  const { thumbnailUrl, dataUrl = '' } = work;
  return (
    <>
      <button
        type="button"
        class="work-media picture"
        aria-label={`查看大图 ${nameOf(work)}`}
        disabled={failed}
        onClick={() => window.openWorkspaceImagePreview?.(dataUrl)}
      >
        {!failed && (
          <img src={thumbnailUrl || dataUrl} alt={nameOf(work)} loading="lazy" decoding="async" onError={() => setFailed(true)} />
        )}
      </button>
      {failed && <Failed retry={() => setFailed(false)} />}
    </>
  );
}

export function Poster({ source, posters, play }: { source: string; posters: VideoThumbnails; play(): void }): VNode {
  const still = useRef<HTMLVideoElement>(null);
  const [state, setState] = useState('loading');
  useLayoutEffect(() => {
    const element = still.current;
    if (!element) return;
    posters.add(element, source, ready => setState(ready ? 'ready' : 'unavailable'));
    return () => posters.remove(element);
  }, [source]);
  return (
    <button type="button" class="work-media picture work-play" aria-label="播放视频预览" title="播放视频预览" onClick={play}>
      <video ref={still} preload="none" muted data-poster={state} />
      {state === 'unavailable' && <span>点击播放预览</span>}
      <Icon name="play" />
    </button>
  );
}

export function Player({ work }: { work: Work }): VNode {
  const player = useRef<HTMLVideoElement>(null);
  const [failed, setFailed] = useState(false);
  const start = () => {
    const element = player.current;
    if (!element) return;
    setFailed(false);
    element.src = work.dataUrl ?? '';
    // Pausing before the first frame rejects `play()` with an AbortError. That isn't a failure.
    element.play().catch((error: Error) => error.name !== 'AbortError' && setFailed(true));
  };
  useLayoutEffect(() => {
    const element = player.current;
    start();
    return () => void (element && unload(element));
  }, []);
  const events = { ref: player, controls: true, onError: () => setFailed(true), onLoadedData: () => setFailed(false) };
  return (
    <>
      {kindOf(work) === 'video' ? (
        <video class="work-player" playsInline {...events} />
      ) : (
        <audio class="work-player" {...events} />
      )}
      {failed && <Failed retry={start} />}
    </>
  );
}
