import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { readRecord, writeRecord } from '../disk/record-file.ts';
import type { InvitationLinks } from '../payments/invitations.ts';
import { Failure } from '../rules/failure.ts';
import { pageFiles } from '../rules/page-files.ts';
import { external } from '../shell/addresses.ts';
import type { ProtectedTexts } from '../shell/protection.ts';
import type { Channels, DesktopApp } from '../shell/types.ts';
import type { AppUpdates, UiUpdateService } from '../updates/index.ts';

interface ReleaseOptions {
  channels: Channels;
  app: DesktopApp;
  development: boolean;
  demo: boolean;
  pageUpdates: UiUpdateService;
  appUpdates: AppUpdates;
  /** The platform whose installers may replace this program. `platform` and `arch` are empty if no installer may do that. */
  system: { platform: string; arch: string };
  invitations: InvitationLinks;
  protectedTexts: ProtectedTexts;
  getRoot(): string;
  openExternal(url: string): Promise<void>;
}

const REFUSAL = '不允许的调用';

/** Channels about the program itself: version, updates, external links, invitations and protected texts. */
export function registerRelease(options: ReleaseOptions): void {
  const { channels, app, development, demo, pageUpdates, appUpdates, system, invitations, protectedTexts } = options;

  channels.handle('desktop:release-info', REFUSAL, () => ({
    version: app.version,
    development,
    demo,
    platform: system.platform || process.platform,
    arch: system.arch || process.arch,
  }));

  channels.handle('desktop:page-updates', REFUSAL, async (action: unknown) => {
    if (action === 'info') return pageUpdates.info();
    if (action !== 'check') throw new Failure('不支持的页面更新操作');
    await pageUpdates.check();
    return pageUpdates.info();
  });

  channels.handle('desktop:app-updates', '不允许的更新操作', async (action: unknown) => {
    if (action === 'info') return appUpdates.info();
    if (action === 'check') {
      appUpdates.check().catch(() => {});
      return appUpdates.info();
    }
    if (action === 'restart') return appUpdates.restart({ discardUnsaved: false });
    if (action === 'restart-discard') return appUpdates.restart({ discardUnsaved: true });
    throw new Failure('不支持的更新操作');
  });

  channels.handle('desktop:open-external', '不允许的外部链接', async (address: unknown) => {
    if (!external(address)) throw new Failure('不允许的外部链接');
    await options.openExternal(String(address));
    return true;
  });

  channels.handle('desktop:invitation', REFUSAL, async (action: unknown, code: unknown) => {
    if (action === 'read') return invitations.read();
    if (action === 'clear') return invitations.clear(String(code));
    throw new Failure('不支持的操作');
  });

  channels.handle('desktop:protected-text', REFUSAL, async (action: unknown, name: unknown, text: unknown): Promise<unknown> => {
    if (typeof name !== 'string' || !name || name.length > 1000) throw new Failure('不支持的操作');
    if (action === 'read')
      return protectedTexts.read(name).catch(() => Promise.reject(new Failure('本设备保存的内容暂时无法读取')));
    // If the key is only a file beside the texts, it protects nothing. The page then learns that the text wasn't saved.
    if (action === 'write' && typeof text === 'string')
      return protectedTexts.keptBy === 'system' && protectedTexts.write(name, text);
    throw new Failure('不支持的操作');
  });

  registerDraft(options);
}

/** Development builds store the draft of the next release for the person who publishes it. */
function registerDraft({ channels, app, development, getRoot }: ReleaseOptions): void {
  const draftRefusal = '仅本机开发版可以管理发布草稿';
  const file = join(app.folder('userData'), 'client-release-draft.json');
  channels.handle('desktop:release-draft', draftRefusal, async (action: unknown, value: unknown) => {
    if (!development) throw new Failure(draftRefusal);
    if (action === 'read') return readRecord<unknown>(file, null);
    if (action !== 'save') throw new Failure('不支持的操作');
    const draft = (value ?? {}) as { kind?: unknown; release?: unknown; revision?: unknown; mutationId?: unknown };
    const core = (await import(pathToFileURL(join(getRoot(), pageFiles.releaseCore)).href)) as {
      validateRelease(kind: unknown, release: unknown): unknown;
    };
    const record = {
      kind: draft.kind,
      release: core.validateRelease(draft.kind, draft.release),
      revision: Number.isSafeInteger(draft.revision) ? draft.revision : 0,
      mutationId: /^[A-Za-z0-9_-]{1,100}$/.test(String(draft.mutationId)) ? String(draft.mutationId) : '',
    };
    await writeRecord(file, record, { verify: false });
    return record;
  });
}
