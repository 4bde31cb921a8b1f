// The functions that the automatic editing page offers to a page that embeds it. Their errors have a message for the user.

/** The whole state of an edit. All other fields are private to the editing page: store them and hand them back unchanged. */
export interface EditingSnapshot {
  owner: string;
  projectId: string;
  episodeId: string;
}

export interface RozudovuAutoEdit {
  cleanup(): void;
  /** Settles when the account and its settings have been read. */
  ready: Promise<void>;
  /** Takes an `EditingManifest`, and checks it. */
  importWorkflow(manifest: unknown, options?: { replace?: boolean }): Promise<void>;
  importDialogueTrack(file: File, assetIds: readonly string[]): Promise<void>;
  exportProjectSnapshot(): Promise<EditingSnapshot>;
  restoreProjectSnapshot(snapshot: EditingSnapshot): Promise<void>;
  exportOriginalClips(options?: { name?: string; status?(text: string): void; signal?: AbortSignal }): Promise<unknown>;
  importLocalFiles(files: Iterable<File>): Promise<{ added: number; total: number; errors: string[] }>;
  workflowStatus(): { signature: string; hasClips: boolean; clipCount: number; busy: boolean };
}

declare global {
  interface PageGlobals {
    RozudovuAutoEdit?: RozudovuAutoEdit;
  }
}
