// Another page orders videos through the video page. Each key makes only one paid task, even after lost replies.
import assert from 'node:assert/strict';
import type { VideoServiceError, WorkflowVideoService } from '../../app/ui/kit/contracts/video.ts';
import { addVideos, cloudHash, PROJECT } from '../finished-videos.ts';
import type { Journey } from '../journey.ts';

const ORDER = { method: 'POST', path: '/api/derodo/v1/videos' };
const RUN = { owner: 'demo', projectId: PROJECT };
const SETTINGS = { model: 'yunjing-2-pro', duration: 5, ratio: '16:9', resolution: '720p', retries: 0 };

export default {
  title: 'Called from another frame, the video service makes at most one paid task for each key, even if the account changes',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const { cloud } = app;
    await app.request('POST', '/api/library/projects', { id: PROJECT, name: '临江客栈' });
    // Opens the billing page and reloads it, so the returned frame starts fresh. The helpers below
    // read "other" at each call, so assigning a new frame to it redirects all of them.
    const enter = async () => {
      await app.open('/billing');
      await app.reload();
      return app.frame('billing');
    };
    let other = await enter();

    /** Runs a function in the other page's frame. If it fails, returns the fields of its error. */
    const inOtherPage = <Input, Result>(work: (service: WorkflowVideoService, input: Input) => Promise<Result>, input: Input) =>
      other.evaluate(`window.RozudovuWorkspace.videoService()
        .then(service => (${work})(service, ${JSON.stringify(input)}))
        .catch(error => ({ ...error, message: error.message }))`) as Promise<Result & Partial<VideoServiceError>>;
    // With "wanted" false, the order goes out without its isActive callback. The service must then
    // refuse it before anything is sent.
    const submit = (key: string, wanted = true) =>
      inOtherPage((service, { request, run, wanted }) => service.submit(request, run, wanted ? { isActive: () => true } : {}), {
        request: { key, prompt: '雨后的长街', settings: SETTINGS, images: [] },
        run: RUN,
        wanted,
      });
    const lookUp = (key: string) => inOtherPage((service, { key, run }) => service.lookupCanvas(key, run), { key, run: RUN });
    // Looks directly into the cloud's tasks, so it also shows a paid task whose reply never
    // reached the page.
    const paid = (key: string) => [...cloud.inside.tasks.tasks.values()].filter(task => task.key === key);

    const made = await inOtherPage(
      async (service, { run, settings }) => {
        const { models } = await service.catalog(run.owner);
        // The picture is drawn inside the frame, because a blob can't be passed in as JSON.
        const canvas = new OffscreenCanvas(640, 360);
        canvas.getContext('2d')?.fillRect(0, 0, 300, 200);
        const blob = await canvas.convertToBlob();
        const references = await service.prepareCanvas([{ id: 'a', name: '长街', type: 'image', blob }], run);
        const request = { key: 'canvas:first', prompt: '雨后的长街', settings, ...references };
        const { taskId } = await service.submit(request, run, { isActive: () => true });
        // There is no loop here, so a single call must return the final state.
        const { state } = await service.poll(taskId, run);
        const video = await service.downloadCanvas(taskId, run);
        // Only plain values can leave the frame, so the video itself stays there and just its type
        // is returned.
        return {
          here: 'WorkflowVideoService' in window,
          models: models.length,
          url: references.images[0]?.url,
          taskId,
          state,
          type: video.type,
        };
      },
      { run: RUN, settings: SETTINGS },
    );
    // An undefined message shows that nothing failed on the way. The false value shows that the
    // billing page has no global of that name itself, and works with the service it was handed.
    assert.deepEqual([made.message, made.here, made.state, made.type], [undefined, false, 'succeeded', 'video/mp4']);
    assert.deepEqual(
      paid('canvas:first').map(task => [task.id, task.projectId, task.references[0]?.url]),
      [[made.taskId, PROJECT, made.url]],
    );
    assert.equal(cloud.log.find({ path: '/api/upload-image' }).length, 1);
    tell(`from the billing page: ${made.models} models, one upload, one task in the project, and its video`);

    assert.equal((await submit('canvas:unwanted', false)).videoSubmitted, false);
    // Both orders are started before either is answered. If they had made two tasks, the two ids
    // could not both equal the first one.
    const twice = await Promise.all([submit('canvas:twice'), submit('canvas:twice')]);
    assert.deepEqual(
      twice.map(({ taskId }) => taskId),
      [paid('canvas:twice')[0]?.id, paid('canvas:twice')[0]?.id],
    );
    // The cloud accepts this order, but its reply is lost. The page can't know that, so the error
    // must not claim that nothing was submitted.
    cloud.arm('drop-after', { match: ORDER });
    const lost = await submit('canvas:lost');
    assert(lost.message && lost.videoSubmitted !== false, JSON.stringify(lost));
    cloud.arm('video.reconcile', { noId: true });
    // A reply without an id is no error: the order resolves with an empty id, and the task has to
    // be looked up by its key.
    assert.deepEqual(await submit('canvas:open'), { taskId: '' });
    for (const key of ['canvas:lost', 'canvas:open']) assert.equal((await lookUp(key)).taskId, paid(key)[0]?.id);
    // Counted after the lookups, so this also proves that looking up a key doesn't send the order
    // again.
    assert.deepEqual(
      ['unwanted', 'lost', 'open'].map(name => cloud.log.posts(`canvas:${name}`)),
      [0, 1, 1],
    );
    tell('one key sent twice made one task; orders without a clear answer were sent once, and found by their keys');

    // This video is put straight into the cloud, so the part below is about saving and continuing,
    // not about ordering.
    const source = addVideos(cloud, 1, { each: () => ({ projectId: PROJECT }) })[0]!;
    const relayed = await inOtherPage(
      async (service, { run: named, settings, taskId, key }) => {
        const shot = { refs: [], prompt: '', state: 'pending' as const };
        const request = { key, prompt: '', settings, images: [] };
        const first = { ...shot, id: 'a', index: 1, shot: { id: 'one' }, taskId, request };
        // The second shot names the first by the id of its shot, "one", and not by the id of its
        // job, "a".
        const second = { ...shot, id: 'b', index: 2, shot: { id: 'two', continuityFrom: 'one' } };
        const run = {
          ...named,
          key: 'run',
          revision: 0,
          mode: 'running',
          id: 'run',
          projectName: '临江客栈',
          settings,
          jobs: [first, second],
        };
        await service.verify(run);
        for (;;) {
          // Status 503 means that the video can't be saved yet, so it is asked for again after 200
          // ms. Any other error leaves the loop and comes back as the result.
          const saved = await service.archive(first, run).catch(error => (error.status === 503 ? null : Promise.reject(error)));
          if (saved) {
            // The run holds this same object in its jobs, so the saved file becomes visible
            // through the run too. It must be there before continuity is prepared for the second
            // shot.
            Object.assign(first, { saved });
            break;
          }
          await new Promise(done => setTimeout(done, 200));
        }
        const { images, relay } = await service.prepareContinuity(second, run);
        const bytes = await (await fetch(`/api/library/assets/${relay?.assetId}/content`)).arrayBuffer();
        // The digest is turned into a list of numbers, because a buffer would not survive the way
        // out of the frame.
        const hash = [...new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))];
        return { name: images[0]?.name, shotId: relay?.shotId, hash };
      },
      { run: RUN, settings: SETTINGS, taskId: source.id, key: source.key },
    );
    assert.deepEqual([relayed.message, relayed.name, relayed.shotId], [undefined, '衔接首帧', 'one']);
    // The hash equals that of the source video, so the relay refers to the whole saved clip, while
    // the prepared image is the frame taken from it.
    assert.equal(Buffer.from(relayed.hash).toString('hex'), await cloudHash(cloud, source));
    tell("a run's first shot was saved into the project, and its last frame uploaded for the second");

    // The video page learns of another account before the cloud's answer arrives.
    const held = cloud.arm('hold', { match: ORDER });
    const accepted = submit('canvas:middle');
    // The task must exist before the account changes, so that the change falls between the payment
    // and its reply.
    await app.until(() => paid('canvas:middle').length === 1);
    const video = await app.frame('video');
    // Changes the name only in the memory of the video page; the session in the cloud stays as it
    // is. The account switch further down is the reverse case.
    const become = (username: string) =>
      video.evaluate(username => Object.assign(window.authState!.user!, { username }), username);
    await become('studio');
    held.release();
    // The task was paid, but its id must not be handed to a page that now belongs to another
    // account.
    assert.equal((await accepted).status, 401);
    assert.equal((await submit('canvas:late')).status, 401);
    await become('demo');

    // The session belongs to another account now, and the video page doesn't know it yet.
    cloud.arm('account-switch', { to: 'studio', match: { path: '/auth/me' } });
    assert.equal((await submit('canvas:switched')).status, 401);
    await app.signIn('demo');
    other = await enter();
    // Back in the first account and in a new frame, the held order is found again by its key.
    assert.equal((await lookUp('canvas:middle')).taskId, paid('canvas:middle')[0]?.id);
    // Only the order sent before the change reached the cloud. The other two were refused before a
    // request went out.
    assert.deepEqual(
      ['middle', 'late', 'switched'].map(name => cloud.log.posts(`canvas:${name}`)),
      [1, 0, 0],
    );
    assert.deepEqual(cloud.inside.tasks.of('studio'), []);
    tell('an account change in the middle left one task, which its owner found again; the other account paid for nothing');
  },
} satisfies Journey;
