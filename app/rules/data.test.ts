/*
 * Pins down the rules for data that enters or leaves the program: encodings, packages, file names,
 * byte ranges, money, references and record keys. Small inputs go straight into the imported
 * functions, and the results are compared with values written out by hand, so a changed rule shows
 * up here as a failure. The package tests share `pack`, which builds a ZIP in memory. Some of them
 * then overwrite single bytes at fixed offsets, so they depend on the exact layout that `writeZip`
 * produces.
 */
import { describe, expect, it } from 'vitest';
import { crc32, decodeText, fromBase64, readBounded, sha256, toBase64 } from './bytes.ts';
import { fileName, freeName, freeNameAmong, type nameRules } from './file-names.ts';
import { contentRange, readRange, strongTag } from './http-range.ts';
import { kindOf, sniff } from './media-types.ts';
import { ledgerText, moneyText, parseMoney, taskPrice, unitPrice } from './prices.ts';
import { own, setOwn, requireUniqueIds } from './records.ts';
import { referenceTokens } from './references.ts';
import { PACKAGE_LIMITS, readZip, writeZip } from './zip.ts';

/**
 * Makes one byte of each UTF-16 unit and keeps only its low eight bits, so the text must not go
 * beyond `\xff`. Use `utf8` for other characters.
 */
const bytes = (text: string) => Uint8Array.from(text, character => character.charCodeAt(0));
const utf8 = (text: string) => new TextEncoder().encode(text);

describe('bytes', () => {
  it('have standard checksums and encodings', async () => {
    expect(crc32(bytes('123456789'))).toBe(0xcbf43926);
    // The second argument carries on from the checksum of the earlier bytes, so data may be summed
    // in pieces.
    expect(crc32(bytes('6789'), crc32(bytes('12345')))).toBe(0xcbf43926);
    expect(await sha256('abc')).toBe('ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad');
    const large = Uint8Array.from({ length: 70_000 }, (_, index) => index);
    expect(fromBase64(toBase64(large))).toEqual(large);
    // In turn: missing padding, a single digit that can't fill a byte, white space, data after the
    // padding, and the URL alphabet.
    for (const text of ['QQ=', 'Q===', 'Q Q=', 'QQ=A', 'QUI-']) expect(() => fromBase64(text, '坏')).toThrow('坏');
  });

  it('are decoded in the right encoding, or refused', () => {
    expect(decodeText(utf8('\ufeff甲\r\n乙'), { lines: 'lf' })).toBe('甲\n乙');
    // After the little-endian mark, `2u` is 0x32 0x75, which reads as U+7532, 甲. The next case has
    // the same character in big-endian order, and its `\r` stays because no `lines` option is
    // given.
    expect(decodeText(bytes('\xff\xfe2u'))).toBe('甲');
    expect(decodeText(bytes('\xfe\xffu2\0\r'))).toBe('甲\r');
    // 0xBC can't begin a character in UTF-8, so these bytes are read as GBK.
    expect(decodeText(bytes('\xbc\xd7'))).toBe('甲');
    // One byte is left over after the mark, which is half a UTF-16 unit.
    expect(() => decodeText(bytes('\xff\xfe\x00'))).toThrow('文本编码无效');
    expect(() => decodeText(bytes('\xbc\xff'))).toThrow('文本编码无效');
  });

  it('are refused as soon as they exceed the limit', async () => {
    let pulls = 0;
    // With a high-water mark of 0 the stream produces a chunk only when one is read, so `pulls`
    // counts the reads exactly.
    const endless = new ReadableStream<Uint8Array>(
      {
        pull(to) {
          pulls++;
          to.enqueue(new Uint8Array(10));
        },
      },
      { highWaterMark: 0 },
    );
    await expect(readBounded(endless, 25, () => new Error('太大'))).rejects.toThrow('太大');
    // The sums are 10, 20 and 30. The third chunk passes 25, and nothing more may be read after
    // it.
    expect(pulls).toBe(3);
  });

  it('show the type of their file', () => {
    const types = [
      'GIF89a',
      'RIFF1234WEBP',
      'RIFF1234WAVE',
      '....ftypisom..m4a.',
      '....ftypavif',
      '....ftypAVIF',
      'ID3',
      '\xff\xfb',
      'text',
    ];
    // In an MP4 container, an `m4a` brand further on is enough to make it audio. Brands are
    // case-sensitive: `avif` is an image, but `AVIF` falls back to video.
    expect(types.map(head => sniff(bytes(head))?.type)).toEqual([
      'image/gif',
      'image/webp',
      'audio/wav',
      'audio/mp4',
      'image/avif',
      'video/mp4',
      'audio/mpeg',
      'audio/mpeg',
      undefined,
    ]);
    // The extension counts in either case, but a given type goes first. Only the last extension
    // matters, and a name without a dot has no kind.
    expect([{ name: 'a.MP3' }, { type: 'video/x', name: 'a' }, { name: 'a.png.txt' }, { name: 'mp3' }].map(kindOf)).toEqual([
      'audio',
      'video',
      'text',
      '',
    ]);
  });
});

