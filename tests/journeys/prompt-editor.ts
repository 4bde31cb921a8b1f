// Tests of the prompt editor that need a real browser: the caret, input methods, the clipboard, dragging and undo, all with
// references between the words.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import type { Journey } from '../journey.ts';
import { showPage } from '../shown-page.ts';

/**
 * Runs as a module inside the page, while the tests run outside it. Functions are put on window
 * because page.evaluate can reach only what is global there. The stored references are two
 * pictures and one sound, with the ids a, b and c, and the tests below rely on these names and on
 * their order in the popup.
 */
const CODE = `
  import { showReferenceRows } from './app/ui/video/batch/run/composer-content.ts';
  import { bindEditor, clearUndoHistory, restorePromptHtml } from './app/ui/video/composer/editor.ts';
  import { removeImage } from './app/ui/video/composer/images.tsx';
  import { exportPrompt } from './app/ui/video/composer/prompt-text.ts';
  import { composer } from './app/ui/video/composer/state.ts';
  const picture = (id, name) => ({ id, name, status: 'ok', url: '/playful-davedu.svg' });
  composer.set({ images: [picture('a', '斗笠客'), picture('b', '红灯笼')] });
  composer.set({ referenceMedia: [{ id: 'c', type: 'audio', name: '雨夜琵琶', status: 'ok' }] });
  bindEditor();
  Object.assign(window, { exportPrompt, clearUndoHistory, restorePromptHtml, showReferenceRows, removeImage });
`;
/**
 * The stylesheet's path is relative to the working directory, so the tests must be started from
 * the project's root. The hidden class is defined here because the popup's visibility is judged by
 * it.
 */
const body = `
  <style>${readFileSync('app/ui/video/composer/composer.css', 'utf8')}
    .composer { width: 480px; padding: 220px 12px 12px; } #editor { min-height: 120px; } .hidden { display: none; }
  </style>
  <section class="composer">
    <div id="editor" contenteditable="plaintext-only"></div>
    <div id="mentionPopup" class="menu hidden"></div>
  </section>`;

/**
 * Repeats by hand the names that CODE puts on window. CODE is a string, so the compiler can't
 * notice when the two differ.
 */
interface TestPage {
  exportPrompt(): string;
  restorePromptHtml(prompt: string): void;
  clearUndoHistory(): void;
  showReferenceRows(): void;
  removeImage(id: string): void;
}

