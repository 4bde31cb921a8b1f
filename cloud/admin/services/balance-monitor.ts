// Watches the prepaid balances at upstream platforms. There is no timer: a background check that is due runs when the console
// asks for the balances.
import { randomUUID } from 'node:crypto';
import { CREDENTIAL_NEEDED_AGAIN } from '../../../app/rules/video-models.ts';
import { type Call, type Json, Refusal, type Route, text } from '../../core/http.ts';
import type { Cloud } from '../../index.ts';
import { invalid } from '../common.ts';
import { addressIn, askUpstream, digestOf, type KeptKey, keyFor, keyIn, requireRevision } from './upstreams.ts';

/**
 * Keeps a table of upstream platforms, queries their balances and records an event when the status
 * of one changes. A query goes through `check`, which stores the outcome together with what
 * `report` makes of it; `snapshot` starts it when the schedule is due, `refresh` on request.
 * Events, notification settings and the time of the last scheduled run share one record under the
 * key `all`. Edits must name the monitor's current revision, and the listing tells only whether a
 * credential is stored.
 */
const LEAST_GAP_MS = 30_000;
const SCHEDULE_MS = 300_000;
/**
 * The count limits what is stored. The age is applied only when the events are read.
 */
const KEPT_EVENTS = { count: 100, ms: 30 * 86_400_000 };
const ADAPTERS = ['newapi', 'workbench', 'kontony', 'custom'];
const COOLDOWN_SECONDS = [21_600, 43_200, 86_400];
const PLUGIN_CHANNELS = ['主渠道', '备用渠道'];

/**
 * Serves as the starting state of a new monitor and also as the clean state after a change of
 * address.
 */
export const NEW_MONITOR = {
  adapter: 'newapi',
  userId: '',
  path: '',
  field: '',
  authType: 'bearer',
  unit: '原始额度',
  divisor: 1,
  threshold: 10,
  enabled: true,
  allowHttp: false,
  revision: 0,
  error: '',
  failures: 0,
};

export type Monitor = typeof NEW_MONITOR & {
  id: string;
  name: string;
  origin: string;
  key?: KeptKey;
  /** The number that the platform last reported. Divided by `divisor` it is the balance. */
  raw?: number;
  checkedAt?: number;
  successAt?: number;
  /** The status that was last reported to the operators. */
  reported?: string;
};

interface Watch {
  events: { message: string; created_at: number }[];
  notifications: { enabled: boolean; cooldown: number; token?: KeptKey };
  lastScheduled?: number;
}

export const monitorsOf = (cloud: Cloud) => cloud.state.table<Monitor>('balance-monitors');

/**
 * Null means that no number was ever received, which `statusOf` keeps apart from a balance of 0.
 */
const balanceOf = ({ raw, divisor }: Monitor) => (raw === undefined ? null : raw / divisor);
/** The simulated balance of a platform for which none was set. It follows from the address, so it stays the same. */
const simulatedBalance = (origin: string) => 200 + (Number.parseInt(digestOf(origin).slice(0, 4), 16) % 4000) / 2;

/**
 * The order of the tests decides: a missing key hides everything else, and a failed query hides an
 * old balance that would still look fine. The threshold itself counts as low, so a balance of 10
 * with a threshold of 10 gives `low`.
 */
function statusOf(monitor: Monitor): string {
  const balance = balanceOf(monitor);
  if (!monitor.key) return 'unconfigured';
  if (!monitor.enabled) return 'paused';
  if (monitor.failures) return 'error';
  if (balance === null) return 'pending';
  return balance <= monitor.threshold ? 'low' : 'ok';
}

/**
 * `least` also keeps the divisor above zero, which `balanceOf` needs for its division.
 */
function numberIn(value: unknown, least: number): number {
  if (typeof value !== 'number' || value < least || value > 1e12) throw invalid('预警线或换算基数无效');
  return value;
}

