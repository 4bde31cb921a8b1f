// A portrait goes from the composer to a paid video, on a model whose operator demands that faces are covered.
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { copyFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { MASK_MODES } from '../../app/rules/eye-mask.ts';
import type { Model } from '../../cloud/video/catalog.ts';
import { dropFiles } from '../drop-files.ts';
import { frontalPortrait, lacksFaceData } from '../face-data.ts';
import type { Journey } from '../journey.ts';

const MODEL = 'rozudovu-2-pro';
/**
 * Logged requests with this path are the paid orders, and the journey also posts its own bodies to
 * the same path on the program.
 */
const VIDEOS = '/api/derodo/v1/videos';
/** Places in the portrait, in pixels. */
const EYE = [201, 102] as const;
const MOUTH = [224, 146] as const;
const SUIT = [150, 350] as const;

/**
 * The part of a video order that the checks read. The local part is optional because an order sent
 * with masking switched off has none.
 */
interface Order {
  input: { media: { type: string; url: string }[] };
  localReferenceProcessing?: { mode: string; references: { originalUrl: string; url: string; status: string }[] };
}

/**
 * Decodes a picture to raw bytes, so that single pixels can be compared. Without the alpha channel
 * a pixel takes three bytes, row after row. In a picture 512 pixels wide, the eye at (201, 102)
 * starts at byte 3 × (102 × 512 + 201) = 157275.
 */
async function pictureOf(bytes: Uint8Array) {
  const { data, info } = await sharp(bytes).removeAlpha().raw().toBuffer({ resolveWithObject: true });
  const at = (x: number, y: number) => [...data.subarray(3 * (y * info.width + x), 3 * (y * info.width + x) + 3)];
  return { width: info.width, at };
}
/**
 * The limits leave room for small deviations from pure white and black. The point must lie inside
 * the picture: behind the last byte "at" returns an empty list, and "every" is true for an empty
 * list.
 */
const isWhite = (colour: number[]) => colour.every(value => value > 240);
const isBlack = (colour: number[]) => colour.every(value => value < 8);

export default {
  title: 'A portrait is changed on this machine before its video is paid for, in each of the five masking modes',
  lacks: lacksFaceData,
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const { log, inside } = app.cloud;
    // Changes the model while the program is running, so one start serves all modes.
    const setPolicy = (policy: Partial<Model>) => inside.state.table<Model>('models').patch(MODEL, policy);
    // Counts only requests that have a status. The list is in the order of the log, and later
    // checks rely on that: paid()[5] is the sixth order.
    const paid = () => log.find({ method: 'POST', path: VIDEOS }).filter(entry => entry.status);
    const uploaded = async (url: string) => new Uint8Array(await (await app.cloud.fetch(new Request(url))).arrayBuffer());
    // The program gets a copy. At the end the copy is compared with the fixture, which shows that
    // masking did not touch the user's own file.
    const file = join(app.home, '宇航员.png');
    copyFileSync(frontalPortrait, file);

    await app.request('POST', '/api/library/projects', { id: 'moon', name: '登月' });
    const page = await app.open('/?project=moon#generate');
    await (await page.waitForSelector('.model-trigger:enabled'))?.click();
    await (await page.waitForSelector('.model-picker:popover-open .models ::-p-text(2.0 Pro)'))?.click();

    const original = await pictureOf(readFileSync(file));
    let order!: Order;
    // Each round adds exactly one paid order, so the index of the mode is also the position of its
    // order in paid(). The order of the last round is used again after the loop.
    for (const [index, mode] of MASK_MODES.entries()) {
      setPolicy({ eyeMaskMode: mode });
      // The reference of the previous round must be gone first. Otherwise the wait after the drop
      // would be satisfied by the old picture. In the first round there is none, and this passes
      // at once.
      await page.waitForSelector('#imageList .ok', { hidden: true });
      await dropFiles(app.page, page, '#editor', [file]);
      await page.waitForSelector('#imageList .ok');
      await page.click('#editor');
      await app.page.keyboard.type('她望向舷窗外的地球');
      await (await page.waitForSelector('#generateBtn:enabled'))?.click();
      await app.until(() => paid().length > index);
      const request = paid()[index]!;
      order = request.body as Order;
      const reference = order.localReferenceProcessing!.references[0]!;
      assert(request.created, request.error);
      assert.match(request.headers['idempotency-key'] ?? '', /^web:/);
      assert.deepEqual([order.localReferenceProcessing?.mode, reference.status], [mode, 'processed']);
      // The order itself keeps the address of the original. The address of the changed picture
      // stands only in the local part.
      assert.equal(order.input.media[0]?.url, reference.originalUrl);
      // The upload of the original must still show the uncovered eye.
      assert.deepEqual((await pictureOf(await uploaded(reference.originalUrl))).at(...EYE), original.at(...EYE));

      const masked = await pictureOf(await uploaded(reference.url));
      const [eye, mouth] = [masked.at(...EYE), masked.at(...MOUTH)];
      // This mode turns the picture by half a turn. In a square of 512 pixels the eye moves from
      // (201, 102) to (310, 409), and its colour must be found there unchanged. In the other modes
      // a point on the suit, away from the face, must keep its colour and its place.
      if (mode === 'rotate-ai') assert.deepEqual(masked.at(511 - EYE[0], 511 - EYE[1]), original.at(...EYE));
      else assert.deepEqual(masked.at(...SUIT), original.at(...SUIT));
      if (mode === 'classic' || mode === 'soft-black') assert(isBlack(eye) && !isBlack(mouth), mode);
      if (mode === 'face-eyes-mouth') assert(isWhite(eye) && isWhite(mouth));
      // Here the result is larger than the original, and the mouth is looked up twice: uncovered
      // at (224, 146), and covered in white 544 pixels lower, at (224, 690).
      if (mode === 'face-four-grid') {
        assert(masked.width === 1028 && isWhite(eye) && !isWhite(mouth) && isWhite(masked.at(MOUTH[0], MOUTH[1] + 544)));
      }
    }
    // A set drops duplicates, so a key used for two modes would give fewer than five.
    assert.equal(new Set(paid().map(entry => entry.headers['idempotency-key'])).size, 5);
    assert.deepEqual(readFileSync(file), readFileSync(frontalPortrait));
    tell('each of the five modes made one video, paid once; the user’s file is unchanged');

    // Without the local part, the last order becomes a template for the submissions below. They go
    // to the program directly and not through the page.
    const { localReferenceProcessing: _, ...asSent } = order;
    // Puts the bytes straight into the cloud's uploads and makes them the only reference. This way
    // pictures can be ordered that never went through the composer.
    const withPicture = async (bytes: Uint8Array) => {
      const url = await inside.uploads.keep('demo', bytes, { type: 'image/png', extension: 'png', name: 'picture.png' });
      return { ...asSent, input: { ...asSent.input, media: [{ type: 'reference_image', url }] } };
    };
    let keys = 0;
    // The counter gives each submission a new key, so none can pass for a repetition of an earlier
    // one.
    const submit = (body: object) => app.request('POST', VIDEOS, body, { 'Idempotency-Key': `web:eye-mask:${++keys}` });
    const grey = (side: number) =>
      sharp({ create: { width: side, height: side, channels: 3, background: 'grey' } })
        .png()
        .toBuffer();

    const balance = () => inside.accounts.get('demo');
    // A deep copy, so that a change made in place to the account would still show in the
    // comparison below.
    const before = structuredClone(balance());
    const local = {
      ...asSent,
      input: { ...asSent.input, media: [{ type: 'reference_image', url: 'http://127.0.0.1:1/a.png' }] },
    };
    // The cut keeps columns 130 to 329 and rows 0 to 129. The eye stays in the picture, now at
    // (71, 102), but the mouth in row 146 is cut off.
    const mouthless = await sharp(frontalPortrait).extract({ left: 130, top: 0, width: 200, height: 130 }).png().toBuffer();
    // Each body fails for a reason of its own: the area to cover leaves the picture, the PNG ends
    // after 300 bytes, the sides are 3000 pixels long, or the address is on the loopback
    // interface.
    for (const [body, text] of [
      [await withPicture(mouthless), '处理第 1 张参考图失败：人脸遮挡区域超出图片'],
      [await withPicture((await grey(500)).subarray(0, 300)), '处理第 1 张参考图失败：图片已损坏'],
      [await withPicture(await grey(3000)), '处理第 1 张参考图失败：图片尚未完成自动缩放'],
      [local, '下载第 1 张参考图失败：参考图片地址解析为非公网地址'],
    ] as const) {
      const refusal = await submit(body);
      assert.equal(refusal.status, 422);
      // The texts go into the pattern unescaped, so they must not contain characters that are
      // special in regular expressions. The message must also say that the video was not
      // submitted.
      assert.match(refusal.body.error, new RegExp(`${text}.*；视频尚未提交`));
    }
    // Still the five orders of the loop and the same account: no refused body reached the cloud as
    // an order.
    assert.deepEqual([paid().length, balance()], [5, before]);
    tell('a face without its mouth, a damaged picture, a huge one and an address on this machine were refused, and cost nothing');

    await submit(await withPicture(await grey(400)));
    // Index 5 is the first order after the five modes. Without a face both addresses are the same,
    // because there is no changed copy.
    const [faceless] = (paid()[5]!.body as Order).localReferenceProcessing!.references;
    assert.deepEqual([faceless?.status, faceless?.url], ['no_face', faceless?.originalUrl]);
    setPolicy({ eyeMaskEnabled: false });
    await submit(asSent);
    // The hash covers the serialized text, so even the same fields in another order would fail
    // here.
    assert.equal(paid()[6]?.bodyHash, createHash('sha256').update(JSON.stringify(asSent)).digest('hex'));
    tell('a picture without a face was sent unchanged; with masking switched off, the whole request was sent unchanged');

    // Counted before the preview, because the claim is that the preview adds no upload to those
    // already made.
    const uploads = log.find({ path: '/api/upload-image' }).length;
    // Runs inside the page, so the relative address leads to the program, as it does for the
    // page's own requests.
    const preview = await page.evaluate(async address => {
      const body = new FormData();
      body.set('file', await (await fetch(address)).blob());
      const { headers } = await fetch('/api/desktop/eye-mask-preview', { method: 'POST', body });
      return [headers.get('X-Local-Eye-Mask'), headers.get('X-Local-Face-Count')];
    }, asSent.input.media[0]!.url);
    assert.deepEqual(preview, ['processed', '1']);
    assert.deepEqual([log.find({ path: /eye-mask/ }), log.find({ path: '/api/upload-image' }).length], [[], uploads]);
    tell('the preview covered one face without the cloud');
  },
} satisfies Journey;