export default {
  title: 'A prompt keeps its references when it is typed, cut, pasted, dragged and undone',
  async run({ tell }) {
    const { page, close } = await showPage({ code: CODE, body });
    try {
      const { keyboard } = page;
      const session = await page.createCDPSession();
      const prompt = () => page.evaluate(() => (window as unknown as TestPage).exportPrompt());
      const tags = () => page.$$eval('.ref-tag', found => found.map(tag => tag.textContent));
      const press = async (...keys: Parameters<typeof keyboard.press>[0][]) => {
        for (const key of keys) await keyboard.press(key);
      };
      // Control must stay down while the key is pressed and be released afterwards, or the next
      // typed letter would count as a shortcut too.
      const withControl = async (key: 'z' | 'y') => {
        await keyboard.down('Control');
        await keyboard.press(key);
        await keyboard.up('Control');
      };
      // Sends an editing command by name along with a key event, so cut, paste and selectAll don't
      // depend on the shortcuts of the system.
      const command = (name: string) => session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [name] });
      /** Types like an input method: letters appear first, and the chosen characters then replace them. */
      const compose = async (letters: string, text: string) => {
        // Every step replaces the whole composition: 'yuye' is shown as y, yu, yuy and yuye. The
        // insertText after the loop then puts the chosen characters in the place of the letters.
        for (let end = 1; end <= letters.length; end++) {
          await session.send('Input.imeSetComposition', { text: letters.slice(0, end), selectionStart: end, selectionEnd: end });
        }
        await session.send('Input.insertText', { text });
      };
      /** Drags an element to the place right after a word of the prompt. */
      const drag = async (selector: string, word: string) => {
        const from = await (await page.$(selector))?.boundingBox();
        const to = await page.evaluate(wanted => {
          const walker = document.createTreeWalker(document.querySelector('#editor') as Node, NodeFilter.SHOW_TEXT);
          const range = document.createRange();
          // The loop doesn't stop at the first match, so the last text node that contains the word
          // decides the place. A word must therefore stand in a single text node. If it is split
          // over two, the range stays at the start of the document.
          while (walker.nextNode()) {
            const text = walker.currentNode as Text;
            const at = text.data.indexOf(wanted);
            if (at < 0) continue;
            range.setStart(text, at);
            range.setEnd(text, at + wanted.length);
          }
          const { right, top, height } = range.getBoundingClientRect();
          // One pixel inside the right edge of the word is still on its last character, but in the
          // right half of it, so the drop falls behind the word.
          return { x: right - 1, y: top + height / 2 };
        }, word);
        assert(from);
        await page.mouse.move(from.x + 4, from.y + 8);
        await page.mouse.down();
        // The browser begins a drag only after the mouse has moved with its button down. Eight
        // steps give it several moves instead of a single jump.
        await page.mouse.move(to.x, to.y, { steps: 8 });
        await page.mouse.up();
      };
      const write = (text: string) =>
        page.evaluate(words => {
          // Clearing the history after the text is set makes the written text the earliest state
          // that undo can reach.
          const { restorePromptHtml, clearUndoHistory } = window as unknown as TestPage;
          restorePromptHtml(words);
          clearUndoHistory();
        }, text);

      await page.click('#editor');
      await compose('yuye', '雨夜，');
      await keyboard.type('@');
      const entry = await page.waitForSelector('#mentionPopup:not(.hidden) ::-p-text(红灯笼)');
      await entry?.click();
      await compose('liang', '亮起');
      assert.equal(await prompt(), '雨夜，@红灯笼 亮起');
      await keyboard.type('@');
      // Chooses the sound with the keyboard alone, whereas the picture before it was chosen with a
      // click.
      await press('ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter');
      // Backspace right after the choice must not take the new reference away. Both tags are still
      // there below, and the next characters follow the second one directly.
      await press('Backspace');
      await compose('jian', '渐入');
      assert.equal(await prompt(), '雨夜，@红灯笼 亮起@雨夜琵琶 渐入');
      assert.deepEqual(await tags(), ['@红灯笼', '@雨夜琵琶']);
      tell(`text was written with an input method before, between and right after references: ${await prompt()}`);

      await write('看@斗笠客');
      await compose('zou', '走');
      // The first step passes 走 and the second passes the whole reference, so 着 is written between
      // 看 and the reference.
      await press('ArrowLeft', 'ArrowLeft');
      await compose('zhe', '着');
      assert.equal(await prompt(), '看着@斗笠客 走');
      // The caret stands behind 着. ArrowRight takes it over the reference, and a single Backspace
      // then removes the reference with its name and the space after it.
      await press('ArrowRight', 'Backspace');
      assert.equal(await prompt(), '看着走');
      await withControl('z');
      assert.equal(await prompt(), '看着@斗笠客 走');
      // These two steps take back 着 and then 走. Together with the undo before them, that is one
      // step for each of the three changes since the text was written.
      await withControl('z');
      await withControl('z');
      assert.equal(await prompt(), '看@斗笠客');
      // Nothing is left to undo, so a fourth step must leave the written text alone and not empty
      // the editor.
      await withControl('z');
      assert.equal(await prompt(), '看@斗笠客');
      for (let step = 0; step < 3; step++) await withControl('y');
      assert.equal(await prompt(), '看着走');
      tell('the caret steps over a reference, Backspace deletes it as a whole, and undo and redo go through all steps');

      await write('甲@斗笠客 乙\n丙@红灯笼 丁');
      await command('selectAll');
      await command('cut');
      assert.equal(await prompt(), '');
      // The undo must bring back both references and the line break from one cut. Only then is the
      // same text cut again, this time to be pasted.
      await command('undo');
      assert.equal(await prompt(), '甲@斗笠客 乙\n丙@红灯笼 丁');
      await command('selectAll');
      await command('cut');
      await command('paste');
      // Two line breaks at the end give one empty line, so the exported prompt has \n\n before 完.
      await press('Enter', 'Enter');
      await compose('wan', '完');
      assert.equal(await prompt(), '甲@斗笠客 乙\n丙@红灯笼 丁\n\n完');
      assert.deepEqual(await tags(), ['@斗笠客', '@红灯笼']);
      tell('the references were kept through cut, undo and paste');

      await write('甲@斗笠客 乙丙丁');
      await drag('.ref-tag', '丁');
      // Only the reference moves. The space that followed it stays in the text, which is why one
      // remains between 甲 and 乙.
      assert.equal(await prompt(), '甲 乙丙丁@斗笠客');
      // The word is now the name of the reference itself, so it is dropped on its own place and
      // the prompt must stay as it was.
      await drag('.ref-tag', '@斗笠客');
      assert.equal(await prompt(), '甲 乙丙丁@斗笠客');
      // A single undo reverts the first drag, which shows that the drop onto itself left no step
      // of its own in the history.
      await withControl('z');
      assert.equal(await prompt(), '甲@斗笠客 乙丙丁');
      await write('甲@斗笠客 乙@红灯笼 丙');
      // The target is another reference. The dragged one must land behind it as a whole and not
      // inside its name.
      await drag('.ref-tag', '@红灯笼');
      assert.equal(await prompt(), '甲 乙@红灯笼@斗笠客  丙');
      tell('a reference was dragged to another place, onto itself, and back by undo');

      // While a batch shows a shot, its references are listed above the editor. This list follows every change.
      const rows = () =>
        page.evaluate(() => {
          (window as unknown as TestPage).showReferenceRows();
          return document.querySelector('.batch-shot-references')?.textContent;
        });
      await write('看@斗笠客 走');
      const all = await rows();
      // The list names both pictures although the prompt mentions only the first, so it shows what
      // the shot has and not what its text uses.
      assert.match(all ?? '', /^图片参考：@斗笠客，@红灯笼/);
      // The history is emptied after the list was shown, so the typing of 远 becomes the first step
      // and the removal of the picture the second.
      await page.evaluate(() => (window as unknown as TestPage).clearUndoHistory());
      const shot = await prompt();
      await keyboard.type('远');
      await page.evaluate(() => (window as unknown as TestPage).removeImage('a'));
      // List and prompt are joined into one string, so a single check covers both places where the
      // name could remain.
      assert.doesNotMatch(`${await rows()}${await prompt()}`, /斗笠客/);
      await withControl('z');
      // Both values are compared at once because the removal changed both: one undo has to restore
      // the list and the prompt together, and must leave 远 in place.
      assert.deepEqual([await rows(), await prompt()], [all, `${shot}远`]);
      await withControl('z');
      assert.deepEqual([await rows(), await prompt()], [all, shot]);
      tell('in a shown shot, one undo brought back a removed picture, and the next one undid the typing before it');
    } finally {
      await close();
    }
  },
} satisfies Journey;