export const balanceMonitorRoutes = (cloud: Cloud): Route[] => {
  const { state, clock } = cloud;
  const monitors = monitorsOf(cloud);
  const watches = state.table<Watch>('balance-watch');
  const watch = (): Watch => watches.get('all') ?? { events: [], notifications: { enabled: false, cooldown: 21_600 } };
  // Merges only the top level. A caller that changes `notifications` has to pass the complete
  // object.
  const changeWatch = (part: Partial<Watch>) => watches.set('all', { ...watch(), ...part });
  const watched = () => [...monitors.values()].filter(monitor => monitor.enabled && monitor.key);

  function report(monitor: Monitor): Monitor {
    const status = statusOf(monitor);
    // No event if the status is the one last reported; a monitor without a report counts as `ok`,
    // so a good first check stays silent. The first two failures in a row are also passed over.
    // After `low`, two failures and another `low`, nothing new is recorded.
    if (status === (monitor.reported ?? 'ok') || (status === 'error' && monitor.failures < 3)) return monitor;
    const balance = `${balanceOf(monitor)} ${monitor.unit}`;
    // Any status other than `low` and `error` is announced as a recovery, with the current
    // balance.
    const news = { low: `余额不足：剩余 ${balance}`, error: '连续 3 次查询失败' }[status] ?? `已恢复：剩余 ${balance}`;
    const event = { message: `${monitor.name} ${news}`, created_at: clock.now() };
    changeWatch({ events: [event, ...watch().events].slice(0, KEPT_EVENTS.count) });
    return { ...monitor, reported: status };
  }

  /** Queries a platform's balance. If that fails, returns false and keeps the last balance. */
  function check(call: Call, monitor: Monitor): boolean {
    const now = clock.now();
    let outcome: Partial<Monitor>;
    try {
      askUpstream(call, monitor.key);
      // A value set by the scenario comes first, then the last known number, then the simulated
      // one.
      const raw = Number(call.scenario('upstream.balance')?.options.value ?? monitor.raw ?? simulatedBalance(monitor.origin));
      outcome = { raw, successAt: now, error: '', failures: 0 };
    } catch (error) {
      // Only a `Refusal` counts as a failed query. Other errors go on to the caller, and nothing
      // is stored.
      if (!(error instanceof Refusal)) throw error;
      outcome = { error: error.message, failures: monitor.failures + 1 };
    }
    // A failed outcome has no `raw` or `successAt`, so the earlier values remain. `checkedAt`
    // moves on in both cases, so a failing platform also has to wait before the next query. The
    // event from `report` and the monitor are written in the same `together` call.
    state.together(() => monitors.set(monitor.id, report({ ...monitor, ...outcome, checkedAt: now })));
    return !outcome.failures;
  }

  function snapshot(call: Call): Json {
    const now = clock.now();
    if (now - (watch().lastScheduled ?? 0) >= SCHEDULE_MS) {
      // Skips a monitor that was queried within the last five minutes, for example through
      // `refresh`. A platform that fails doesn't stop the loop, because `check` returns false for
      // a refusal.
      for (const monitor of watched()) if (now - (monitor.checkedAt ?? 0) >= SCHEDULE_MS) check(call, monitor);
      changeWatch({ lastScheduled: now });
    }
    // Read again after the checks, since they may have added events.
    const { events, notifications, lastScheduled } = watch();
    const { token, ...settings } = notifications;
    return {
      monitors: [...monitors.values()].map(monitor => {
        const { key, raw, checkedAt, reported, ...entry } = monitor;
        return { ...entry, configured: Boolean(key), status: statusOf(monitor), balance: balanceOf(monitor), unlimited: false };
      }),
      events: events.filter(event => now - event.created_at < KEPT_EVENTS.ms),
      notifications: { ...settings, configured: Boolean(token) },
      preview: false,
      lastScheduled,
      serverTime: now,
    };
  }

  function monitorIn(call: Call): Monitor {
    const monitor = monitors.get(call.params.id ?? '');
    if (!monitor) throw new Refusal(404, '监控平台不存在或已删除', { code: 'monitor_not_found' });
    return monitor;
  }

  function connectionIn(body: Json, before: Monitor | undefined) {
    const { origin, protocol } = new URL(addressIn(body.origin));
    if (protocol === 'http:' && body.allowHttp !== true) throw invalid('使用 HTTP 地址须先勾选“允许 HTTP”');
    // Clearing wins over a credential sent in the same request.
    if (body.clearCredential === true) return { origin, key: undefined };
    // The old address goes along with the old key, so `keyFor` can set it against the new origin.
    const stored = before && { address: before.origin, key: before.key };
    return { origin, key: keyFor(origin, body.credential, stored, CREDENTIAL_NEEDED_AGAIN) };
  }

  function save(call: Call, before?: Monitor): Json {
    const { body } = call;
    if (before) requireRevision(call, before.revision);
    const { origin, key } = connectionIn(body, before);
    const name = text(body.name, 60);
    // `gateway` can't be chosen in a request. Only `importChannels` creates such monitors, and an
    // edit keeps the type whatever the body says.
    const adapter = before?.adapter === 'gateway' ? 'gateway' : ADAPTERS.find(known => known === body.adapter);
    if (!name || !adapter) throw invalid('平台名称或类型无效');
    const id = before?.id ?? `monitor-${randomUUID()}`;
    // The fields after the spread replace the stored ones. Clearing `checkedAt` lets the next
    // `refresh` query at once with the new settings instead of waiting 30 seconds. An invalid
    // number throws while the object is being built, so nothing is stored then.
    monitors.set(id, {
      // The stored balance and errors belong to the old address. Drop them if the address has changed.
      ...(before?.origin === origin ? before : NEW_MONITOR),
      id,
      name,
      origin,
      adapter,
      key,
      userId: text(body.userId, 16),
      path: text(body.path, 300),
      field: text(body.field, 200),
      authType: body.authType === 'sd2' || adapter === 'kontony' ? 'sd2' : 'bearer',
      unit: text(body.unit, 20) || NEW_MONITOR.unit,
      divisor: numberIn(body.divisor, 0.000001),
      threshold: numberIn(body.threshold, 0),
      enabled: body.enabled === true,
      allowHttp: body.allowHttp === true,
      revision: (before?.revision ?? 0) + 1,
      checkedAt: undefined,
    });
    return { id };
  }

  function refresh(call: Call): Json {
    // Without an id, all monitors that are enabled and have a key are meant. The id of a paused
    // one matches nothing and gives zeros.
    const asked = watched().filter(monitor => !call.body.id || monitor.id === call.body.id);
    const due = asked.filter(monitor => clock.now() - (monitor.checkedAt ?? 0) >= LEAST_GAP_MS);
    // The filter does the querying itself: `check` stores each outcome, and those that return
    // false are counted.
    const errors = due.filter(monitor => !check(call, monitor)).length;
    return { checked: due.length, skipped: asked.length - due.length, errors };
  }

  function inspect(call: Call): Json {
    // Stores nothing. The optional id brings in the saved connection, so its key can be considered
    // if the form sends none.
    const { origin, key } = connectionIn(call.body, monitors.get(text(call.body.id)));
    if (!key || !text(call.body.path).startsWith('/')) throw invalid('请填写查询凭据和以 / 开头的查询路径');
    askUpstream(call, key);
    const value = simulatedBalance(origin);
    return {
      fields: [
        { field: 'data.balance', value },
        { field: 'data.total_granted', value: value * 4 },
      ],
    };
  }

  function importChannels(call: Call): Json {
    // `connectionIn` would refuse HTTP too, as `allowHttp` is not passed on, but its message asks
    // for a checkbox. An address that can't be parsed gives null here and is left to
    // `connectionIn`.
    if (URL.parse(text(call.body.origin))?.protocol === 'http:') throw invalid('插件网址须为 HTTPS 地址');
    const { origin, key } = connectionIn({ origin: call.body.origin, credential: call.body.token }, undefined);
    if (!key) throw invalid('请填写只读 Token');
    askUpstream(call, key);
    const before = monitors.size;
    state.together(() => {
      for (const name of PLUGIN_CHANNELS) {
        // The id follows from address and channel name, so importing again finds the same monitors
        // and doesn't add copies.
        const id = `gateway-${digestOf(origin + name).slice(0, 16)}`;
        // A new channel starts disabled and isn't queried until someone enables it. A known one
        // keeps its settings and gets only the new key and the next revision.
        const channel = monitors.get(id) ?? { ...NEW_MONITOR, id, name, origin, adapter: 'gateway', enabled: false };
        monitors.set(id, { ...channel, key, revision: channel.revision + 1 });
      }
    });
    // Counts only added monitors, so a repeated import that just renews the keys returns 0.
    return { imported: monitors.size - before };
  }

  function remove(call: Call): Json {
    monitors.delete(monitorIn(call).id);
    return {};
  }

  function saveNotifications({ body }: Call): Json {
    // Three cases: clearing removes the token, a new one replaces it, and otherwise the stored one
    // stays.
    const token = body.clearToken === true ? undefined : (keyIn(body.token) ?? watch().notifications.token);
    const cooldown = COOLDOWN_SECONDS.find(seconds => seconds === body.cooldown);
    if (!cooldown) throw invalid('再次提醒的间隔无效');
    // A request that clears the token is let through even with `enabled` set; the next line then
    // turns the reminders off.
    if (body.enabled === true && !token && body.clearToken !== true) throw invalid('请先填写 Token，再开启提醒');
    changeWatch({ notifications: { enabled: body.enabled === true && Boolean(token), cooldown, token } });
    return {};
  }

  function testNotifications(call: Call): Json {
    const { token } = watch().notifications;
    if (!token) throw invalid('请先保存 Token，再发送测试');
    askUpstream(call, token);
    return {};
  }

  const path = '/api/admin/balance-monitor';
  return [
    { method: 'GET', path, access: 'admin', answer: snapshot },
    { method: 'POST', path, access: 'admin', answer: call => save(call) },
    { method: 'PUT', path: `${path}/{id}`, access: 'admin', answer: call => save(call, monitorIn(call)) },
    { method: 'DELETE', path: `${path}/{id}`, access: 'admin', answer: remove },
    { method: 'POST', path: `${path}/refresh`, access: 'admin', answer: refresh },
    { method: 'POST', path: `${path}/inspect`, access: 'admin', answer: inspect },
    { method: 'POST', path: `${path}/gateway`, access: 'admin', answer: importChannels },
    { method: 'PUT', path: '/api/admin/balance-notifications', access: 'admin', answer: saveNotifications },
    { method: 'POST', path: '/api/admin/balance-notifications/test', access: 'admin', answer: testNotifications },
  ];
};
