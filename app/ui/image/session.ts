// What the features of the image page share: who is signed in, the project, the status line, and redrawing.
import { messageOf } from '../../rules/failure.ts';
import { notice } from '../../rules/notice.ts';
import type { ImagePageAccount } from '../kit/contracts/image.ts';
import type { DaveduProjects, RozudovuLibrary } from '../kit/contracts/projects.ts';
import { withUserMessage } from '../kit/request.ts';
import { capture, type Scope } from '../kit/scope.ts';
import type { ImageResultRecord } from './records/record.ts';

type StatusType = 'error' | 'success' | '';
export type Panel = 'composer' | 'gallery';

export const READY = '准备就绪';

export interface SessionOptions {
  projects?: Pick<DaveduProjects, 'enabled' | 'id' | 'ready' | 'requireCurrent'>;
  library?: RozudovuLibrary;
  draw?(panel: Panel): void;
}

export class Session {
  user: ImagePageAccount | null = null;
  /** Goes up with every change of account, including a sign-out. */
  accountSessionVersion = 0;
  /** False until the first account load has answered. */
  checked = false;
  status: { text: string; type: StatusType } = { text: READY, type: '' };
  readonly projects: SessionOptions['projects'];
  readonly library: SessionOptions['library'];
  private readonly stale = new Set<Panel>();

  constructor(private readonly options: SessionOptions) {
    this.projects = options.projects;
    this.library = options.library;
  }

  get owner(): string {
    return this.user?.username ?? '';
  }

  get projectId(): string {
    return this.projects?.id() ?? '';
  }

  /** True if the media library keeps this account's files on the disk. */
  get isLocal(): boolean {
    return this.library?.isLocal() === true;
  }

  /** After a wait, the result tells whether the same account is still signed in. */
  capture(): Scope {
    return capture(() => this.accountSessionVersion);
  }

  canManageImage(record: ImageResultRecord | undefined): record is ImageResultRecord {
    if (!record || !this.owner || record.owner !== this.owner) return false;
    return !this.projects?.enabled || (this.projectId !== '' && record.projectId === this.projectId);
  }

  /** True if the gallery shows the image. Images of the script studio are shown in the studio instead. */
  galleryImage(record: ImageResultRecord): boolean {
    return this.canManageImage(record) && !record.sourceAsset?.studioDocument;
  }

  setStatus(message: string, type: StatusType = ''): void {
    this.status = { text: notice.text(message), type };
    this.redraw('composer');
  }

  report(error: unknown, fallback: string): void {
    this.setStatus(messageOf(withUserMessage(error), fallback), 'error');
  }

  setCredits(credits: number): void {
    if (this.user) this.user = { ...this.user, credits };
    this.redraw();
  }

  /** Several changes in one step are drawn once. */
  redraw(only?: Panel): void {
    if (!this.stale.size) queueMicrotask(() => this.drawNow());
    for (const panel of only ? [only] : (['composer', 'gallery'] as const)) this.stale.add(panel);
  }

  /** Draws immediately, for callers that need the changed elements in their next line. */
  drawNow(): void {
    const panels = [...this.stale];
    this.stale.clear();
    for (const panel of panels) this.options.draw?.(panel);
  }
}
