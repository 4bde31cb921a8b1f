/*
 * Checks the rules that read addresses: which page a path opens, which features are gone, which
 * classes a cloud request belongs to, and what a player is given. The tests call these rules
 * directly with strings or Request objects, so no server is involved. Tables pair an address with
 * its expected result, and null or an empty string means that the address is refused. Near misses
 * stand beside accepted forms, to fix where each rule ends.
 */
import { describe, expect, it } from 'vitest';
import { inClass, type PathClass, resourceOf, resourcePath } from './cloud-paths.ts';
import { safePlaybackVideoUrl, taskIdFromUserContentUrl, taskPlaybackUrl } from './playback.ts';
import { pageFile, parseRoute, removedFeature, retiredRoute } from './routes.ts';

const ORIGIN = 'https://cloud.test';

describe('page addresses', () => {
  // Refused as the project of a chat, where the id becomes part of the identity. The image page
  // accepts the same text, because its identity is just `image`.
  const long = 'x'.repeat(101);
  // Each row has an address, the identity of its page and the address as the program writes it.
  // For example, `/?automation=1&project=p&x=2` loses its first two parameters, keeps `x=2` and
  // gains `#generate`.
  it.each([
    ['/', 'video', '/'],
    ['/index.html#assets', 'video', '/index.html#assets'],
    ['/?automation=1&project=p&x=2', 'video', '/?x=2#generate'],
    ['/index.html/', null, ''],
    ['/team.html/', 'agent', '/team.html/'],
    ['/chat?project=a_1', 'chat:a_1', '/chat?project=a_1'],
    [`/chat?project=${long}`, null, ''],
    ['/chat?project=a.b', null, ''],
    [`/image?project=${long}`, 'image', `/image?project=${long}`],
    ['/rewards?view=other', 'rewards:signin', '/rewards?view=other'],
    ['/rewards?view=invite', 'rewards:invite', '/rewards?view=invite'],
    ['/auto-edit/music/', 'editing', '/auto-edit/music/'],
    ['/auto-edit/music.html', null, ''],
    ['/auto-edit/other', null, ''],
    ['/constructor', null, ''],
    ['https://other.test/chat', null, ''],
    ['https://me@cloud.test/chat', null, ''],
    ['https://cloud.test:80x/', null, ''],
  ])('lead to a page or nowhere: %s', (address, identity, url) => {
    const route = parseRoute(address, `${ORIGIN}/image`);
    // Both sides become null for a refused address, so the empty third column of those rows isn't
    // compared.
    expect(route && [route.identity, route.url]).toEqual(identity && [identity, url]);
  });

  it('lead to page files, to the successor of a removed page, or nowhere', () => {
    // A slash at the end is accepted after `/team` but not after `/image.html`. parseRoute differs
    // here: it takes `/team.html/` as the agent page.
    const files = ['/app', '/team/', '/image.html', '/image.html/', '/script-assets/props/', '/workspace.html'].map(pageFile);
    expect(files).toEqual(['index.html', 'agent.html', 'image.html', null, 'script-assets.html', null]);
    // The query moves along to the successor, so the project stays chosen. A page that still
    // exists gives null.
    expect(retiredRoute('/script-assets/props?project=p1', ORIGIN)).toBe('/image.html?project=p1#assets');
    expect(retiredRoute('/image?project=p1', ORIGIN)).toBeNull();
  });

  it('are refused for removed features, but not for similar paths', () => {
    // These pair with the paths in `kept`: `/upscale-x` is gone but `/upscaled` isn't, `/s/abc` is
    // gone but `/sx` isn't, and below an upscale `quote` is gone while `content` stays.
    const gone = [
      '/api/skill-market/list',
      '/admin-skill-market.html',
      '/upscale-x',
      '/api/user/video-upscales/options/a',
      '/api/user/video-upscales/u1/quote/',
      '/s/abc',
      '/subsites',
      '/api/subsites/store/a/video/generate',
      '/api/admin/balances/reset/',
    ];
    const kept = [
      '/api/skill-marketing',
      '/upscaled',
      '/api/user/video-upscales',
      '/api/user/video-upscales/u1/content',
      '/script-assets',
      '/sx',
    ];
    // Filtering for the wrongly judged paths, instead of checking one by one, makes a failure list
    // them all by name.
    expect(gone.filter(path => !removedFeature(path))).toEqual([]);
    expect(kept.filter(removedFeature)).toEqual([]);
    expect(removedFeature('/skill-market')).toEqual({ error: '创作集市已移除', noStore: true });
  });
});

