/*
 * Feeds replies to the formatter and compares the whole HTML, including input that only looks like
 * markup.
 */
import { expect, it } from 'vitest';
import { formatChatText } from './format.ts';

// In the last row the split leaves `\r` on each line, `.` doesn't match it, and so neither pattern
// applies.
it.each([
  [undefined, ''],
  ['甲\n乙\n\n1.5 倍', '<p>甲<br>乙</p><p>1.5 倍</p>'],
  ['## **题**\n#紧挨\n####### 七', '<h3><strong>题</strong></h3><p>#紧挨<br>####### 七</p>'],
  ['- 甲\n* `乙`\n丙', '<ul><li>甲</li><li><code>乙</code></li></ul><p>丙</p>'],
  [
    '1. 甲\n2. 乙\n  - 细节\n\n3. 丙',
    '<ol><li value="1">甲</li><li value="2">乙</li></ol><ul><li>细节</li></ul><ol><li value="3">丙</li></ol>',
  ],
  ['```js\n<b>**x**\n\n- y', '<pre><code>&lt;b&gt;**x**\n\n- y</code></pre>'],
  ['![图](x) <a href="y">', '<p>![图](x) &lt;a href=&quot;y&quot;&gt;</p>'],
  ['# 题\r\n- 甲\r', '<p># 题\r<br>- 甲\r</p>'],
])('formats %j', (source, markup) => expect(formatChatText(source)).toBe(markup));
