// Puts the state of the editing page into a project package and reads it back. The files are stored beside the state, which
// refers to them by name. No screen uses this module. Only tests and other unused modules import it.
import { readGlobal } from '../../../../rules/globals.ts';
import { own } from '../../../../rules/records.ts';
import { windowOfFrame } from '../../frames.ts';
import { type PackagedEditor, packageRecord } from '../package-cache.ts';

export const SOUNDS = ['music', 'flashSound', 'dialogue'] as const;

/** What a package has to know of the editing page's snapshot. All other fields are copied unchanged. */
type EditorSnapshot = {
  owner: string;
  projectId: string;
  episodeId?: string;
  clips: { id: string; file: Blob }[];
  outputs?: { blob: Blob; srtBlob?: Blob | null }[];
} & { [Field in (typeof SOUNDS)[number]]?: { name: string; file: Blob } | null };

/** Puts the snapshot's files into `files`. */
export function packEditor(snapshot: EditorSnapshot, files: Record<string, Blob>): PackagedEditor {
  const { music, flashSound, dialogue, clips, outputs = [], ...rest } = snapshot;
  const entry = (ending: string, file: Blob) => {
    const name = `editor/${snapshot.episodeId || 'base'}-${ending}`;
    files[name] = file;
    return name;
  };
  const packed: PackagedEditor = {
    ...rest,
    clips: clips.map(({ file, ...clip }, index) => ({ ...clip, fileEntry: entry(`clip-${index}`, file) })),
    outputs: outputs.map(({ blob, srtBlob, ...output }, index) => ({
      ...output,
      blobEntry: entry(`output-${index}`, blob),
      // An episode without dialogue has an empty subtitle file, and a package holds no empty file.
      ...(srtBlob?.size ? { srtEntry: entry(`output-${index}-srt`, srtBlob) } : {}),
    })),
  };
  for (const field of SOUNDS) {
    const { file, ...sound } = snapshot[field] ?? { name: '' };
    packed[field] = file ? { ...sound, fileEntry: entry(field, file) } : null;
  }
  return packed;
}

/** The episode's snapshot from the package that was last restored, with its files put back. */
export async function packagedEditor(owner: string, project: string, episodeId = ''): Promise<EditorSnapshot | null> {
  const record = await packageRecord(owner, project);
  const packed = record?.metadata.editors?.find(editor => (editor.episodeId ?? '') === episodeId);
  if (!record || !packed) return null;
  const { music, flashSound, dialogue, clips, outputs = [], ...rest } = packed;
  const fileOf = (name: string) => own(record.files, name) ?? new Blob();
  const snapshot: EditorSnapshot = {
    ...rest,
    clips: clips.map(({ fileEntry, ...clip }) => ({ ...clip, file: fileOf(fileEntry) })),
    outputs: outputs.map(({ blobEntry, srtEntry, ...output }) => ({
      ...output,
      blob: fileOf(blobEntry),
      srtBlob: srtEntry ? fileOf(srtEntry) : null,
    })),
  };
  for (const field of SOUNDS) {
    const { fileEntry, ...sound } = packed[field] ?? { name: '' };
    snapshot[field] = fileEntry ? { ...sound, file: fileOf(fileEntry) } : null;
  }
  return snapshot;
}

/** The snapshots of the editing pages that are open inside this page, by episode. */
export async function openEditors(owner: string, project: string): Promise<Map<string, EditorSnapshot>> {
  const snapshots = new Map<string, EditorSnapshot>();
  for (const frame of document.querySelectorAll<HTMLIFrameElement>('iframe.workflow-edit-frame')) {
    const page = readGlobal<{ exportProjectSnapshot?(): Promise<EditorSnapshot> }>(windowOfFrame(frame), 'RozudovuAutoEdit');
    const snapshot = await page?.exportProjectSnapshot?.();
    if (snapshot?.owner === owner && snapshot.projectId === project) snapshots.set(snapshot.episodeId ?? '', snapshot);
  }
  return snapshots;
}
