import { render } from 'preact';
import { expect, test } from 'vitest';
import { Line } from './screenplay.tsx';

test.each([
  ['老霍（低声）：快走。', '老霍（低声）：'],
  ['沈青梧：让开。', '沈青梧：'],
  ['△ 雪又落下来。', '△ '],
  ['他说（很轻）让开。', undefined],
])('puts only a scene number, an action mark or a speaker in the margin: "%s"', (text, head) => {
  const sheet = document.createElement('div');
  render(<Line text={text} />, sheet);
  expect([sheet.querySelector('span')?.textContent, sheet.textContent]).toEqual([head, text]);
});
