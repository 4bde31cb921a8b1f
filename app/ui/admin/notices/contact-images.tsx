// The admin tab for the two QR codes behind "联系客服".
import './notices.css';
import type { VNode } from 'preact';
import { useRef } from 'preact/hooks';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { Button } from '../../kit/design/button.tsx';
import { Viewfinder } from '../../kit/design/pictures.tsx';
import { dataAddress } from '../../kit/media/picture.ts';
import { latestRunOnly } from '../../kit/scope.ts';
import { stored } from '../../kit/stored.ts';
import type { AdminConsole, ConsoleTab } from '../frame/console.ts';
import { ActionButton, type Message, StatusLine } from '../frame/parts.tsx';
import { request } from '../frame/request.ts';

/**
 * Shape of the settings in both the read reply and the save reply. A missing picture counts as
 * none, and a missing support flag counts as unsupported, because `take` accepts nothing but
 * exactly `true`.
 */
interface CustomerServiceSettings {
  /** Data addresses, or '' if there is no picture. */
  serviceQr?: string;
  groupQr?: string;
  serviceQrSupported?: boolean;
  groupQrSupported?: boolean;
}

const PATH = '/api/admin/customer-service';
const TYPES = ['image/png', 'image/jpeg', 'image/webp'];
/**
 * 524,288 bytes. A file of exactly this size still passes, since the check refuses what is larger.
 */
const MAX_BYTES = 512 * 1024;
const MAX_SIDE = 4096;
/**
 * `as const` keeps each `field` a literal type, so `settings[field]` and the `${field}Supported`
 * lookup in `take` are checked against the settings interface.
 */
const CODES = [
  { field: 'serviceQr', heading: '客服微信二维码', name: '客服二维码', side: '左侧' },
  { field: 'groupQr', heading: '微信群二维码', name: '群二维码', side: '右侧' },
] as const;

/**
 * Checks type and size before decoding, so that a large file isn't decoded just to be refused.
 * Decoding then proves that the content is a picture, which the declared type alone doesn't. The
 * result is a data address that serves both as the preview and as the value to save.
 */
async function readImage(file: File): Promise<string> {
  // Replaces the browser's own decoding or reading error with a text the operator can act on.
  const unreadable = () => Promise.reject(new Failure('图片读取失败，请重新选择'));
  if (!TYPES.includes(file.type) || file.size > MAX_BYTES) throw new Failure('请选择不超过 512 KB 的 PNG、JPG 或 WebP 图片');
  const bitmap = await createImageBitmap(file).catch(unreadable);
  const fits = [bitmap.width, bitmap.height].every(side => side >= 1 && side <= MAX_SIDE);
  // The sides must be read before this, because a closed bitmap reports 0 for both. Closing here
  // releases the pixels whether or not the picture fits.
  bitmap.close();
  if (!fits) throw new Failure('二维码图片尺寸不能超过 4096 × 4096');
  return dataAddress(file).catch(unreadable);
}

/** Users' pages cache the pictures. They watch the second key, which gets a new value at every save. */
function dropCachedImages(): void {
  stored(storedKeys.contactQr(new URL('/api/customer-service', location.href).href)).remove();
  // The random part keeps two saves within the same millisecond from writing the same value.
  stored(storedKeys.contactQrChanged).set(`${Date.now()}:${Math.random()}`);
}

/**
 * Holds the state of one QR code. Each form saves by itself, while the tab loads both together
 * through `lock` and `take`.
 */
