// Customer service: two QR codes that the operators publish. They are loaded before the dialog opens, so that the user doesn't
// have to wait for them. While the cloud can't be reached, the last codes are shown for up to a day.
import './contact.css';
import { render, type VNode } from 'preact';
import { onPageEvent } from '../../../rules/events.ts';
import { Failure } from '../../../rules/failure.ts';
import { isObject, objectOf } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { Button } from '../../kit/design/button.tsx';
import { DialogClose } from '../../kit/design/dialog.tsx';
import { request } from '../../kit/request.ts';
import { stored } from '../../kit/stored.ts';
import { localServerUrl } from '../configuration.ts';
import { element } from '../elements.ts';
import { closeModal, Modal, openModal } from '../modals.tsx';

type Code = 'serviceQr' | 'groupQr';
/**
 * An empty string is a valid code and means that the operators have set none. `checkedAt` is the
 * time in milliseconds at which the answer arrived.
 */
type Cache = Record<Code, string> & { checkedAt: number };

const CARDS = [
  {
    code: 'serviceQr',
    title: '客服微信',
    about: '扫码添加客服，咨询账号、充值与使用问题',
    picture: '客服微信二维码',
    name: '客服二维码',
    unset: '客服二维码暂未设置，请稍后再试。',
    shown: '使用微信扫描二维码添加客服',
  },
  {
    code: 'groupQr',
    title: '微信群聊',
    about: '扫码入群，一起交流创作',
    picture: '微信群聊二维码',
    name: '群二维码',
    unset: '群二维码暂未设置，可联系左侧客服咨询。',
    shown: '使用微信扫描二维码加入群聊',
  },
] as const;

const MAX_AGE_MS = 24 * 60 * 60 * 1000;
/**
 * A clock that was set back a little makes a saved entry look as if it came from the future. Up to
 * one minute of that is accepted.
 */
const CLOCK_TOLERANCE_MS = 60_000;
const RECENT_MS = 60_000;
const LIMIT_MS = 10_000;
const MAX_LENGTH = 700_000;

/**
 * The length is tested before the pattern, so an oversized text never reaches the regular
 * expression. The limit counts base64 characters, four for every three bytes, so a picture can
 * have just under 525,000 bytes.
 */
export const validCustomerServiceQr = (value: unknown): value is string =>
  typeof value === 'string' &&
  (!value || (value.length <= MAX_LENGTH && /^data:image\/(?:png|jpeg|webp);base64,[A-Za-z0-9+/]+={0,2}$/.test(value)));

/**
 * A missing `checkedAt` becomes NaN, and every comparison with NaN is false, so such an entry is
 * refused. An entry dated 30 seconds ahead has an age of -30,000 and passes; one that is exactly
 * 24 hours old doesn't.
 */
export function validCustomerServiceCache(entry: unknown): entry is Cache {
  if (!isObject(entry)) return false;
  const age = Date.now() - Number(entry.checkedAt ?? Number.NaN);
  const fresh = age >= -CLOCK_TOLERANCE_MS && age < MAX_AGE_MS;
  return fresh && validCustomerServiceQr(entry.serviceQr) && validCustomerServiceQr(entry.groupQr);
}

/**
 * The storage key is made from the absolute address, which ties the saved codes to the server that
 * they came from.
 */
const address = () => new URL(localServerUrl('/api/customer-service'), location.href).href;
const store = () => stored(storedKeys.contactQr(address()));

let cache: Cache | null = null;
let pending: Promise<void> | null = null;
/** Goes up when the operators have changed a code. Answers to earlier requests are then ignored. */
let epoch = 0;
let failed = false;
/** Codes whose picture could not be decoded. */
const broken = new Set<string>();
/** Codes whose picture is ready to be shown. */
const decoded = new Set<string>();

/**
 * A missing code counts as not set. A reply without `ok: true` or without a `customerService`
 * object is refused as a whole, because it would otherwise look like two codes that aren't set and
 * overwrite good ones.
 */
async function read(): Promise<Cache> {
  const answer = await request(address(), { timeoutMs: LIMIT_MS });
  const codes = objectOf(answer.customerService);
  const entry = { serviceQr: codes.serviceQr ?? '', groupQr: codes.groupQr ?? '', checkedAt: Date.now() };
  if (answer.ok !== true || !isObject(answer.customerService) || !validCustomerServiceCache(entry))
    throw new Failure('联系方式暂时无法读取');
  return entry;
}

/**
 * Callers share a running request, even with `force`, which only skips the one-minute pause
 * between reads. A failed request doesn't reject the promise; it sets `failed`, which the cards
 * turn into a message.
 */
