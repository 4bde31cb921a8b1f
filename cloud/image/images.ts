/*
 * Sells generated pictures as jobs: a request is checked, charged and stored, and its pictures
 * become ready one after another as the clock passes their end times. Nothing runs in the
 * background of a job. Its state is worked out from those times whenever somebody asks, and a
 * picture is made from the job's data when it is fetched. Pictures that fail are decided at
 * creation, revealed at their time and refunded by settle(). Besides the account's routes, a
 * separate picture host serves files under signed addresses.
 */
import { createHash } from 'node:crypto';
import { HEADER_NAMES } from '../../app/rules/cloud-paths.ts';
import { isAssetKind } from '../../app/rules/asset-kinds.ts';
import { objectOf } from '../../app/rules/records.ts';
import { money } from '../../app/rules/prices.ts';
import type { Account } from '../account/accounts.ts';
import { priceKey } from '../video/catalog.ts';
import { type Call, type Json, listOf, Refusal, type Route, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { type MediaFile, serveFile } from '../media/media.ts';
import { DAY } from '../video/tasks.ts';
import { enabledTiers, type ImageSettings, pixelsOf, SAMPLE_IMAGE_SETTINGS, TIER_LABELS } from './settings.ts';

export interface ImageJob {
  jobId: string;
  username: string;
  projectId: string;
  prompt: string;
  ratio: string;
  resolution: string;
  /** In pixels, as the settings said when the job was created. */
  size?: string;
  /**
   * How many pictures were ordered, from 1 to 4. `endsAt` has one entry for each.
   */
  count: number;
  reference?: string;
  /** The price of one picture. */
  price: number;
  createdAt: number;
  /** The time at which each picture is ready or has failed. */
  endsAt: number[];
  /**
   * Known from the start, in ascending order of `index`. stateOf() shows a failure only after its
   * end time, and settle() relies on the order.
   */
  failures: { index: number; error: string }[];
  /**
   * The number of failures already refunded, counted from the start of `failures`. It isn't an
   * amount of money.
   */
  refunded: number;
  /**
   * The indexes of pictures that the user has removed. They still count as made and paid.
   */
  deleted: number[];
  /** When the pictures are removed. Without this value, they are removed after a day. */
  keptUntil?: number;
  /**
   * Set if charging was refused. Such a job was never paid. It is kept so that a repeated request
   * gets the same refusal.
   */
  refused?: { status: number; error: string; fields: Json };
}

export const imageExpiryOf = ({ keptUntil, createdAt }: Pick<ImageJob, 'keptUntil' | 'createdAt'>): number =>
  keptUntil ?? createdAt + DAY;

/**
 * A job without a stored size gets the one that the sample settings give for its resolution and
 * ratio.
 */
const sizeOf = (job: ImageJob) =>
  pixelsOf(job.size ?? SAMPLE_IMAGE_SETTINGS.resolutionSettings[job.resolution]!.sizes[job.ratio]!);

/**
 * Added to refusals so that the client can tell that no job was started.
 */
const NOTHING_SENT = { video_submitted: false, requestState: 'not_submitted' };

type Parts = Pick<Cloud, 'state' | 'clock' | 'accounts' | 'tasks' | 'media' | 'uploads'>;

export function createImages({ state, clock, accounts, tasks, media, uploads }: Parts) {
  const jobs = state.table<ImageJob>('images');
  const saved = state.table<ImageSettings>('image-settings');
  // Read anew on each call, so saved settings apply to the next offer. Existing jobs keep the
  // price and size they were created with.
  const settings = () => saved.get('service') ?? SAMPLE_IMAGE_SETTINGS;
  // Job ids are chosen by the client, so two accounts may use the same one. The username keeps
  // them apart.
  const idOf = (username: string, jobId: string) => `${username}/${jobId}`;
  // Built from the job alone, so a refund can name the charge it belongs to without the job having
  // to store an id.
  const chargeOf = (job: ImageJob) => `charge:image:${idOf(job.username, job.jobId)}`;
  // Free jobs have nothing to give back, and jobs whose failures are all refunded are done.
  const owing = (job: ImageJob) => job.price > 0 && job.failures.length > job.refunded;
  // The jobs that settle() still has to look at. The set is only in memory, so it is filled again
  // from the table at the start; without that, refunds that were still due would be forgotten.
  const open = new Set<string>();
  for (const [id, job] of jobs.entries()) if (owing(job)) open.add(id);

  return {
    jobs,
    settings,
    keepSettings: (next: ImageSettings) => saved.set('service', next),
    /** The model on sale, with the account's own prices where it has any. */
    offer: (account?: Account) => ({
      model: settings().model,
      tiers: Object.fromEntries(
        enabledTiers(settings()).map(([name, tier]) => [
          name,
          {
            label: TIER_LABELS[name]!,
            sizes: tier.sizes,
            price: accounts.ownPrice(account, priceKey('image', name)) ?? tier.price,
          },
        ]),
      ),
    }),
    find: (username: string, jobId: string) => jobs.get(idOf(username, jobId)),
    keep(job: ImageJob): ImageJob {
      const id = idOf(job.username, job.jobId);
      // A job that owes nothing isn't added, but one that was added earlier stays until settle()
      // removes it.
      if (owing(job)) open.add(id);
      return jobs.set(id, job);
    },
    charge(job: ImageJob) {
      const amount = money(job.price * job.count);
      const wallet = accounts.walletOf(accounts.accounts.get(job.username)!);
      // A job with an amount of 0, such as an administrator's, leaves no charge.
      if (amount) accounts.charge({ id: chargeOf(job), wallet, kind: 'consume', amount, about: job.jobId });
    },
    /** Refunds failed pictures one by one, each at the time when it would have been ready. */
    settle() {
      for (const id of open) {
        const job = jobs.get(id)!;
        // Failures whose end time hasn't come are left for a later call.
        const due = job.failures.filter(failure => job.endsAt[failure.index]! <= clock.now());
        // The refunds and the count are changed together. If only one of them were kept, a later
        // call would skip a refund or ask for it a second time.
        state.together(() => {
          // `due` is the beginning of `failures`, so skipping `refunded` entries leaves the new
          // ones. With failures 2 and 3 both due and one refunded, only picture 3 is paid back,
          // dated to its own end time.
          for (const { index } of due.slice(job.refunded))
            accounts.refund({ charge: chargeOf(job), part: index, amount: job.price, at: job.endsAt[index] });
          if (due.length > job.refunded) jobs.patch(id, { refunded: due.length });
        });
        // Deleting the current entry while iterating over a Set is allowed in JavaScript and skips
        // no other entry.
        if (due.length === job.failures.length) open.delete(id);
      }
    },
    times: tasks.times,
    // The seed consists of the account, the job and the index, so later calls ask for the same
    // picture again. A reference is passed on only if the upload exists and is an image.
    async file(job: ImageJob, index: number): Promise<MediaFile> {
      const [width, height] = sizeOf(job);
      const reference = job.reference ? await uploads.bytesOf(job.reference) : undefined;
      return media.picture({
        seed: `${job.username}/${job.jobId}/${index}`,
        prompt: job.prompt,
        width,
        height,
        type: 'png',
        ...(reference?.type.startsWith('image/') ? { reference: reference.path } : {}),
      });
    },
  };
}

export type Images = ReturnType<typeof createImages>;

export const imageRoutes = (cloud: Cloud): Route[] => {
  const { images, accounts, clock } = cloud;

  const settingsFor = (account: Account) => {
    const { model, tiers: resolutions } = images.offer(account);
    // The first enabled tier also supplies the price and sizes at the top level, beside the full
    // list. This needs at least one enabled tier.
    const { price, sizes } = Object.values(resolutions)[0]!;
    const { enabled, qualityMode } = images.settings();
    const qualityEnabled = qualityMode !== 'omit';
    return { configured: enabled, model, source: 'site', price, sizes, resolutions, qualityEnabled, referenceEnabled: true };
  };

  // Describes a job as it is at this moment, without changing it. Refunds appear here only after
  // settle() has counted them.
  const stateOf = (job: ImageJob): Json => {
    const now = clock.now();
    const [width, height] = sizeOf(job);
    // The pictures whose time is over, whether they were made or failed.
    const ready = Array.from({ length: job.count }, (_, index) => index).filter(index => job.endsAt[index]! <= now);
    // Failures that lie ahead are held back, because otherwise the client would learn of them
    // before the picture's time.
    const failures = job.failures.filter(failure => ready.includes(failure.index));
    const made = ready.filter(index => !failures.some(failure => failure.index === index));
    const finished = ready.length === job.count;
    const expected = money(job.price * job.count);
    // With a price of 2, four pictures and one refund, 8 is expected, 2 is refunded, 6 is the
    // actual amount and the status is `partial_refund`.
    const refunded = money(job.price * job.refunded);
    const free = accounts.accounts.get(job.username)?.role === 'admin';
    // Tests for no refund first. A free job has 0 for both amounts, which would otherwise look
    // like a full refund.
    const charged = !refunded ? 'charged' : refunded === expected ? 'refunded' : 'partial_refund';
    return {
      jobId: job.jobId,
      status: finished ? (made.length ? 'completed' : 'failed') : ready.length ? 'processing' : 'queued',
      images: made
        .filter(index => !job.deleted.includes(index))
        .map(index => ({
          index,
          dataUrl: `/api/image-generation/jobs/${encodeURIComponent(job.jobId)}/images/${index}`,
          mimeType: 'image/png',
          width,
          height,
        })),
      failed: failures.length,
      failures,
      error: finished && !made.length ? (failures[0]?.error ?? '') : '',
      billing: { expected, actual: money(expected - refunded), refunded, status: free ? 'free' : charged },
      expiresAt: imageExpiryOf(job),
      deletedIndexes: job.deleted,
      // Sent only with a finished job: before that, a refund for a failed picture may still change the balance.
      ...(finished ? { credits: accounts.balanceOf(accounts.walletOf(accounts.accounts.get(job.username)!)) } : {}),
    };
  };

  /** Reads a new job from the request, or throws a refusal which says that nothing was submitted. */
  const read = (call: Call): ImageJob => {
    const { body, account } = call;
    const refuse = (error: string, code = 'invalid_input') => new Refusal(400, error, { code, ...NOTHING_SENT });
    // The limit is one above the longest valid id, so an id with 101 characters still fails the
    // pattern instead of passing as a shorter one.
    const jobId = text(body.jobId, 101);
    if (!/^[\w-]{8,100}$/.test(jobId)) throw refuse('任务编号无效');
    const prompt = text(body.prompt, 3000);
    if (!prompt || prompt.length > 2048) throw refuse('提示词须为 1 至 2048 个字符');
    const resolution = text(body.resolution) || '1k';
    const ratio = text(body.ratio) || '1:1';
    // Object.hasOwn keeps inherited names such as `constructor` out. A known resolution that isn't
    // enabled is missing from the offer and is refused below.
    const tier = Object.hasOwn(TIER_LABELS, resolution) ? images.offer(account).tiers[resolution] : undefined;
    if (!tier || !Object.hasOwn(tier.sizes, ratio)) throw refuse('当前清晰度不支持所选比例');
    const count = Number(body.count ?? 1);
    // The list also rules out fractions and NaN, which a comparison of ranges would need extra
    // checks for.
    if (![1, 2, 3, 4].includes(count)) throw refuse('每次可生成 1 至 4 张图片');
    // A style is optional, but if one is sent, it needs both an id and a valid purpose. It is only
    // checked here and doesn't become part of the job.
    if (body.styleRef !== undefined && !(text(objectOf(body.styleRef).id) && isAssetKind(body.stylePurpose)))
      throw refuse('画风或画风用途无效');
    // Checked after the input, so a faulty request gets its 400 even while the service is off.
    if (!images.settings().enabled || call.scenario('image.unavailable', { key: jobId }))
      throw new Refusal(503, '图片生成服务暂不可用，请稍后再试', { code: 'image_service_unavailable', ...NOTHING_SENT });
    const now = clock.now();
    const partial = call.scenario('image.partial', { key: jobId })?.options;
    const error = text(partial?.error) || '图片未通过内容审核，请调整提示词后重试';
    // The last pictures are the ones that fail. With four pictures and a scenario count of 2,
    // these are indexes 2 and 3. The number never exceeds the pictures ordered.
    const failing = partial ? Math.min(count, Number(partial.count ?? 1)) : 0;
    // Price and size are copied from the offer, so later changes to the settings don't alter what
    // this job costs or shows. The end times rise by a fixed interval from one picture to the
    // next.
    return {
      jobId,
      username: account.username,
      projectId: text(body.projectId, 200),
      prompt,
      ratio,
      resolution,
      size: tier.sizes[ratio],
      count,
      ...(body.referenceImage ? { reference: text(body.referenceImage, 4000) } : {}),
      price: account.role === 'admin' ? 0 : tier.price,
      createdAt: now,
      endsAt: Array.from({ length: count }, (_, index) => now + images.times.picture + index * images.times.nextPicture),
      failures: Array.from({ length: failing }, (_, n) => ({ index: count - failing + n, error })),
      refunded: 0,
      deleted: [],
    };
  };

  // Looks only among the caller's jobs, so another account's id gives the same 404 as an unknown
  // one. A refused job counts as unknown here, too.
  const own = (call: Call): ImageJob => {
    const job = images.find(call.account.username, call.params.jobId!);
    if (!job || job.refused || call.scenario('image.forget', { key: call.params.jobId }))
      throw new Refusal(404, '任务不存在', { code: 'job_not_found' });
    return job;
  };

  return [
    {
      method: 'GET',
      path: '/api/image-generation/config',
      access: 'account',
      // Settings from the scenario come last and replace the real ones field by field.
      answer: call => ({
        settings: { ...settingsFor(call.account), ...objectOf(call.scenario('image.config')?.options.settings) },
      }),
    },
    {
      method: 'POST',
      path: '/api/image-generation/jobs',
      access: 'account',
      answer(call) {
        const jobId = text(call.body.jobId, 101);
        // A known id is answered before the body is read, so a repeat is neither checked nor
        // charged again, even if its other fields differ.
        const known = images.find(call.account.username, jobId);
        if (known) call.log.replayOf = jobId;
        if (known?.refused) throw new Refusal(known.refused.status, known.refused.error, known.refused.fields);
        if (known) return stateOf(known);
        // Refusals from read() are thrown outside the try block and aren't stored, so the client
        // can correct the input and use the same id again.
        const job = read(call);
        try {
          // Charging and storing belong together: a charge without a job would take money for
          // nothing, and a job without a charge would be free.
          cloud.state.together(() => {
            images.charge(job);
            images.keep(job);
          });
        } catch (error) {
          // Only a refusal is an answer worth repeating. Other errors are passed on and leave no
          // refused job behind.
          if (!(error instanceof Refusal)) throw error;
          const fields = { ...NOTHING_SENT, ...error.fields };
          // The failures are emptied because this job was never charged. Otherwise it would count
          // as owing, and settle() would refund money that was never taken.
          images.keep({ ...job, failures: [], refused: { status: error.status, error: error.message, fields } });
          throw new Refusal(error.status, error.message, fields);
        }
        call.log.created = jobId;
        // Some failures may already be due if pictures take no time. The job is read again
        // afterwards, since settle() may have changed its refund count.
        images.settle();
        return stateOf(images.find(call.account.username, jobId)!);
      },
    },
    { method: 'GET', path: '/api/image-generation/jobs/{jobId}', access: 'account', answer: call => stateOf(own(call)) },
    {
      method: 'GET',
      path: '/api/image-generation/jobs/{jobId}/images/{index}',
      access: 'account',
      async answer(call) {
        const job = own(call);
        const index = Number(call.params.index);
        // A negative, fractional or unreadable index has no end time, so the comparison is false
        // and the answer is 404.
        const made = index < job.count && job.endsAt[index]! <= clock.now() && !job.failures.some(one => one.index === index);
        if (!made || job.deleted.includes(index)) throw new Refusal(404, '图片不存在', { code: 'image_not_found' });
        // Comes after the check for existence, so 410 is given only for a picture that was really
        // made and not deleted.
        if (clock.now() >= imageExpiryOf(job) || call.scenario('image.expired', { key: job.jobId }))
          throw new Refusal(410, '图片已过保存期限', { code: 'image_expired' });
        const file = await images.file(job, index);
        if (call.query.get('preview') === '1') return serveFile(call.request, await cloud.media.preview(file));
        // The client has to ask for a signed address with this header, and the scenario has to be
        // armed. Otherwise the picture itself is sent.
        const signed = call.request.headers.get(HEADER_NAMES.imageSource) === '1';
        if (signed && call.scenario('image.signed-source', { key: job.jobId })) {
          // Names the job by its hash, so neither the username nor the job id appears in the
          // address. The picture's own hash ties the address to its exact content.
          const path = `/image-results/${jobHash(job)}/${index}/${file.sha256}`;
          // The address is valid for 600 seconds. `expires` is in seconds, while the clock counts
          // milliseconds.
          const query = `expires=${Math.floor(clock.now() / 1000) + 600}&size=${file.size}`;
          // The signature covers the path and both values in this order. pictureHost() builds the
          // same text again, so a change here needs the same change there.
          const address = `${cloud.hosts.images}${path}?${query}&signature=${cloud.deliveries.sign(`${path}?${query}`)}`;
          // The address is returned in a header of an empty reply, not as a redirect, so the
          // client decides when to fetch it.
          return new Response(null, { status: 204, headers: { [HEADER_NAMES.imageSource]: address } });
        }
        return serveFile(call.request, file, { ranges: !call.scenario('image.no-ranges', { key: job.jobId }) });
      },
    },
    {
      method: 'DELETE',
      path: '/api/image-generation/jobs/{jobId}/images',
      access: 'account',
      answer(call) {
        // Drops duplicates, unreadable values and numbers outside 0 to 3, as a job has at most
        // four pictures.
        const indexes = [...new Set(listOf(call.body.indexes).map(Number))].filter(index => index >= 0 && index < 4);
        const job = images.find(call.account.username, call.params.jobId!);
        // An unknown job has nothing to delete. If this were refused, its card would stay on the page forever.
        if (!job || job.refused) return { deletedIndexes: indexes };
        // Joins the new indexes with the earlier ones, so repeating a deletion changes nothing.
        // Sorting as text is correct here because the indexes have one digit.
        const deleted = [...new Set([...job.deleted, ...indexes])].sort();
        // Deleting only marks the pictures. The job stays, and its charge isn't changed.
        images.keep({ ...job, deleted });
        return { deletedIndexes: deleted };
      },
    },
  ];
};

const jobHash = (job: ImageJob) => createHash('sha256').update(`${job.username}/${job.jobId}`).digest('hex');

/** What the picture host answers: pictures under signed addresses, and uploads when the cloud has redirected a request here. */
export async function pictureHost(cloud: Cloud, request: Request, url: URL): Promise<Response> {
  // Refusals of this host have an empty text body, without the error fields that the account's
  // routes send.
  const refused = (status: number) => new Response('', { status, headers: { 'Content-Type': 'text/plain' } });
  const upload = /^\/uploads\/([^/]+)$/.exec(url.pathname)?.[1];
  if (upload) {
    const file = await cloud.uploads.find(upload);
    return file ? serveFile(request, file) : refused(404);
  }
  // An address of another form leaves all three values undefined. No job then matches, and the
  // answer is 403.
  const [, hash, index, sha256] = /^\/image-results\/([0-9a-f]{64})\/([0-3])\/([0-9a-f]{64})$/.exec(url.pathname) ?? [];
  const { searchParams: query } = url;
  // Rebuilt from the two signed values only, so their order in the address doesn't matter and
  // additional parameters are ignored.
  const asked = `${url.pathname}?expires=${query.get('expires')}&size=${query.get('size')}`;
  // A missing `expires` counts as 0 and is therefore over, whatever the signature says.
  const valid =
    cloud.deliveries.sign(asked) === query.get('signature') && Number(query.get('expires')) * 1000 > cloud.clock.now();
  // A hash can't be turned back into a job id, so the hash of each job is computed until one
  // matches.
  const job = [...cloud.images.jobs.values()].find(one => jobHash(one) === hash);
  if (!valid || !job) return refused(403);
  // The picture is made again from the job. If its content no longer has the hash in the address,
  // the answer is 404 instead of a different picture.
  const reply = await cloud.images.file(job, Number(index));
  return reply.sha256 === sha256 ? serveFile(request, reply) : refused(404);
}