describe('cloud addresses', () => {
  // The order matters: the test filters this list and compares the result with toEqual, so the
  // rows below must name their classes in the same order.
  const all: PathClass[] = [
    'statusRead',
    'backgroundRead',
    'referenceProbe',
    'videoRead',
    'signedDelivery',
    'hostPreview',
    'localFirst',
    'stagedSource',
    'documentReference',
    'videoSubmission',
    'paidSubmission',
    'updateBlocked',
    'prepared',
    'accountChange',
    'answeredLocally',
  ];
  const probe = { headers: { range: 'bytes=0-1023' } };
  // A class that a row leaves out is checked too, since the lists must match exactly. `version=3`
  // alone makes a library file a `stagedSource`; with `&x=1` added it no longer is one. In the
  // same way, an extra `?x=1` ends `referenceProbe`.
  it.each<[string, RequestInit, PathClass[]]>([
    ['/v1/videos/a', {}, ['statusRead', 'backgroundRead']],
    ['/v1/videos/a', { method: 'DELETE' }, []],
    ['/api/user/video-submission?key=1', {}, ['statusRead', 'backgroundRead']],
    [
      '/api/user/tasks/a/content',
      { method: 'HEAD' },
      ['backgroundRead', 'videoRead', 'signedDelivery', 'hostPreview', 'localFirst', 'documentReference'],
    ],
    ['/api/agent/tasks/a/content', {}, ['hostPreview']],
    ['/api/derodo-download?url=x', {}, ['backgroundRead', 'videoRead']],
    ['/api/uploaded-image/uploads/0a-f.PNG', probe, ['backgroundRead', 'referenceProbe']],
    ['/api/uploaded-image/uploads/0a-f.png?x=1', probe, ['backgroundRead']],
    [
      '/api/library/assets/a/content?version=3',
      {},
      ['backgroundRead', 'localFirst', 'stagedSource', 'documentReference', 'answeredLocally'],
    ],
    ['/api/library/assets/a/content?version=3&x=1', {}, ['backgroundRead', 'localFirst', 'documentReference', 'answeredLocally']],
    ['/api/image-generation/jobs/a/images/4', {}, []],
    ['/api/library/assets?storage=cloud', {}, []],
    ['/api/library/assets?storage=local', {}, ['answeredLocally']],
    ['/api/library/workflow/templates/a', {}, []],
    ['/api/derodo/v1/videos', { method: 'POST' }, ['videoSubmission', 'paidSubmission', 'updateBlocked', 'prepared']],
    ['/v1/videos/', { method: 'POST' }, ['updateBlocked', 'prepared']],
    ['/v1/chat/completions', { method: 'POST' }, ['videoSubmission', 'prepared']],
    ['/api/script-assets/x', { method: 'PUT' }, ['prepared']],
    ['/auth/login', { method: 'POST' }, ['accountChange']],
    ['/auth/me', {}, []],
  ])('belong to the right classes: %s %j', (path, init, classes) => {
    const request = new Request(ORIGIN + path, init);
    expect(all.filter(name => inClass(request, name))).toEqual(classes);
  });

  it('can be read as a resource and written back', () => {
    // Each path is already in the form that resourcePath writes, so the round trip must return the
    // same characters. `%2F` has to stay escaped: as a plain slash it would split the id into two
    // path segments.
    for (const path of [
      '/api/user/tasks/%E4%BB%BB%2F1/content',
      '/api/user/video-upscales/a/content?attempt=12',
      '/api/image-generation/jobs/a/images/3',
      '/api/library/assets/a/content?version=7',
      '/api/uploaded-media/uploads/a%20b.mp3',
      '/api/derodo-download?url=https%3A%2F%2Fa.test%2Fb%3Fc%3Dd',
    ]) {
      const resource = resourceOf(ORIGIN + path, ORIGIN);
      expect(resource && resourcePath(resource)).toBe(path);
    }
    expect(resourceOf('/api/user/tasks/a/content', ORIGIN)?.id).toBe('a');
    // This host begins with the cloud's name but is a different one, so comparing only the start
    // of the address would wrongly accept it.
    expect(resourceOf('https://cloud.test.evil.test/api/user/tasks/a/content', ORIGIN)).toBeNull();
    // With null as the origin, the host isn't compared and the path alone decides.
    expect(resourceOf('https://other.test/api/user/tasks/a/content', null)?.id).toBe('a');
    // `attempt=12` is accepted above, but a number with a leading zero isn't.
    expect(resourceOf('/api/user/video-upscales/a/content?attempt=01', ORIGIN)).toBeNull();
    // `%E0` begins a UTF-8 character that never ends, and decodeURIComponent throws on it. The
    // result must be null, not an exception.
    expect(resourceOf('/api/user/tasks/%E0/content', ORIGIN)).toBeNull();
  });
});