describe('packages', () => {
  const pack = async (entries: Record<string, string>) => {
    const list = Object.entries(entries).map(([name, text]) => ({ name, data: new Blob([text]) }));
    // The fixed time stamp makes the header bytes predictable for the tests below.
    return new Uint8Array(
      await (await writeZip(list, { tooLarge: '过大', stamp: new Date(2024, 2, 5, 14, 7, 9) })).arrayBuffer(),
    );
  };

  it('come back as they were written', async () => {
    const data = await pack({ '视频/一.txt': '你好', 'empty.bin': '' });
    const files = await readZip(data);
    expect(files.map(file => [file.path, new TextDecoder().decode(file.data)])).toEqual([
      ['视频/一.txt', '你好'],
      ['empty.bin', ''],
    ]);
    // DOS time and date, low byte first. 14:07:09 is 14<<11 | 7<<5 | 4 = 0x70E4, as seconds are
    // stored in steps of two. 5 March 2024 is 44<<9 | 3<<5 | 5 = 0x5865, counting years from 1980.
    expect([...data.subarray(10, 14)]).toEqual([0xe4, 0x70, 0x65, 0x58]);
    // A ZIP end record counts its entries in 16 bits, so 65,535 is the most it can hold.
    await expect(writeZip(new Array(65_536).fill({ name: 'a', data: new Blob() }), { tooLarge: '过大' })).rejects.toThrow('过大');
  });

  it('are refused when they are damaged, hostile or too large', async () => {
    const patched = async (
      at: (data: Uint8Array) => number,
      value: number,
      entries: Record<string, string> = { 'a.txt': 'abc' },
    ) => {
      const data = await pack(entries);
      // In the cases below, 36 changes the content, so the checksum no longer fits. Within the
      // directory entry, +8 sets the encryption flag, +41 marks a symbolic link, +27 raises the
      // declared size to 16,777,219 bytes, and +10 names a method that the local header doesn't.
      // Offset 30 makes the local name differ from the directory's.
      data[at(data)] = value;
      return data;
    };
    // Offsets for one entry "a.txt" with three bytes: its directory begins at 38, the end record at 89.
    const cases: [Uint8Array, string][] = [
      [await pack({ '../a.txt': '' }), '文件包包含不安全路径'],
      [await pack({ 'a\\b.txt': '' }), '文件包路径无效'],
      [await pack({ 'con.txt': '' }), '文件包包含不安全路径'],
      [await pack({ 'A.txt': '', 'a.txt': '' }), 'ZIP 包含重复路径'],
      [await patched(() => 36, 0x7a), 'ZIP 文件校验失败'],
      [await patched(() => 38 + 8, 1), '不支持加密、符号链接或此 ZIP 压缩格式'],
      [await patched(() => 38 + 41, 0xa0), '不支持加密、符号链接或此 ZIP 压缩格式'],
      [await patched(() => 30, 0x62), 'ZIP 文件范围无效'],
      [await patched(() => 38 + 27, 1), 'ZIP 解压大小超过限制'],
      [await patched(() => 38 + 10, 8), 'ZIP 本地文件头无效'],
      [(await pack({ 'a.txt': 'abc' })).subarray(0, -1), 'ZIP 目录损坏'],
    ];
    for (const [data, message] of cases) await expect(readZip(data), message).rejects.toThrow(message);
    await expect(readZip(await pack({ a: '', b: '' }), { ...PACKAGE_LIMITS, entries: 1 })).rejects.toThrow('过多文件');
  });

  it('are refused if they unpack to more than they declare', async () => {
    const bomb = new Blob([new Uint8Array(1_000_000)]).stream().pipeThrough(new CompressionStream('deflate-raw'));
    const packed = new Uint8Array(await new Response(bomb).arrayBuffer());
    // The deflated bytes are stored as they are, so both headers declare the packed length as the
    // size of the content.
    const zip = await writeZip([{ name: 'a', data: new Blob([packed]) }], { tooLarge: '' });
    const data = new Uint8Array(await zip.arrayBuffer());
    // The directory begins after 30 header bytes, one byte of name and the packed data; its method
    // field is 10 bytes further. Changing only one header would fail earlier, because the two must
    // agree.
    data[8] = data[30 + 1 + packed.length + 10] = 8; // both headers now say "deflated"; the size stays that of the packed bytes
    await expect(readZip(data)).rejects.toThrow('ZIP 解压长度异常');
  });
});

