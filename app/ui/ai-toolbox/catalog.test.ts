import { expect, test } from 'vitest';
import { filterTools, toolboxCatalog, validateToolCatalog } from './catalog.ts';

const TOOL = { id: 'cut-out', name: '一键抠图', description: '去掉 Background', category: 'image', route: '/image.html' };
const SOUND = {
  id: 'hum',
  name: '配乐',
  description: '给短片找音乐',
  category: 'audio',
  route: '/chat.html',
  details: '支持 MP3',
};

test('a catalog with one wrong entry is refused as a whole', () => {
  expect(validateToolCatalog(toolboxCatalog)).toEqual([]);
  expect(validateToolCatalog([TOOL, SOUND])).toEqual([TOOL, SOUND]);
  const wrong = [
    { route: '/video.html' },
    { id: 'Cut' },
    { id: 'hum' },
    { category: 'all' },
    { description: ' ' },
    { version: 2 },
  ];
  for (const change of wrong)
    expect(() => validateToolCatalog([SOUND, { ...TOOL, ...change }]), JSON.stringify(change)).toThrow('无效或尚未接入');
  expect(() => validateToolCatalog({})).toThrow('工具目录格式不正确');
});

test.each([
  ['all', '', ['cut-out', 'hum']],
  ['audio', '', ['hum']],
  ['all', 'ＢＡＣＫground 抠图', ['cut-out']],
  ['all', 'mp3', ['hum']],
  ['all', '抠图 音乐', []],
])('finds the tools of category "%s" that match "%s"', (category, query, found) => {
  expect(filterTools([TOOL, SOUND], category, query).map(({ id }) => id)).toEqual(found);
});
