// A programmer reads the documentation, checks a key, and runs the example client against the cloud over https.
import assert from 'node:assert/strict';
import { execFile, execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { Validator } from '@seriousme/openapi-schema-validator';
import { createIdentity } from '../../app/shell/certificate.ts';
import { answerHttpRequest } from '../../cloud/remote.ts';
import { cloudHash, downloadFolder, fill, hashOf, press, says } from '../finished-videos.ts';
import { cloudOrigin } from '../harness.ts';
import type { Journey } from '../journey.ts';

/**
 * These two patterns serve both to choose the request that a fault applies to and to count the
 * matching requests in the cloud's log.
 */
const CREATION = { method: 'POST', path: '/v1/videos' };
const IDENTITY = { method: 'GET', path: '/v1/balance' };
const REQUEST = {
  model: 'yunjing-2-lite',
  input: { prompt: '清晨的竹林' },
  parameters: { resolution: '720p', ratio: '16:9', duration: 5 },
};

export default {
  title: 'The API documentation checks a key, and its example client pays only once, even if it is killed on the way',
  async run({ start, tell }) {
    // The script may print other lines first, so only its last line is taken as the path of the
    // Node program that runs the client.
    const node22 = execFileSync(process.execPath, [join(import.meta.dirname, '../../scripts/node-22.mjs')], { encoding: 'utf8' })
      .trim()
      .split('\n')
      .at(-1)!;
    const app = await start({ as: 'demo' });
    const folder = downloadFolder(app);
    const { key } = (await app.request('POST', '/api/user/api-key', { name: '示例' })).body.apiKey;

    const validation = await new Validator().validate((await app.request('GET', '/openapi.json')).body);
    assert.deepEqual(validation, { valid: true });

    await press(await app.open('/#api'), '#studioApiDocsTab');
    const docs = await app.page.waitForFrame(frame => frame.url().endsWith('embedded=api'));
    // The generated example has to name the cloud's own address, not the local address from which
    // the page was loaded.
    await says(docs, '#apiGeneratedRequest', `'${cloudOrigin}/v1/videos'`);
    await press(docs, '#apiQuickStart summary');
    await fill(docs, '#apiCheckKey', key);
    await press(docs, '#apiCheckRun');
    await says(docs, '#apiCheckStatus', '地址与 Key 检查通过；可用模型 6 个；余额 500。未提交生成、未扣费。');
    // The key is removed from the field after the check, which is also why it is filled in again
    // before the next one.
    assert.equal(await docs.$eval('input#apiCheckKey', field => field.value), '');
    app.unreachable = true;
    await fill(docs, '#apiCheckKey', key);
    await press(docs, '#apiCheckRun');
    await says(docs, '#apiCheckStatus', '网络或读取异常，请检查连接后重试；未提交生成。');
    await press(docs, '#apiCatalogRefresh');
    await says(docs, '#apiCatalogStatus', '可在应用菜单导出连接诊断');
    app.unreachable = false;
    // Replaces the clipboard function before the click, so the promise resolves with the exact
    // text that the button would copy. If nothing is copied, the promise stays open and the step
    // fails by running out of time.
    const copied = await docs.evaluate(
      () =>
        new Promise<string>(resolve => {
          navigator.clipboard.writeText = async text => resolve(text);
          document.getElementById('copyApiDocs')?.click();
        }),
    );
    assert.ok(copied.includes(`\`\`\`\ncurl --fail-with-body '${cloudOrigin}/v1/models'`));
    // Neither placeholder addresses nor the labels of the page's buttons may get into the copied
    // text.
    assert.doesNotMatch(copied, /\.invalid|复制此段示例|刷新模型列表/);
    tell('the API description is valid; the documentation shows the right address, checks a key and can be copied as Markdown');

    const client = join(folder, 'davedu-api-client.mjs');
    await press(docs, '#apiQuickStart a[download]');
    // The file can exist before its content is written, so its size is checked as well.
    await app.until(() => existsSync(client) && statSync(client).size > 0);

    // The client speaks https, so the server needs a certificate for localhost. The same
    // certificate is written to authority.pem, and NODE_EXTRA_CA_CERTS makes the client accept it.
    const identity = createIdentity(Date.now(), 'localhost');
    const server = createServer(identity, (incoming, outgoing) =>
      answerHttpRequest(incoming, outgoing, app.cloud.fetch, cloudOrigin + incoming.url),
    );
    // Port 0 lets the system choose a free port, which is why API_BASE can be built only after the
    // server is listening.
    await once(server.listen(0, '127.0.0.1'), 'listening');
    try {
      writeFileSync(join(folder, 'authority.pem'), identity.cert);
      writeFileSync(join(folder, 'request.json'), JSON.stringify(REQUEST));
      const API_BASE = `https://localhost:${(server.address() as AddressInfo).port}`;
      // This is the client's whole environment, because execFile doesn't add the variables of the
      // tests when env is given. The file names are relative to the download folder, where the
      // client is started.
      const env = {
        API_BASE,
        API_KEY: key,
        REQUEST_FILE: 'request.json',
        CREATE_STATE: 'task.json',
        NODE_EXTRA_CA_CERTS: 'authority.pem',
      };
      const run = (more = {}) => {
        const running = promisify(execFile)(node22, [client], { cwd: folder, env: { ...env, ...more } });
        // A run that ends with an error or a signal rejects its promise. Turning that into the
        // text of stderr lets the tests await a killed client like any other.
        return {
          child: running.child,
          said: running.then(
            ({ stdout }) => stdout,
            ({ stderr }) => stderr,
          ),
        };
      };
      // Without CONFIRM_CREATE the client stops at the notice that a new video costs money.
      assert.match(await run().said, /新建会计费/);

      // The order matters: the reply is held back, the task appears in the cloud, and only then is
      // the client killed. So the cloud has the order while the client never learned of it.
      const held = app.cloud.arm('hold', { match: CREATION });
      const first = run({ CONFIRM_CREATE: '1' });
      await app.until(() => app.cloud.inside.tasks.tasks.size === 1);
      first.child.kill('SIGKILL');
      await first.said;
      held.release();
      // The state was written before the request was sent, so it survives the kill and a later run
      // can take up the same order.
      assert.equal(JSON.parse(readFileSync(join(folder, 'task.json'), 'utf8')).stage, 'prepared');
      // SIGKILL gives a process no chance to clean up, so the lock file is still there and blocks
      // the next run until it is deleted by hand.
      assert.match(await run().said, /此状态文件已被占用/);
      const lock = join(folder, 'task.json.lock');
      rmSync(lock);
      for (const signal of ['SIGINT', 'SIGTERM'] as const) {
        // Earlier runs may have asked for the balance as well. Counting first makes sure that the
        // wait below ends with the request of this run.
        const asked = app.cloud.log.find(IDENTITY).length;
        // The held answer keeps the client busy, so the signal reaches it in the middle of its
        // work. Unlike SIGKILL, these signals can be handled, and the lock must be gone
        // afterwards.
        const answer = app.cloud.arm('hold', { match: IDENTITY });
        const interrupted = run();
        await app.until(() => app.cloud.log.find(IDENTITY).length > asked);
        interrupted.child.kill(signal);
        await interrupted.said;
        answer.release();
        assert.ok(!existsSync(lock), `${signal} leaves no lock`);
      }
      // This run has no CONFIRM_CREATE either: it finishes the order that was already confirmed
      // instead of placing a new one.
      assert.match(await run().said, /^已完成/);
    } finally {
      server.closeAllConnections();
      server.close();
    }
    const tasks = [...app.cloud.inside.tasks.tasks.values()];
    assert.equal(tasks.length, 1);
    // The creation was sent twice, by the killed run and by the last one, but the cloud holds one
    // task. It was paid once: 500 - 0.9 = 499.1.
    assert.equal(app.cloud.log.find(CREATION).length, 2);
    assert.equal(app.cloud.inside.accounts.balanceOf('demo'), 499.1);
    assert.equal(hashOf(join(folder, 'task.json.mp4')), await cloudHash(app.cloud, tasks[0]!));
    // The state file stays on the user's disk, so the key must not be written into it.
    assert.ok(!readFileSync(join(folder, 'task.json'), 'utf8').includes(key));
    tell('the downloaded client was killed after the cloud had its request; a later run saved the video, which was paid once');

    app.unreachable = true;
    await app.page.evaluate(() => {
      document.body.append(
        Object.assign(document.createElement('iframe'), { src: '/api-settings-editor.html?embedded=workflow#image' }),
      );
      // The editor runs in a frame and announces its settings to the page around it. The listener
      // keeps them in window.announced, where they are read after saving.
      window.addEventListener('workflow:image-api-settings', event =>
        Object.assign(window, { announced: (event as CustomEvent).detail }),
      );
    });
    const editor = await app.page.waitForFrame(frame => frame.url().includes('api-settings-editor'));
    await says(editor, '#apiPageStatus', '可在应用菜单导出连接诊断');
    app.unreachable = false;
    // The wait has to begin before the reload, or a quick navigation could be over before anyone
    // listens for it.
    await Promise.all([editor.waitForNavigation(), editor.evaluate(() => location.reload())]);
    await press(editor, '#apiFields:enabled [value="custom"]');
    await fill(editor, '#apiEndpoint', 'https://own.example/v1');
    await fill(editor, '#apiKey', 'own-secret');
    await press(editor, '#apiFetchModels');
    await press(editor, '#apiModelOptions > button');
    await press(editor, '#apiSave');
    await says(editor, '#apiCurrentModel', '自定义 API · image-standard');
    assert.equal(await app.page.evaluate('announced.settings.model'), 'image-standard');
    // Only the address changes here. The key that was saved for the first address must not be used
    // for another one, so saving is refused until a key is given.
    await fill(editor, '#apiEndpoint', 'https://other.example/v1');
    await press(editor, '#apiSave');
    await says(editor, '#apiFeedback', '请填写对应的 API Key');
    tell("the editor for the user's own services listed models, saved one and announced it; a new address needed a new key");
  },
} satisfies Journey;
