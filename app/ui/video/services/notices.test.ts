/*
 * Tests the contact codes and the announcement dialog against a simulated cloud, which the page
 * reaches through a stubbed `fetch`. The tests write as the operator, let the page's own modules
 * read the result, and then check the drawn cards or the dialog. Only `Date` is faked, so awaited
 * requests still finish while a test moves the day by hand.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createCloud, type SimulatedCloud } from '../../../../cloud/index.ts';
import { type Client, client } from '../../../../cloud/test-client.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { authState } from '../account/state.ts';
import { closeModal, isModalOpen } from '../modals.tsx';
import { drawPage } from '../page.tsx';
import {
  dismissAnnouncement,
  installAnnouncements,
  loadAnnouncement,
  refreshAnnouncementWhenVisible,
  syncAnnouncementAccount,
} from './announcement.tsx';
import { installCustomerService, refreshCustomerService, validCustomerServiceCache } from './contact.tsx';

let cloud: SimulatedCloud;
let operator: Client;

beforeEach(async () => {
  // Months count from zero, so this is noon on 5 March 2025, local time.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2025, 2, 5, 12) });
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  Object.assign(HTMLDialogElement.prototype, { showModal() {}, close() {} });
  cloud = createCloud();
  operator = await client(cloud, 'operator');
  // Only the path is passed on. The host, the query and the options of the page's request are
  // dropped.
  vi.stubGlobal('fetch', (address: string) => operator.fetch(new URL(address, 'https://cloud.test').pathname));
  document.body.replaceChildren();
  localStorage.clear();
  drawPage();
});
afterEach(async () => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  await cloud.close();
});

const code = (letter: string) => `data:image/png;base64,${letter.repeat(8)}`;
/**
 * One pair per card: the address of its code, undefined while it has no code image, and its status
 * text.
 */
const contacts = () =>
  [...document.querySelectorAll('.contact')].map(card => [
    card.querySelector('.code')?.getAttribute('src'),
    card.querySelector('[role=status]')?.textContent,
  ]);

test('contact codes stay visible while the service can’t be reached, and change when the operators change them', async () => {
  await operator.send('PUT', '/api/admin/customer-service', { serviceQr: code('a') });
  installCustomerService();
  await refreshCustomerService();
  const unset = [undefined, '群二维码暂未设置，可联系左侧客服咨询。'];
  expect(contacts()[0]).toEqual([code('a'), '正在打开客服二维码…']);
  // The opening text gives way once the image reports that it has loaded, and the test sends that
  // event itself.
  document.querySelector('.contact .code')?.dispatchEvent(new Event('load'));
  expect(contacts()).toEqual([[code('a'), '使用微信扫描二维码添加客服'], unset]);

  const reads = () => cloud.log.find({ method: 'GET', path: '/api/customer-service' }).length;
  const before = reads();
  // A second refresh right after the first sends no request; the argument `true` below forces one.
  await refreshCustomerService();
  expect(reads()).toBe(before);
  cloud.arm('not-json', { match: { path: '/api/customer-service' } });
  await refreshCustomerService(true);
  expect(contacts()[0]).toEqual([code('a'), '暂时无法更新，当前显示已保存二维码']);

  await operator.send('PUT', '/api/admin/customer-service', { serviceQr: code('b') });
  // Browsers send `storage` only to other windows, so this plays a change made elsewhere. The old
  // code must go at once, before the new one is read.
  window.dispatchEvent(new StorageEvent('storage', { key: storedKeys.contactQrChanged, newValue: '1' }));
  expect(contacts()[0]).toEqual([undefined, '正在读取客服二维码…']);
  await refreshCustomerService();
  expect(contacts()[0]?.[0]).toBe(code('b'));
});

const HOUR = 3_600_000;
// An age of 23 hours passes and 25 hours doesn't. A negative age is a read time 61 seconds in the
// future, which is refused, as are a GIF, broken padding and an oversized text.
test.each([
  [23 * HOUR, code('a'), true],
  [25 * HOUR, code('a'), false],
  [-61_000, code('a'), false],
  [0, 'data:image/gif;base64,aaaa', false],
  [0, `${code('a')}===`, false],
  [0, `data:image/png;base64,${'a'.repeat(700_000)}`, false],
])('contact codes are used only if they are valid and were read in the last 24 hours (%#)', (age, groupQr, valid) => {
  expect(validCustomerServiceCache({ serviceQr: '', groupQr, checkedAt: Date.now() - age })).toBe(valid);
});

test('an announcement opens automatically until it is read, but not again on a day on which it was muted', async () => {
  const shown = () => isModalOpen('announcementDialog');
  await operator.send('PUT', '/api/admin/announcement', { enabled: true, title: '', content: '维护通知' });
  installAnnouncements();
  Object.assign(authState, { authenticated: true, user: { username: 'demo', role: 'user' } });
  syncAnnouncementAccount();
  await loadAnnouncement();
  expect([shown(), document.querySelector('#announcementDialogTitle')?.textContent]).toEqual([true, '系统通知']);

  dismissAnnouncement(false);
  refreshAnnouncementWhenVisible();
  expect(shown()).toBe(false);
  // Nothing is awaited between this and the check, so the dialog must reopen from the announcement
  // that is already loaded.
  vi.setSystemTime(new Date(2025, 2, 6, 12));
  refreshAnnouncementWhenVisible();
  expect(shown()).toBe(true);

  // The user has read the announcement in another window.
  const key = storedKeys.announcement('https://cloud.test', 'demo');
  const { mutedVersion: readVersion } = JSON.parse(localStorage.getItem(key) ?? '');
  localStorage.setItem(key, JSON.stringify({ readVersion }));
  // A write to storage sends no event to its own window, so the test dispatches it. The open
  // dialog must then close by itself.
  window.dispatchEvent(new StorageEvent('storage', { key }));
  expect(shown()).toBe(false);
  refreshAnnouncementWhenVisible();
  expect(shown()).toBe(false);

  // A changed announcement counts as unread although the earlier one was read. Loading it twice
  // must leave the dialog open.
  await operator.send('PUT', '/api/admin/announcement', { enabled: true, title: '新功能', content: '' });
  await loadAnnouncement();
  await loadAnnouncement();
  expect(shown()).toBe(true);
  closeModal('announcementDialog');
});