describe('file names', () => {
  // The `library` rule cuts by UTF-16 units and may leave half an emoji, because existing folders
  // are found by that name. The `download` rule drops the whole emoji instead: 119 + 2 units
  // exceed 120, and the extension isn't counted. In the last case the cut at 28 ends in a space,
  // which is then removed.
  it.each<[string, keyof typeof nameRules, string]>([
    ['... ', 'library', '未命名'],
    ['com0.x', 'library', '_com0.x'],
    ['a/b:c*\n', 'library', 'a_b_c__'],
    [`${'a'.repeat(59)}😀`, 'library', `${'a'.repeat(59)}\ud83d`],
    [`${'a'.repeat(119)}😀.mp4`, 'download', `${'a'.repeat(119)}.mp4`],
    ['NUL', 'download', '_NUL'],
    ['my:video  set? ', 'package', 'my_video_set_'],
    ['说明.MD', 'skillText', '说明'],
    ['#@ ##', 'image', 'AI生图'],
    [`${'字'.repeat(27)} 多余`, 'image', '字'.repeat(27)],
  ])('are cleaned by their rule: %j for "%s"', (text, rule, name) => expect(fileName(text, rule)).toBe(name));

  it('are numbered until one is free', async () => {
    const taken = new Set(['a.mp4', 'a (1).mp4', 'x', 'x_2', '.env']);
    const free = (name: string, style: Parameters<typeof freeName>[2]) => freeName(name, one => taken.has(one), style);
    expect(await free('a.mp4', 'a (1).x')).toBe('a (2).mp4');
    // The only dot comes first, so `.env` has no extension and the number goes at the end.
    expect(await free('.env', 'a(1).x')).toBe('.env(1)');
    expect(await free('x', 'a (2)')).toBe('x (2)');
    expect(freeNameAmong('x', taken, 'a_2')).toBe('x_3');
    // A limit of 3 covers the name itself and two numbered forms.
    await expect(freeName('a', () => true, 'a (2)', 3)).rejects.toThrow('同名文件过多');
  });
});

