// What the host page and its framed pages offer each other.
import type { WorkflowVideoService } from './video.ts';

/** What the host gives every page that it keeps in a frame. Other pages don't have it. */
export interface RozudovuWorkspace {
  isActive(): boolean;
  setOwner(name: string): void;
  resetSession(): void;
  removeProject(id: string): void;
  videoService(): Promise<WorkflowVideoService>;
  openVideoPreview(url: string): boolean;
  /** Opens a page of the workspace. For any other address, does nothing and returns false: the caller then loads the address. */
  navigate(url: string): boolean;
}

export interface RozudovuWorkspaceHost {
  /** Opens a page of the workspace. For any other address, does nothing and returns false. */
  navigate(url: string): boolean;
  videoService(): Promise<WorkflowVideoService>;
}

declare global {
  interface PageGlobals {
    RozudovuWorkspace?: RozudovuWorkspace;
    RozudovuWorkspaceHost?: RozudovuWorkspaceHost;
    /** Set on the host's window when the account's session ends. After that, pages close without asking the user. */
    workspaceSessionEnded?: true;
    openWorkspaceImagePreview?: (picture: string | Blob) => void;
    DaveduCreativeNavigation?: { sync(): void };
  }
}
