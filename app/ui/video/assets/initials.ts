// The letter under which a name is found: Latin names by their first letter, Chinese names by the first letter of their pinyin.

/** Each letter with the first character, in pinyin order, whose pinyin begins with it. No pinyin begins with I, U or V. */
const PINYIN_STARTS = [...'A阿B八C嚓D咑E妸F发G旮H哈J讥K咔L垃M妈N拿O噢P趴Q七R呥S仨T他W挖X昔Y压Z匝'];
const pinyin = new Intl.Collator('zh-CN-u-co-pinyin', { sensitivity: 'base' });
const CHINESE = /^[\u3400-\u9fff]$/;

export function assetNameInitial(name: string): string {
  const [first = ''] = name.normalize('NFKC').trim();
  if (/^[a-z]$/i.test(first)) return first.toUpperCase();
  if (!CHINESE.test(first)) return '#';
  for (let at = PINYIN_STARTS.length - 2; at > 0; at -= 2) {
    if (pinyin.compare(first, PINYIN_STARTS[at + 1] ?? '') >= 0) return PINYIN_STARTS[at] ?? '';
  }
  return 'A';
}
