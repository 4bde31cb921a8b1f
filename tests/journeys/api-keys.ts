// The cloud sends a key's full value only once. The program puts it into the system's key store, or tells the user to copy it.
import assert from 'node:assert/strict';
import { lstatSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ApiKey } from '../../cloud/account/api-keys.ts';
import { agree, press, says } from '../finished-videos.ts';
import type { Journey } from '../journey.ts';

/** A script in place of the system's key store. It keeps one secret in a file. */
const SECRET_TOOL = `#!/bin/sh
case $1 in
store) cat > "$0.kept" ;;
search) cat "$0.kept" 2>/dev/null || true ;;
*) cat "$0.kept" ;;
esac
`;

/**
 * One program and one cloud serve the whole journey. The restarts in between divide it into three
 * parts: without a key store, with one, and after a restart with one. Values from earlier parts,
 * `unkept` and `kept`, are compared again later.
 */
export default {
  title: 'API keys are made, changed and deleted; they can be copied after a restart, and are never stored as plain text',
  async run({ start, tell }) {
    const app = await start({ as: 'demo', env: { DBUS_SESSION_BUS_ADDRESS: 'disabled:' } });
    const open = async () => {
      const frame = await app.open('/#api');
      await says(frame, '#apiKeyStatus', '数量不限');
      // The clipboard of a window without a screen can't be read back.
      await frame.evaluate(() => {
        // The replacement leaves the text in `window.copied`, where `copied` reads it. It belongs
        // to the window, so `open` installs it again after a restart.
        navigator.clipboard.writeText = async text => void Object.assign(window, { copied: text });
      });
      return frame;
    };
    // `restart` assigns a new frame here. The helpers below read `page` at the moment they are
    // called, so they follow it.
    let page = await open();
    const inCloud = (name: string) =>
      [...app.cloud.inside.state.table<ApiKey>('api-keys').values()].find(key => key.name === name);
    // The selector is built anew from the cloud's current name and id at each call. After a
    // rename, the new name must therefore be used.
    const card = (name: string) => `[data-key-id="${inCloud(name)?.id}"]`;
    const choose = (name: string, action: string) => press(page, `${card(name)} .task-actions > :enabled::-p-text(${action})`);
    const create = async (name: string, message: string) => {
      await page.waitForSelector('#createApiKeyBtn:enabled');
      await page.type('#apiKeyNameInput', name);
      await press(page, '#createApiKeyBtn');
      await says(page, '#apiKeyList', name);
      await says(page, '#studioApiMessage', message);
      // This is the full value as the page shows it right after creation, and the later
      // comparisons rest on it.
      return page.$eval('input#apiKeyValue', field => field.value);
    };
    const copied = async (name: string) => {
      await choose(name, '复制');
      return page.evaluate(() => (window as { copied?: string }).copied);
    };
    const restart = async () => {
      await app.quit();
      await app.start();
      await app.signIn('demo');
      page = await open();
    };

    const unkept = await create('临时脚本', 'API Key 已创建，但本设备保存失败，请立即复制保存');
    assert.equal(await copied('临时脚本'), unkept);
    tell('without a key store, the user learned immediately that the key was not saved, and could copy it until the page closed');

    // The script must be in place and executable before the restart that follows. It writes what
    // it receives to `secret-tool.kept` beside itself, which is one of the files searched at the
    // end.
    writeFileSync(join(app.desktop.path, 'secret-tool'), SECRET_TOOL, { mode: 0o755 });
    await restart();
    // The first key's value existed only in the page that has now gone, so its copy button has to
    // be disabled.
    await page.waitForSelector(`${card('临时脚本')} :disabled::-p-text(复制)`);
    const kept = await create('服务器', 'API Key 已创建并保存在本设备，之后可随时复制');
    await choose('服务器', '重命名');
    await agree(page, '生产服务器');
    await says(page, '#apiKeyList', '生产服务器');
    // Zero comes second because it is a real limit and must not be taken for "no limit". It is
    // also the value expected in the cloud below.
    for (const [typed, shown] of [
      ['12.5', '累计额度：12.5'],
      ['0', '累计额度：0'],
    ] as const) {
      await choose('生产服务器', '设置额度');
      await agree(page, typed);
      await says(page, card('生产服务器'), shown);
    }
    await choose('生产服务器', '停用');
    await says(page, card('生产服务器'), '已停用');
    await choose('临时脚本', '删除');
    await agree(page);
    await says(page, '#apiKeyStatus', '已创建 1 个 Key');
    assert.deepEqual(
      [inCloud('临时脚本'), inCloud('生产服务器')?.enabled, inCloud('生产服务器')?.quotaLimit],
      [undefined, false, 0],
    );
    tell('a key was renamed, limited and disabled, another one deleted');

    await restart();
    assert.equal(await copied('生产服务器'), kept);
    assert(await page.$('#apiKeyReveal[hidden]'));
    assert(!(await page.content()).includes(kept));
    tell('with a key store, the value could be copied after a restart without being shown on the page');

    const report = join(app.home, '诊断.json');
    app.desktop.answer('诊断', report);
    await app.chooseInMenu('帮助', '导出连接诊断');
    await app.until(() => readdirSync(app.home).includes('诊断.json'));
    // The program is ended first, so that it changes no file between the listing and the reading.
    await app.quit();
    // `lstatSync` does not follow links, so folders and links are left out. Reading a folder would
    // throw.
    const files = [app.userData, app.home, app.desktop.path]
      .flatMap(folder => readdirSync(folder, { recursive: true }).map(name => join(folder, String(name))))
      .filter(file => lstatSync(file).isFile());
    // Text may be stored with one or two bytes per character: "ab" is 61 62 in UTF-8, but 61 00 62
    // 00 in UTF-16LE. Both forms of both keys are searched for.
    const secrets = [kept, unkept].flatMap(value => [Buffer.from(value), Buffer.from(value, 'utf16le')]);
    const holdsSecret = (bytes: Buffer) => secrets.some(secret => bytes.includes(secret));
    // Comparing the list with an empty one, instead of checking a boolean, makes a failure name
    // the files concerned.
    assert.deepEqual(
      files.filter(file => holdsSecret(readFileSync(file))),
      [],
    );
    assert(!holdsSecret(Buffer.from(app.output + JSON.stringify(app.cloud.log.entries))));
    tell(`neither key was found in any of ${files.length} files, not even in the exported report, or in a log`);
  },
} satisfies Journey;
