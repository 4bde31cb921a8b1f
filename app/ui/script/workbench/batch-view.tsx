/*
 * Draws the batch step around the video page that BatchFrame keeps alive. The toolbar and the
 * preview read the frame's state and call its methods, and the frame asks the studio to render
 * when that state changes. BatchWorkspace puts the frame element into the page and must stay
 * mounted across steps, while BatchStep gives way to it once the frame is shown. Links caught
 * inside the frame come back as `details` and open in a dialog above it.
 */
import type { VNode } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { messageOf } from '../../../rules/failure.ts';
import { Button } from '../../kit/design/button.tsx';
import { giveFocusBack } from '../../kit/design/dialog.tsx';
import type { PageParts } from '../page/parts.ts';
import { ShownDialog } from '../page/shown-dialog.tsx';
import { BatchPreview, BatchTools } from '../studio/views/index.ts';
import type { BatchFrame } from './batch-frame.ts';

type Props = Pick<PageParts, 'studio'>;

/** The batch step's part of the toolbar. */
export function BatchToolbar({ studio }: Props): VNode {
  const { batch } = studio.plugins.workbench;
  // A load failure hides the import status until the frame loads successfully, which clears the
  // failure.
  const { text, error } = batch.loadFailure ? { text: batch.loadFailure, error: true } : studio.batchImport.status;
  return (
    <>
      <p id="studioBatchStatus" class={error ? 'hint page-status is-error' : 'hint page-status'} role="status" title={text}>
        {batch.loading ? '正在读取批量工作区…' : text}
      </p>
      {batch.loadFailure && (
        <Button disabled={batch.loading} onClick={() => batch.openRunner().catch(failure => batch.fail(messageOf(failure)))}>
          重新打开批量工作区
        </Button>
      )}
      <BatchTools studio={studio} />
    </>
  );
}

export function BatchStep({ studio }: Props): VNode | null {
  const { batch } = studio.plugins.workbench;
  // Opening the runner sets `shown`, so the preview disappears at once, even while the frame is
  // still loading.
  if (batch.shown) return null;
  return (
    <BatchPreview studio={studio}>
      <Button onClick={() => studio.attempt(() => batch.openRunner())}>继续上次批量</Button>
    </BatchPreview>
  );
}

function Details({ batch, url, opener }: { batch: BatchFrame; url: URL; opener: HTMLElement }): VNode {
  const title = url.pathname === '/billing.html' ? '余额与消费明细' : '查看详情';
  const close = () => batch.closeDetails();
  // The dialog covers the frame, so when it closes, focus returns to the link inside the frame
  // that opened it.
  return (
    <ShownDialog
      label="查看详情"
      class="wide batch-details"
      onDismiss={close}
      onDrawn={element => element.addEventListener('close', () => giveFocusBack(opener), { once: true })}
    >
      <header class="row">
        <h2>{title}</h2>
        <Button class="end" onClick={close}>
          关闭
        </Button>
      </header>
      <iframe key={url.href} title={title} src={url.href} />
    </ShownDialog>
  );
}

/** Drawn in every step, at the same place: moving the frame would reload its page. */
export function BatchWorkspace({ batch }: { batch: BatchFrame }): VNode {
  const place = useRef<HTMLDivElement>(null);
  // There is no dependency list because the frame is created outside Preact, between two drawings.
  // The `isConnected` test appends it just once, as appending it again would reload it.
  useLayoutEffect(() => {
    if (batch.frame && !batch.frame.isConnected) place.current?.append(batch.frame);
  });
  // The place is hidden and not removed, so a running batch keeps its page.
  return (
    <>
      <div id="studioBatchWorkspace" ref={place} hidden={!batch.shown} />
      {batch.details && <Details batch={batch} {...batch.details} />}
    </>
  );
}