it('reads byte ranges and limits them to the size of the file', () => {
  const range = (header: string | null, size = 100) => {
    const found = readRange(header, size);
    return typeof found === 'string' ? found : [found.start, found.end];
  };
  // For 100 bytes, `-10` means the last ten, 90 to 99. A longer suffix starts at 0, and an end
  // beyond the file is cut to 99.
  expect([null, 'bytes=0-9', 'bytes=90-', 'bytes=-10', 'bytes=0-500', 'bytes=-500'].map(header => range(header))).toEqual([
    'whole',
    [0, 9],
    [90, 99],
    [90, 99],
    [0, 99],
    [0, 99],
  ]);
  for (const header of [
    'bytes=100-',
    'bytes=-0',
    'bytes=-',
    'bytes=5-4',
    'bytes=0-1,3-4',
    'items=0-1',
    'bytes=99999999999999999999-',
  ])
    expect(range(header), header).toBe('unsatisfiable');
  // An empty file has no last byte: the end would be -1, before the start.
  expect(range('bytes=0-', 0)).toBe('unsatisfiable');
  expect(contentRange('bytes 0-9/100')).toEqual({ start: 0, end: 9, size: 100 });
  for (const header of [null, 'bytes */100', 'bytes 0-9/*', 'bytes 5-100/100', 'bytes 9-5/100'])
    expect(contentRange(header)).toBeNull();
  expect(['"a b"', '"ab"', 'W/"ab"', '""', null].map(strongTag)).toEqual(['', '"ab"', '', '', '']);
});

it('counts money to the sixth decimal and checks typed amounts as text', () => {
  expect([0.1 + 0.2, 1e-6, 2.5, -0].map(moneyText)).toEqual(['0.3', '0.000001', '2.5', '0']);
  expect([1234.5, '0.1234567', null, 'x'].map(ledgerText)).toEqual(['1,234.50', '0.123457', '0.00', '0.00']);
  // Refused in turn: a seventh decimal, an exponent, zero, a minus sign without `signed`, an
  // amount above `max`, and a missing leading digit.
  const typed = [' 1.5 ', '0.0000001', '1e3', '0', '-2', '11', '.5'].map(text => parseMoney(text, { max: 10 }));
  expect(typed).toEqual([1.5, null, null, null, null, null, null]);
  expect(parseMoney('-2', { max: 10, signed: true })).toBe(-2);
  const model = { billingMode: 'per_second', price: 3, variants: [{ resolution: '720p', price: 0.07 }, { resolution: '4k' }] };
  // The variant's own price applies, not the model's: 0.07 × 15 seconds × 3 = 3.15.
  expect(taskPrice(model, { resolution: '720p', seconds: 15, count: 3 }, 1)).toBe(3.15);
  // An unlisted resolution takes the model's price. A listed one without a price takes the third
  // argument, even if that is 0 or null.
  expect([
    unitPrice(model, '1080p', 1),
    unitPrice(model, '4k', 1),
    unitPrice(model, '4k', 0),
    unitPrice(model, '4k', null),
  ]).toEqual([3, 1, 0, null]);
});

it('finds the references that a prompt names', () => {
  const images = [{ name: '林川' }, { name: '图1', originalName: 'My Pic.png' }];
  const media = [
    { name: '雨声', type: 'audio' },
    { name: '开场', type: 'video' },
  ];
  const found = (prompt: string) => referenceTokens(prompt, images, media).map(token => [token.name, token.item?.name ?? null]);
  expect(found('看@图1走过来，@图2。 @IMAGE2 @视频1')).toEqual([
    ['图1', '图1'],
    ['图2', '图1'],
    ['IMAGE2', '图1'],
    ['视频1', '开场'],
  ]);
  expect(found('@图1a mail@图1 @{my pic} @ｍｙ pic @林川川 @')).toEqual([
    ['图1a', null],
    ['my pic', '图1'],
    ['ｍｙ', null],
    ['林川', '林川'],
  ]);
  // `start` is the position of the `@`, and `end` is just after the last character.
  expect(referenceTokens('a @图1 b', images, [])[0]).toMatchObject({ start: 2, end: 5 });
});

it('treats ids such as "constructor" as ordinary keys', () => {
  const map: Record<string, number> = { a: 1 };
  expect([own(map, 'a'), own(map, 'constructor'), own(map, '__proto__')]).toEqual([1, undefined, undefined]);
  setOwn(map, 'constructor', 2);
  expect(own(map, 'constructor')).toBe(2);
  // Plain assignment would call the inherited setter, which ignores a number, and the entry would
  // be lost.
  setOwn(map, '__proto__', 3);
  expect(JSON.stringify(map)).toBe('{"a":1,"constructor":2,"__proto__":3}');
  expect(() => requireUniqueIds([{ id: 'a' }, { id: 'a' }], 9, '重复')).toThrow('重复');
});
