/*
 * Checks which packages are refused and with what message, and that replacing the text of
 * `SKILL.md` leaves other bytes alone. The helpers build small packages in memory from paths and
 * base64 data.
 */
import { expect, it } from 'vitest';
import { encodeBytes, updatePackageContent, validateSkillPackage } from './skill-package.ts';

const text = (value: string) => encodeBytes(new TextEncoder().encode(value));
/**
 * The first two bytes are the mark that selects little-endian UTF-16. Decoding drops them, so the
 * text equals '大\r\n'.
 */
const wide = encodeBytes(new Uint8Array([0xff, 0xfe, 0x27, 0x59, 0x0d, 0, 0x0a, 0])); // "大", CR, LF
const pack = (...files: [path: string, data: string][]) => ({
  format: 1,
  entry: 'SKILL.md',
  files: files.map(([path, data]) => ({ path, data })),
});

it('refuses an invalid package, and a `SKILL.md` that differs from the expected text', () => {
  const skill: [string, string] = ['SKILL.md', text('写作')];
  // `toThrow` matches part of a message, so shortened texts suffice.
  const cases: [unknown, string][] = [
    [{ ...pack(skill), format: 2 }, 'Skill 文件包格式无效'],
    [pack(['docs/x.md', '']), '文件包根目录缺少 SKILL.md'],
    [pack(skill, ['A.md', ''], ['a.md', '']), '文件包存在重复路径'],
    [pack(skill, ['Docs/x.md', ''], ['docs', '']), '文件包目录与文件重名'],
    [pack(skill, ['../x', '']), '文件包包含不安全路径'],
    [pack(skill, ['x', 'abc']), '文件包内容编码无效或文件过大'],
    [pack(['SKILL.md', text(' \n')]), 'SKILL.md 不是有效文本'],
  ];
  for (const [value, message] of cases) expect(() => validateSkillPackage(value)).toThrow(message);
  expect(() => validateSkillPackage(pack(skill), '别的')).toThrow('SKILL.md 与正文不一致');
  // The unknown field `run` is dropped, not refused.
  expect(validateSkillPackage({ ...pack(skill), run: 'x' }, '写作')).toEqual(pack(skill));
});

it('keeps the original bytes of an unchanged text, and of every other file', () => {
  const original = pack(['SKILL.md', wide], ['a.bin', 'AAE=']);
  expect(updatePackageContent(original, '大\r\n')).toEqual(original);
  // A real edit is stored as UTF-8 without a mark, even though the old text was UTF-16.
  expect(updatePackageContent(original, '小')?.files).toEqual(pack(['SKILL.md', text('小')], ['a.bin', 'AAE=']).files);
  expect(updatePackageContent(null, 'x')).toBeNull();
});
