// What the host page and its framed pages offer each other.
import type { WorkflowVideoService } from './video.ts';

/** What the host gives every page that it keeps in a frame. Absent on a page that stands alone. */
export interface RozudovuWorkspace {
  isActive(): boolean;
  setOwner(name: string): void;
  resetSession(): void;
  removeProject(id: string): void;
  videoService(): Promise<WorkflowVideoService>;
  openVideoPreview(url: string): boolean;
  /** False, with nothing done, when the address is no page of the workspace: the caller then loads it itself. */
  navigate(url: string): boolean;
}

export interface RozudovuWorkspaceHost {
  /** False, with nothing done, when the address is no page of the workspace. */
  navigate(url: string): boolean;
  videoService(): Promise<WorkflowVideoService>;
}

declare global {
  interface PageGlobals {
    RozudovuWorkspace?: RozudovuWorkspace;
    RozudovuWorkspaceHost?: RozudovuWorkspaceHost;
    /** Set on the host's window when the account's session ends. From then on no page may ask before it is closed. */
    workspaceSessionEnded?: true;
    openWorkspaceImagePreview?: (picture: string | Blob) => void;
    DaveduCreativeNavigation?: { sync(): void };
  }
}
