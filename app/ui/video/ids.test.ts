/*
 * Checks which server a request goes to, and that task keys and client ids stay the same once
 * made. Choices and ids are kept in `localStorage`, so it is emptied after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { storedKeys } from '../../rules/stored-keys.ts';
import { apiUrl, localServerUrl, selectedServer } from './configuration.ts';
import { clientId } from './ids.ts';
import { storageSet } from './storage.ts';
import { generationIdempotencyKey } from './tasks/keys.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  localStorage.clear();
});

test('requests go to the chosen server, or to the first one if the chosen server is no longer listed', () => {
  // The first entry has no name and is called `server-1`; its spaces and final slash must go. The
  // third has no address, so choosing `x` later leads back to the first server.
  vi.stubGlobal('ROZUDOVU_SERVER_LIST', [
    { url: ' https://one.example / ' },
    { name: '备用', url: 'https://two.example' },
    { name: 'x' },
  ]);
  expect([selectedServer().name, apiUrl('/api/a')]).toEqual(['server-1', 'https://one.example/api/a']);
  storageSet(storedKeys.selectedServer, '备用');
  expect([apiUrl('/api/a'), apiUrl('HTTPS://else.example/b')]).toEqual(['https://two.example/api/a', 'HTTPS://else.example/b']);
  expect(localServerUrl('/api/a')).toBe('/api/a');
  storageSet(storedKeys.selectedServer, 'x');
  expect(apiUrl('')).toBe('https://one.example');
});

test('a task has one key for its whole life', () => {
  const task = { localId: '', idempotencyKey: '' };
  const key = generationIdempotencyKey(task);
  expect([key, generationIdempotencyKey(task)]).toEqual([`web:${task.localId}`, key]);
  expect(task.localId).toMatch(/^[a-z0-9]{8,80}$/);
  // A key that the task already has is returned unchanged, even if it isn't `web:` and the local
  // id.
  expect(generationIdempotencyKey({ localId: 'a', idempotencyKey: 'web:j2:1:a' })).toBe('web:j2:1:a');
});

test('if localStorage can’t be used, nothing fails, but each call makes another client id', () => {
  const name = clientId();
  expect(clientId()).toBe(name);
  // Reading throws, and the stub has no `setItem`, so a new id can't be stored either.
  vi.stubGlobal('localStorage', {
    getItem() {
      throw new DOMException('refused', 'SecurityError');
    },
  });
  expect(clientId()).not.toBe(clientId());
});
