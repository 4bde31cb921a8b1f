// A script is also saved in the project's folder, where the user finds it without the program. Chats send it with each question.
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { ask, openChat, sentTurns } from '../chat-steps.ts';
import { enter } from '../fields.ts';
import type { Journey } from '../journey.ts';
import { chooseStyle, openScript, press, saved } from '../script-steps.ts';

const FIRST = '第一场 渡口 夜\n沈青梧：这盏灯不卖。';
const SECOND = '第二场 江上 晨\n陆无声：雾要散了。';
/**
 * The byte order mark and the Windows line break show whether the user's file is kept unchanged or
 * rewritten as cleaned text.
 */
const NOTES = '\uFEFF我的批注：第二场太短。\r\n';
/**
 * Builds the expected file: episodes are numbered from 1 and separated by a rule. Two texts give
 * "# 第 1 集", the first text, "---", "# 第 2 集" and the second text.
 */
const scriptOf = (...episodes: string[]) => episodes.map((text, index) => `# 第 ${index + 1} 集\n\n${text}`).join('\n\n---\n\n');

export default {
  title: 'A script is saved in its project’s folder, the user’s own text there is kept, and the project’s chat uses the script',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const made = await app.request('POST', '/api/library/projects', { id: 'inn', name: '临江客栈' });
    const folder = join(made.body.project.localFolder, '剧本');
    /** Waits until the folder holds these texts. */
    const holds = (texts: Record<string, string>) =>
      app.until(() => {
        // Compares all text files in the folder by name and content, so an unexpected extra file
        // fails as well as a missing one.
        const names = readdirSync(folder).filter(name => name.endsWith('.txt'));
        return isDeepStrictEqual(Object.fromEntries(names.map(name => [name, readFileSync(join(folder, name), 'utf8')])), texts);
      });

    /** Asks a question in the project's conversation. Returns the script that was sent with it. */
    const scriptAsked = async (question: string): Promise<string> => {
      await ask(await openChat(app, 'inn'), question);
      // The last turn sent is itself JSON text, and the script lies in its context.
      return JSON.parse(sentTurns(app).at(-1)?.body.text ?? '').context.script;
    };

    let page = await openScript(app, 'inn');
    await chooseStyle(page);
    await press(page, '#studioScript');
    await enter(page, '#novelSource', FIRST);
    await press(page, '#studioAdd');
    await enter(page, '#novelSource', SECOND);
    await holds({ '剧本.txt': scriptOf(FIRST, SECOND) });
    assert.equal(await scriptAsked('灯卖不卖？'), scriptOf(FIRST, SECOND));
    tell('two episodes were saved in 剧本.txt, and a conversation sent them with its question');

    writeFileSync(join(folder, '剧本.txt'), NOTES);
    page = await openScript(app, 'inn');
    await enter(page, '#novelSource', `${SECOND}\n△ 船靠岸。`);
    // The user's notes move to a numbered name, and the new script takes the usual one. Neither
    // text overwrites the other.
    await holds({ '剧本 (1).txt': NOTES, '剧本.txt': scriptOf(FIRST, `${SECOND}\n△ 船靠岸。`) });
    assert.match(await scriptAsked('船呢？'), /△ 船靠岸。$/);
    tell('text that the user had written into that file was kept beside the next version');

    await enter(page, '#novelSource', SECOND);
    // Waits for the draft only, not for the file. The program then closes, and the file is checked
    // after the next opening.
    await saved(page);
    await app.quit();
    await app.start();
    page = await openScript(app, 'inn');
    await holds({ '剧本 (1).txt': NOTES, '剧本.txt': scriptOf(FIRST, SECOND) });
    tell('an edit just before the program was closed was written to the file when the script was opened again');

    await press(page, '#novelClear');
    await press(page, '#siteConfirmDialog button', '清空项目剧本');
    // The question may come only after the stored draft is empty, or it could still be sent with
    // the old script.
    await app.until(async () => !(await app.request('GET', '/api/library/workflow/inn/draft')).body.value.text);
    assert.equal(await scriptAsked('还有剧本吗？'), '');
    await holds({ '剧本 (1).txt': NOTES, '剧本.txt': scriptOf(FIRST, SECOND) });
    // The records lie in a file beside the project's folder. Its time of change tells whether
    // anything was written there.
    const recordsWritten = () => statSync(join(dirname(made.body.project.localFolder), '项目与草稿.json')).mtimeMs;
    const before = recordsWritten();
    // Uses the chat frame that is already open, so that only the question lies between the two
    // readings of the time.
    await ask(await app.frame('chat'), '那就重新写？');
    assert.equal(recordsWritten(), before, 'a question writes no project records');
    tell('a cleared script was not sent with further questions, and its file stayed');
  },
} satisfies Journey;
