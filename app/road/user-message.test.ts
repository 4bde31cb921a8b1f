/*
 * Checks `userMessageOf` with real errors of Node's file system, and with network and program
 * errors built by hand.
 */
import { readFile } from 'node:fs/promises';
import { expect, it } from 'vitest';
import { Failure } from '../rules/failure.ts';
import { networkFailure } from './network-failure.ts';
import { userMessageOf } from './user-message.ts';

it('explains errors of disk and network without technical text, and keeps the program’s own messages', async () => {
  const missing = await readFile('/no/such/file').catch(userMessageOf);
  expect(missing).toBe('找不到文件或文件夹，可能已被移动，或所在的磁盘已断开');
  // Opening a directory works but reading it fails with EISDIR. `TEXTS` has no entry for that
  // code, so the general disk text is expected.
  const unusual = await readFile('/').catch(userMessageOf);
  expect(unusual).toBe('磁盘读写出错，请检查保存位置后重试');
  const connectionDiagnostic = { id: '1', ...networkFailure({ message: 'net::ERR_TIMED_OUT' }) };
  const unanswered = Object.assign(new Error('net::ERR_TIMED_OUT'), { connectionDiagnostic });
  expect(userMessageOf(unanswered)).toBe('云端连接超时，请检查网络后重试');
  // The `Failure` check comes first, so the code ENOENT doesn't replace the program's own message.
  expect(userMessageOf(new Failure('项目不存在', { code: 'ENOENT' }))).toBe('项目不存在');
});