function createCodeForm(admin: AdminConsole, { field, heading, name, side }: (typeof CODES)[number]) {
  // Covers the reading of a chosen file. A newer choice, `clear` and `lock` all end the current
  // run, so a slow decode can't put an outdated picture into the form.
  const changes = latestRunOnly();
  // `image` is what the preview shows, saved or not. `loaded` stays false until settings arrive
  // and keeps the controls disabled.
  const state = { image: '', fileName: '未选择图片', loaded: false, supported: false, checking: false, saving: false };
  let message: Message | null = null;

  // Leaving out `next` keeps the message on screen, which lets `save` reset its flag without
  // wiping an error or a result.
  function update(change: Partial<typeof state>, next = message): void {
    Object.assign(state, change);
    message = next;
    admin.redraw();
  }
  const savedName = (image: string) => (image ? '已保存二维码' : '未选择图片');

  async function choose(file: File): Promise<void> {
    // Begun before the file is checked, so even a newer file that gets refused replaces an older
    // one still being read.
    const turn = changes.begin();
    const text = state.supported ? `已选择图片，点击“保存${name}”后生效。` : `图片已预览；${name}保存需更新服务后使用。`;
    update({ checking: true });
    try {
      const image = await readImage(file);
      // An outdated run changes nothing, not even `checking`: that flag now belongs to the newer
      // choice, or was already reset by `clear` or `lock`.
      if (turn.current()) update({ image, fileName: file.name, checking: false }, { text });
    } catch (error) {
      if (turn.current()) update({ checking: false }, { text: messageOf(error), kind: 'fail' });
    }
  }

  function clear(): void {
    // Without this, a file still being read would bring a picture back after the operator has
    // cleared it.
    changes.end();
    update({ image: '', fileName: '未选择图片', checking: false }, { text: '已清除预览，保存后生效。' });
  }

  async function save(): Promise<void> {
    if (!state.supported) throw new Failure(`${name}保存暂不可用，请更新服务后重试`);
    // Keeps the value that is sent, so the reply is compared with exactly that and not with later
    // state.
    const { image } = state;
    update({ saving: true });
    try {
      // Sends just this form's field, so saving one code doesn't submit the other form's unsaved
      // picture. An empty string asks for the saved picture to be removed.
      const reply = await request<{ customerService?: CustomerServiceSettings }>(PATH, {
        method: 'PUT',
        json: { [field]: image },
      });
      // A successful status isn't enough: the reply must repeat the picture that was sent. When
      // clearing, it must contain '' itself; a reply without the field counts as not saved.
      if (reply.customerService?.[field] !== image) throw new Failure(`${name}未保存，请刷新后重试`);
      // Comes after the confirmation, so a failed save leaves the users' cached pictures alone.
      dropCachedImages();
      update({ fileName: savedName(image) }, { text: image ? `${name}已保存` : `${name}已清除`, kind: 'ok' });
    } finally {
      update({ saving: false });
    }
  }

  function View(): VNode {
    const chooser = useRef<HTMLInputElement>(null);
    const locked = !state.loaded || state.saving;
    const chosen = ({ currentTarget: input }: { currentTarget: HTMLInputElement }) => {
      const file = input.files?.[0];
      // Emptying the input lets the operator pick the same file twice in a row, which otherwise
      // fires no change event. The file is taken out first, because this also empties the list.
      input.value = '';
      if (file) void choose(file);
    };
    return (
      <section class="admin-group card contact-code" data-code={field}>
        <h2>{heading}</h2>
        <p class="hint">{`用户点击首页右上角「联系客服」，即可在${side}查看${name}。二维码过期后，在这里更换并保存。`}</p>
        <div class="contact-preview">
          {state.image ? (
            <img src={state.image} alt={heading} />
          ) : (
            <Viewfinder ratio="1:1">{state.loaded ? `尚未设置${name}` : ''}</Viewfinder>
          )}
        </div>
        <div class="row" role="group" aria-label="上传二维码">
          <input type="file" hidden accept={TYPES.join(',')} ref={chooser} disabled={locked} onChange={chosen} />
          <Button icon="upload" disabled={locked} onClick={() => chooser.current?.click()}>
            选择图片
          </Button>
          <span class="muted one-line">{state.fileName}</span>
        </div>
        <p class="hint">PNG、JPG 或 WebP，最大 512 KB。保留图片完整边缘，方便扫码。</p>
        <div class="row">
          <ActionButton admin={admin} disabled={!state.loaded || !state.supported || state.checking} run={save}>
            {`保存${name}`}
          </ActionButton>
          <Button kind="quiet" disabled={locked || !state.image} onClick={clear}>
            清除二维码
          </Button>
        </div>
        <StatusLine message={message} />
      </section>
    );
  }

  return {
    View,
    saving: () => state.saving,
    // Ends any reading of a file and disables the controls, but leaves the picture in the preview
    // while settings load or after loading has failed.
    lock(next: Message) {
      changes.end();
      update({ loaded: false, checking: false }, next);
    },
    // Replaces whatever the form held, including a picture that was chosen but not saved. An
    // unsupported code still unlocks for a preview; just saving stays disabled.
    take(settings: CustomerServiceSettings) {
      const image = settings[field] ?? '';
      const supported = settings[`${field}Supported`] === true;
      const text = supported ? '' : `${name}保存暂不可用，需更新服务后使用；可先选择图片预览。`;
      update({ image, supported, loaded: true, fileName: savedName(image) }, { text });
    },
  };
}

export function createCustomerServiceTab(admin: AdminConsole): ConsoleTab {
  const forms = CODES.map(code => createCodeForm(admin, code));
  const loads = latestRunOnly();

  async function loadCustomerService(): Promise<void> {
    // Loading during a save would lock the forms and could fill them with settings from before
    // that save.
    if (forms.some(form => form.saving())) return;
    const turn = loads.begin();
    for (const form of forms) form.lock({ text: '正在加载…' });
    try {
      const { customerService = {} } = await request<{ customerService?: CustomerServiceSettings }>(PATH, {
        signal: turn.signal,
      });
      if (turn.current()) for (const form of forms) form.take(customerService);
    } catch (error) {
      // A newer load has taken over the forms, so the error of an outdated one must not overwrite
      // its message.
      if (!turn.current()) return;
      for (const form of forms) form.lock({ text: '客服设置加载失败，请点击右上角刷新重试。', kind: 'fail' });
      // The forms already show the failure; throwing again lets the caller of `load` know about
      // it, too.
      throw error;
    }
  }

  return {
    load: loadCustomerService,
    View: () => (
      <div class="admin-scroll">
        <div class="contact-codes">
          {forms.map(({ View }, index) => (
            <View key={index} />
          ))}
        </div>
      </div>
    ),
  };
}
