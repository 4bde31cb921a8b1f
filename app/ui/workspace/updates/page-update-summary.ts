// Tells the user in one text whether the pages are up to date, and which versions they have.
import { objectOf, own, stringOf } from '../../../rules/records.ts';
import type { DaveduClientRelease } from '../../kit/contracts/bridges.ts';

const STATES: Readonly<Record<string, string>> = {
  current: '页面已是最新版本，已生效。',
  ready: '页面更新已下载，尚未生效。请保存草稿，等待任务完成后完全退出并重新打开客户端。',
  downloading: '页面更新正在下载，当前仍使用旧页面。',
  checking: '页面更新正在检查，暂不能确认已是最新版。',
  activating: '页面更新正在应用，尚未确认生效。',
  development: '开发预览使用本地页面，修改后请点击“刷新预览”。',
  failed: '页面更新检查或下载失败，当前页面版本未确认。',
  'rolled-back': '页面更新未能正常启动，已恢复旧页面。',
  incompatible: '页面更新需要新版客户端支持。',
};

/**
 * The promise resolves to a text even when the bridge call fails or its answer can't be read, so
 * callers can show the result without handling an error.
 */
export async function pageUpdateSummary(bridge: DaveduClientRelease): Promise<string> {
  if (!bridge.pageUpdates) return '页面版本尚未检查；此客户端未启用页面更新。';
  try {
    const { status, active, pending } = objectOf(await bridge.pageUpdates('info'));
    // Ids that are empty are dropped, and the others are cut to 12 characters: an active id of
    // `0123456789abcdef` with nothing pending gives the single entry `当前页面：0123456789ab`.
    const versions = [
      ['当前页面：', stringOf(active)],
      ['待生效页面：', stringOf(pending)],
    ].flatMap(([label, id]) => (id ? [`${label}${id.slice(0, 12)}`] : []));
    // A status without an entry in `STATES` gets the neutral text instead of being shown raw.
    const state = own(STATES, stringOf(status)) ?? '页面版本尚未确认。';
    return versions.length ? `${state} ${versions.join('；')}。` : state;
  } catch {
    return '页面版本暂时无法确认，请稍后重试。';
  }
}