describe('addresses for a player', () => {
  // Another site's https video is fetched through the cloud's download path, with its whole
  // address escaped into `url`. Text such as `javascript:alert(1)` or `//evil.test/a.mp4` becomes
  // a path below the cloud's origin, so it neither runs as a script nor names another host.
  it.each([
    ['', ''],
    ['http://other.test/a.mp4', ''],
    ['https://other.test/a.mp4?b=1', `${ORIGIN}/api/derodo-download?url=https%3A%2F%2Fother.test%2Fa.mp4%3Fb%3D1&inline=1`],
    ['/v1/videos/abc/content?x=1#t', `${ORIGIN}/api/derodo/v1/videos/abc/content?x=1#t`],
    ['api/derodo-download?url=x', `${ORIGIN}/api/derodo-download?url=x&inline=1`],
    ['javascript:alert(1)', `${ORIGIN}/javascript:alert(1)`],
    ['//evil.test/a.mp4', `${ORIGIN}//evil.test/a.mp4`],
    ['https://', ''],
  ])('are made safe: %s', (address, url) => expect(safePlaybackVideoUrl(address, ORIGIN)).toBe(url));

  it('use the cloud’s own stream, or the local copy if the media has expired', () => {
    // The slash in the id shows whether it is escaped on the way into the address and restored on
    // the way out: `a/1` becomes `a%2F1` and then `a/1` again.
    const task = { channel: 'derodo', parentTaskId: 'a/1', videoUrl: 'https://old.test/a.mp4', localVideoUrl: '/local/a' };
    expect(taskPlaybackUrl(task, ORIGIN)).toBe(`${ORIGIN}/api/user/tasks/a%2F1/content`);
    // Once the media has expired, the local address wins over the cloud's stream, although the
    // task still has its id.
    expect(taskPlaybackUrl({ ...task, mediaExpired: true }, ORIGIN)).toBe(`${ORIGIN}/local/a`);
    expect(taskIdFromUserContentUrl(taskPlaybackUrl(task, ORIGIN), `${ORIGIN}/image`)).toBe('a/1');
    // The path fits, but the host is foreign, so no id is returned.
    expect(taskIdFromUserContentUrl('https://other.test/api/user/tasks/a/content', ORIGIN)).toBe('');
  });
});
