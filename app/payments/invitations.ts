/**
 * Keeps the invitation that came with the installer until a registration has used it. It is added to the registration here, where
 * no page can change it.
 */
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { writeRecord } from '../disk/record-file.ts';
import { objectOf } from '../rules/records.ts';
import type { DesktopApp, DesktopWindow } from '../shell/types.ts';

export interface InvitationRecord {
  code: string;
  proof: string;
  receipt: string;
}

const FILE_FORM = /^\[Invitation\]\r?\nCode=([0-9a-f]{32})\r?\nProof=([0-9a-f]{64})\r?\nReceipt=([0-9-]{8,100})$/;
const LONGEST_FILE = 512;
const KEPT_RECEIPTS = 64;

export function installerInvitation(text: string): InvitationRecord | undefined {
  if (text.length > LONGEST_FILE) return undefined;
  // `trim` also removes a byte-order mark.
  const [, code, proof, receipt] = FILE_FORM.exec(text.trim()) ?? [];
  return code && proof && receipt ? { code, proof, receipt } : undefined;
}

/** Returns an empty text if the file is missing, unreadable or far too large. */
function readSmall(file: string): string {
  try {
    return statSync(file).size > 65_536 ? '' : readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

function readPending(file: string): { pending: InvitationRecord | null; handled: string[] } {
  try {
    const { pending, handled } = objectOf(JSON.parse(readSmall(file)));
    const { code, proof, receipt } = objectOf(pending);
    return {
      pending: installerInvitation(`[Invitation]\nCode=${code}\nProof=${proof}\nReceipt=${receipt}`) ?? null,
      handled: Array.isArray(handled) ? handled.filter(entry => typeof entry === 'string').slice(-KEPT_RECEIPTS) : [],
    };
  } catch {
    return { pending: null, handled: [] };
  }
}

export interface InvitationLinks {
  /** Looks for a new invitation; true when one was found. */
  refresh(): boolean;
  /** The pending code, or an empty text. */
  read(): string;
  clear(code: string): Promise<boolean>;
  /** Adds a pending invitation to a registration. */
  prepare(request: Request): Promise<Request>;
}

interface InvitationOptions {
  app: Pick<DesktopApp, 'folder' | 'packaged'>;
  getWindow(): Pick<DesktopWindow, 'isDestroyed' | 'url' | 'push'> | null;
  /** A function, because this service is created before the configured origin has been checked. */
  origin(): string;
  /** The file to read instead of the installer's own file. */
  installerFile?: string;
}

export function createInvitationLinks({ app, getWindow, origin, installerFile }: InvitationOptions): InvitationLinks {
  const file = join(app.folder('userData'), 'pending-invitation.json');
  const source = installerFile || (app.packaged ? join(app.folder('resources'), 'invitation.ini') : '');
  const state = readPending(file);
  let written = Promise.resolve();

  /** If the write fails, this run still has the state in memory, and the next run reads the installer's file again. */
  function save(): Promise<void> {
    written = written.then(() => writeRecord(file, state, { indent: 0, mode: 0o600 })).catch(() => {});
    return written;
  }

  function refresh(): boolean {
    const found = source ? installerInvitation(readSmall(source)) : undefined;
    if (!found || state.pending || state.handled.includes(found.receipt)) return false;
    state.pending = found;
    save();
    const window = getWindow();
    if (window && !window.isDestroyed() && (!window.url() || URL.parse(window.url())?.origin === origin())) {
      window.push('desktop:invitation', found.code);
    }
    return true;
  }

  refresh();
  return {
    refresh,
    read: () => state.pending?.code ?? '',

    async clear(code) {
      if (!state.pending || state.pending.code !== code) return false;
      state.handled = [...state.handled, state.pending.receipt].slice(-KEPT_RECEIPTS);
      state.pending = null;
      await save();
      return true;
    },

    async prepare(request) {
      const { pending } = state;
      if (!pending || request.method !== 'POST') return request;
      const url = new URL(request.url);
      if (url.origin !== origin() || url.pathname !== '/auth/register') return request;
      const fields = objectOf(await request.json());
      const headers = new Headers(request.headers);
      headers.delete('Content-Length');
      headers.set('Content-Type', 'application/json');
      const invitation = { referral: pending.code, installationInvitation: `${pending.code}.${pending.proof}` };
      return new Request(request, { headers, body: JSON.stringify({ ...fields, ...invitation }) });
    },
  };
}
