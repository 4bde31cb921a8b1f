/**
 * Whether this program follows the system's proxy or connects directly. A new choice takes effect at the next start, before the
 * first request: a change in between could break an upload or a paid submission. The system's settings stay as they are.
 */
import { readRecord, writeBytes } from '../disk/record-file.ts';
import { Failure } from '../rules/failure.ts';
import { serial } from '../rules/queue.ts';
import type { MenuItem } from '../shell/types.ts';

export type ConnectionChoice = 'system' | 'direct';

export interface ConnectionModeState {
  /** Applied at this start; stays while the process runs. */
  active: ConnectionChoice;
  selected: ConnectionChoice;
  restartRequired: boolean;
  /** True if the stored choice can't be read or isn't valid. */
  readFailed: boolean;
}

interface ConnectionMode {
  state(): ConnectionModeState;
  select(mode: ConnectionChoice): Promise<ConnectionModeState>;
}

interface ChoiceStorage {
  read(file: string): Promise<unknown>;
  write(file: string, text: string): Promise<void>;
}

interface ConnectionModeOptions {
  file: string;
  session: { setProxy(mode: ConnectionChoice): Promise<void> | void };
  storage?: ChoiceStorage;
}

const disk: ChoiceStorage = { read: file => readRecord<unknown>(file, undefined), write: writeBytes };

const LABELS: Record<ConnectionChoice, { label: string; item: string }> = {
  system: { label: '跟随系统代理', item: '跟随系统代理（默认）' },
  direct: { label: '直接连接', item: '直接连接（VPN 兼容）' },
};
const isChoice = (value: unknown): value is ConnectionChoice => value === 'system' || value === 'direct';

export async function createConnectionMode({ file, session, storage = disk }: ConnectionModeOptions): Promise<ConnectionMode> {
  const inTurn = serial();
  let readFailed = false;
  let saved: ConnectionChoice | undefined;
  try {
    const record = (await storage.read(file)) as { schema?: unknown; mode?: unknown } | null | undefined;
    if (record?.schema === 1 && isChoice(record.mode)) saved = record.mode;
    else readFailed = record !== undefined;
  } catch {
    readFailed = true;
  }
  const active = saved ?? 'system';
  let selected = active;
  if (saved) await session.setProxy(saved);

  const state = (): ConnectionModeState => ({ active, selected, restartRequired: selected !== active, readFailed });
  return {
    state,
    async select(mode) {
      if (!isChoice(mode)) throw new Failure('连接方式无效');
      return inTurn(async () => {
        if (mode === selected && !readFailed) return state();
        await storage.write(file, `${JSON.stringify({ schema: 1, mode })}\n`);
        selected = mode;
        readFailed = false;
        return state();
      });
    },
  };
}

interface ModeNotice {
  type: 'info' | 'error';
  message: string;
  detail: string;
}

interface ConnectionModeMenuOptions {
  connectionMode: ConnectionMode;
  notify(notice: ModeNotice): unknown;
}

const OWN_ONLY = '此设置仅影响本软件的工作台及下载';

/** A submenu of the Help menu. The menu is read again each time it opens, so its items are changed in place. */
export function connectionModeMenu({ connectionMode, notify }: ConnectionModeMenuOptions): { template: MenuItem } {
  const choose = async (mode: ConnectionChoice): Promise<void> => {
    for (const item of items) item.enabled = false;
    let notice: ModeNotice;
    try {
      const { selected, restartRequired } = await connectionMode.select(mode);
      notice = {
        type: 'info',
        message: `已选择${LABELS[selected].label}`,
        detail: restartRequired
          ? `完成当前操作后，退出软件再重新打开即可生效。当前连接和任务继续保持。${OWN_ONLY}，不修改系统或 VPN 设置。`
          : `已与当前连接方式一致，无需重开软件。${OWN_ONLY}。`,
      };
    } catch {
      notice = { type: 'error', message: '连接方式保存失败', detail: '原连接方式保持，请检查本地数据目录是否可写后重试。' };
    }
    const { selected } = connectionMode.state();
    for (const item of items) {
      item.enabled = true;
      item.checked = item.id === `connection-mode-${selected}`;
    }
    // The choice has been saved or refused by now, so a notice that can't be shown changes nothing.
    await (async () => notify(notice))().catch(() => {});
  };
  const { active, selected } = connectionMode.state();
  const items = (['system', 'direct'] as const).map(
    (mode): MenuItem => ({
      id: `connection-mode-${mode}`,
      type: 'radio',
      label: LABELS[mode].item,
      enabled: true,
      checked: mode === selected,
      click: () => choose(mode),
    }),
  );
  return {
    template: {
      label: '连接方式',
      submenu: [{ label: `当前：${LABELS[active].label}`, enabled: false }, { type: 'separator' }, ...items],
    },
  };
}
