/*
 * Shows a sample video and turns a pointer drag over it into a region in percent of the frame. The
 * video's metadata first reports the frame size through `loaded`; drawing is possible only once
 * the parent passes a size back as `frame`. During a drag the box is local state, and the parent
 * gets a region only when the pointer is released.
 */
import type { VNode } from 'preact';
import { useRef, useState } from 'preact/hooks';
import type { Region } from '../../../../rules/video-models.ts';
import { type FrameSize, insideFrame, type Point, spanning } from './regions.ts';

interface StageProps {
  address: string;
  /** Absent while the stage is hidden: the video's size isn't known, or another aspect ratio is being edited. */
  frame?: FrameSize;
  region?: Region;
  disabled: boolean;
  loaded(frame: FrameSize): void;
  failed(): void;
  drawn(region: Region, frame: FrameSize): void;
}

type StageEvent = PointerEvent & { currentTarget: HTMLElement };

/** The first frame of a sample video, over which a region is drawn with the pointer. */
export function Stage({ address, frame, region, disabled, loaded, failed, drawn }: StageProps): VNode {
  // A ref, because the next event must see the change at once, without waiting for a rendering.
  const drag = useRef<{ pointer: number; start: Point } | null>(null);
  const [dragged, setDragged] = useState<Region>();

  function placeOf(event: StageEvent, size: FrameSize): Point {
    const box = event.currentTarget.getBoundingClientRect();
    return insideFrame(
      { x: (100 * (event.clientX - box.left)) / box.width, y: (100 * (event.clientY - box.top)) / box.height },
      size,
    );
  }

  // Gives undefined for a pointer that didn't start the drag, so a second finger can't change the
  // box.
  const spanTo = (event: StageEvent) =>
    frame && drag.current?.pointer === event.pointerId ? spanning(drag.current.start, placeOf(event, frame)) : undefined;

  function begin(event: StageEvent): void {
    if (event.button !== 0 || disabled || drag.current || !frame) return;
    // With the capture, moves and the release still arrive here when the pointer leaves the stage;
    // insideFrame() then limits the position.
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { pointer: event.pointerId, start: placeOf(event, frame) };
  }

  function end(event: PointerEvent): void {
    if (drag.current?.pointer !== event.pointerId) return;
    drag.current = null;
    setDragged(undefined);
  }

  function release(event: StageEvent): void {
    // Must be computed before end(), which clears the start point. The loss of capture that
    // follows a release calls end() again, which finds no drag and does nothing.
    const span = spanTo(event);
    end(event);
    if (span && frame) drawn(span, frame);
  }

  // The box being drawn hides the stored region until the drag ends or is cancelled.
  const box = dragged ?? region;
  return (
    <div
      class="watermark-stage"
      hidden={!frame}
      onPointerDown={begin}
      onPointerMove={event => setDragged(spanTo(event) ?? dragged)}
      onPointerUp={release}
      onPointerCancel={end}
      onLostPointerCapture={end}
    >
      <video
        src={address}
        muted
        preload="auto"
        onLoadedMetadata={({ currentTarget: { videoWidth: width, videoHeight: height } }) =>
          width && height ? loaded({ width, height }) : failed()
        }
        onError={failed}
      />
      {box && (
        <div class="watermark-box" style={{ left: `${box.x}%`, top: `${box.y}%`, width: `${box.w}%`, height: `${box.h}%` }} />
      )}
    </div>
  );
}
