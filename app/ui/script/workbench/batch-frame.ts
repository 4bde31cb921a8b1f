// The batch runner belongs to the video page, so the batch step shows that page in a frame. The runner is used only while the
// video page and the studio have the same account and project.
import { pageEvent } from '../../../rules/events.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import type { DaveduBatchRunner, StudioBatchPayload } from '../../kit/contracts/batch.ts';
import { embedded, windowOfFrame } from '../../kit/frames.ts';
import { plainClick } from '../../kit/page/links.ts';
import type { StudioContext } from '../studio/contract.ts';
import { BATCH_STYLE, BATCH_STYLE_ID } from './batch-style.ts';

const VIDEO_PAGE = '/index.html';
const READY_TIMEOUT = { ms: 45_000, everyMs: 150, late: '批量工作区读取超时，可点击打开按钮重试；现有分镜保持。' };

export class BatchFrame {
  /** Made when it is first opened, and then kept: the page in it continues to work while another step is shown. */
  frame: HTMLIFrameElement | undefined;
  /** True while the video page is shown in place of the studio's preview. */
  shown = false;
  loadFailure = '';
  /** The page behind a link that the user clicked in the frame. It is shown in a dialog. */
  details: { url: URL; opener: HTMLElement } | undefined;

  private waiting: Promise<DaveduBatchRunner> | undefined;

  constructor(private readonly studio: StudioContext) {}

  get loading(): boolean {
    return this.waiting !== undefined;
  }

  private get address(): string {
    return `${VIDEO_PAGE}?project=${encodeURIComponent(this.studio.projectId)}#generate`;
  }

  private videoPage(): Window | undefined {
    const page = this.frame && windowOfFrame(this.frame);
    return page?.location.pathname === VIDEO_PAGE ? page : undefined;
  }

  private runner(): DaveduBatchRunner | undefined {
    const page = this.videoPage();
    const projects = page?.DaveduProjects;
    if (!page || projects?.owner() !== this.studio.owner() || projects.id() !== this.studio.projectId) return undefined;
    this.restyle(page.document);
    return page.DaveduBatchRunner;
  }

  private check(): void {
    if (this.studio.closed()) throw new Failure('项目已关闭');
    this.studio.guard();
  }

  private restyle(page: Document): void {
    if (page.getElementById(BATCH_STYLE_ID)) return;
    page.head.append(Object.assign(page.createElement('style'), { id: BATCH_STYLE_ID, textContent: BATCH_STYLE }));
    page.addEventListener('click', event => this.keepLinkInside(event), { capture: true });
  }

  /** Opens links in a dialog. Following a link in the frame would end the running batch. */
  private keepLinkInside(event: MouseEvent): void {
    const link = plainClick(event);
    const url = link && new URL(link.href);
    if (!url || url.origin !== location.origin || url.pathname === VIDEO_PAGE) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    this.details = { url, opener: link };
    this.studio.render();
  }

  closeDetails(): void {
    this.details = undefined;
    this.studio.render();
  }

  private loaded(frame: HTMLIFrameElement): void {
    if (this.studio.closed()) return;
    const page = this.videoPage();
    frame.hidden = !page;
    if (page) this.restyle(page.document);
    else this.fail('批量工作区已离开制作页面，请重新打开；现有分镜保持。');
  }

  fail(message: string): void {
    this.loadFailure = message;
    this.studio.render();
  }

  private async load(): Promise<DaveduBatchRunner> {
    if (!this.frame) {
      const frame = document.createElement('iframe');
      Object.assign(frame, {
        title: '当前项目批量视频制作',
        allow: 'autoplay; fullscreen; clipboard-read; clipboard-write',
        src: this.address,
      });
      frame.addEventListener('load', () => this.loaded(frame));
      this.frame = frame;
    } else if (!this.videoPage()) this.frame.src = this.address;
    // Hide the video page until it knows its account: until then it is dark, even in the light theme.
    if (!this.runner()) this.frame.style.visibility = 'hidden';
    const checkedFrame = () => {
      this.check();
      return this.frame;
    };
    try {
      const runner = await embedded(checkedFrame, () => this.runner(), READY_TIMEOUT);
      this.studio.retract(this.loadFailure);
      this.loadFailure = '';
      return runner;
    } catch (error) {
      this.fail(messageOf(error));
      throw error;
    } finally {
      this.frame?.style.removeProperty('visibility');
    }
  }

  /** All callers share one wait. */
  private async open(): Promise<DaveduBatchRunner> {
    this.check();
    this.shown = true;
    this.waiting ??= this.load().finally(() => {
      this.waiting = undefined;
      this.studio.render();
    });
    this.studio.render();
    return this.waiting;
  }

  async openRunner(): Promise<void> {
    await (await this.open()).open();
  }

  async importBatch(payload: StudioBatchPayload): Promise<void> {
    try {
      const runner = await this.open();
      this.check();
      await runner.importStudio(payload);
      this.check();
    } catch (error) {
      this.shown = false;
      throw error;
    } finally {
      this.studio.render();
    }
  }

  async prepareRestart(options: { discardUnsaved?: boolean }): Promise<void> {
    await this.videoPage()?.DaveduUpdateRestartPage?.(options);
  }

  close(): void {
    this.details = undefined;
    if (this.frame) windowOfFrame(this.frame)?.dispatchEvent(pageEvent('workspace:session-end'));
    this.frame?.remove();
    this.frame = undefined;
  }
}