export function refreshCustomerService(force = false): Promise<void> {
  if (pending) return pending;
  if (!force && validCustomerServiceCache(cache) && Date.now() - cache.checkedAt < RECENT_MS) return Promise.resolve();
  const asked = epoch;
  const run = read()
    .then(
      entry => {
        if (epoch !== asked) return;
        cache = entry;
        failed = false;
        broken.clear();
        store().set(JSON.stringify(entry));
      },
      () => {
        // `cache` is left alone, so the cards go on showing the last codes, with a note that they
        // couldn't be updated.
        if (epoch === asked) failed = true;
      },
    )
    .finally(() => {
      // After a change of the codes, `pending` may already hold a newer request. The old one must
      // not clear it, or a third could start beside it.
      if (pending === run) pending = null;
      renderCustomerService();
    });
  pending = run;
  return run;
}

/**
 * Both sets are keyed by the picture's data itself, so a changed code starts without the marks of
 * the old one. The empty code is in neither set, which is why the placeholder picture stays when
 * no code is set.
 */
function Contact({ card }: { card: (typeof CARDS)[number] }): VNode {
  const code = cache?.[card.code] ?? '';
  const unreadable = broken.has(code);
  const status = () => {
    // The order matters: without a cache there is nothing to say about the code, and only a
    // picture that is ready can get the hint for scanning.
    if (!cache) return failed ? `${card.name}加载失败，请重试。` : `正在读取${card.name}…`;
    if (!code) return card.unset;
    if (unreadable) return `${card.name}加载失败，请重试。`;
    if (!decoded.has(code)) return `正在打开${card.name}…`;
    return failed ? '暂时无法更新，当前显示已保存二维码' : card.shown;
  };
  return (
    <section class="contact">
      <h3>{card.title}</h3>
      <p class="muted">{card.about}</p>
      {code && !unreadable && (
        <img
          key={code}
          class="code"
          src={code}
          alt={card.picture}
          hidden={!decoded.has(code)}
          onLoad={() => {
            // The picture is in the page from the start but hidden, with the placeholder in its
            // place, until the browser has decoded it.
            decoded.add(code);
            renderCustomerService();
          }}
          onError={() => {
            broken.add(code);
            renderCustomerService();
          }}
        />
      )}
      {!decoded.has(code) && <img key="none" src="/playful-davedu.svg" alt="" />}
      <p role="status">{status()}</p>
      <Button
        size="s"
        hidden={!failed && !unreadable}
        onClick={() => {
          // Forgetting the failures puts the `img` back on the next drawing, so the browser tries
          // again even if the cloud sends the same picture.
          broken.clear();
          void refreshCustomerService(true);
        }}
      >
        重新加载
      </Button>
    </section>
  );
}

/** Drawn once; `renderCustomerService` fills the cards. */
export function ContactDialog(): VNode {
  return (
    <Modal id="customerServiceDialog" class="contacts" unsaved={false} aria-labelledby="customerServiceTitle">
      <DialogClose label="关闭联系客服" onPress={() => closeModal('customerServiceDialog')} />
      <h2 id="customerServiceTitle">联系客服</h2>
      <p class="muted">客服答疑与创作交流，都在这里</p>
      <div class="cards" />
    </Modal>
  );
}

/**
 * Age is checked at every drawing, so codes that expire while the page stays open disappear from
 * memory and storage. It can be called before the dialog exists; then only this check happens.
 */
export function renderCustomerService(): void {
  if (cache && !validCustomerServiceCache(cache)) {
    cache = null;
    store().remove();
  }
  const area = element('customerServiceDialog')?.querySelector('.cards');
  if (area)
    render(
      CARDS.map(card => <Contact key={card.code} card={card} />),
      area,
    );
}

/**
 * Drawing comes first so that the dialog opens with what is already known. The refresh sends
 * nothing if the last successful read is less than a minute old.
 */
export function openCustomerService(): void {
  renderCustomerService();
  openModal('customerServiceDialog');
  void refreshCustomerService();
}

export function installCustomerService(): void {
  try {
    // Empty storage is parsed as `null`, which the check refuses like any other unusable entry.
    // Text that isn't JSON throws and ends in the `catch`.
    const kept: unknown = JSON.parse(store().get() || 'null');
    if (validCustomerServiceCache(kept)) cache = kept;
    else store().remove();
  } catch {
    store().remove();
  }
  renderCustomerService();
  void refreshCustomerService(true);

  const button = element('customerServiceBtn');
  button?.addEventListener('click', openCustomerService);
  // Pointing at the button or reaching it by keyboard already starts the read, and the one-minute
  // pause keeps repeated hovering from sending more requests.
  for (const name of ['pointerenter', 'focus']) button?.addEventListener(name, () => void refreshCustomerService());
  window.addEventListener('online', () => void refreshCustomerService(true));
  onPageEvent(window, 'workspace:session-end', () => closeModal('customerServiceDialog'));
  // The counter and `pending` must change before the refresh. With the old `pending` in place,
  // `refreshCustomerService` would just return the outdated request. A request that began at epoch
  // 0 finds 1 when it ends and drops its answer.
  stored(storedKeys.contactQrChanged).onChange(() => {
    epoch += 1;
    pending = null;
    cache = null;
    failed = false;
    store().remove();
    renderCustomerService();
    void refreshCustomerService(true);
  });
}
