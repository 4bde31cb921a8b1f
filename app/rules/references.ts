/**
 * How a prompt names its references: "@name", "@{name with spaces}", or "@图2" for the second picture. Editors, submissions and
 * scripts share these rules, so that the references that the user sees are the ones that are sent.
 */

/** A name without braces normally ends at one of these characters or at white space. */
const MARKS = '，,。.!！?？:：;；、|()（）【】[]{}「」“”"\'<>《》=@';
export const DELIMITERS: ReadonlySet<string> = new Set(MARKS);
export const isDelimiter = (character: string): boolean => DELIMITERS.has(character) || /^\s$/.test(character);

/** The same set for use inside a character class of a regular expression. */
export const delimiterClass = `\\s${MARKS.replace(/[[\]]/g, '\\$&')}`;

/** Names with the same key mean the same reference. Upper case and full-width characters make no difference. */
export const nameKey = (name: string): string => name.normalize('NFKC').trim().toLowerCase();

export interface Named {
  name?: string;
  originalName?: string;
  type?: string;
}

interface ReferenceToken<T extends Named = Named> {
  /** As written, without "@" and braces. */
  name: string;
  item: T | null;
  start: number;
  end: number;
}

const ALIASES: Readonly<Record<string, readonly string[]>> = {
  image: ['图', '图片', 'image'],
  audio: ['音频', 'audio'],
  video: ['视频', 'video'],
};

export const escapeRegExp = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');

/** The references of a prompt in their order. One that names no item is listed with null. */
export function referenceTokens<I extends Named, M extends Named>(
  prompt: string,
  images: readonly I[],
  media: readonly M[],
): ReferenceToken<I | M>[] {
  const items = new Map<string, I | M>();
  const written = new Set<string>();
  const register = (form: string, item: I | M) => {
    const name = form.trim();
    const key = nameKey(name);
    if (!key) return;
    // If two items have the same name, the first one keeps it.
    if (!items.has(key)) items.set(key, item);
    written.add(name).add(name.normalize('NFKC'));
  };
  for (const item of [...images, ...media]) {
    const file = item.originalName ?? '';
    for (const form of [item.name ?? '', file, file.replace(/\.[^.]*$/, '')]) register(form, item);
  }
  // Positions come after all names, so that "@图1" means an item with the name "图1" if there is one.
  const positions = (list: readonly (I | M)[], type: string) =>
    list.forEach((item, index) => {
      for (const label of ALIASES[type] ?? []) register(`${label}${index + 1}`, item);
    });
  positions(images, 'image');
  for (const type of ['audio', 'video'])
    positions(
      media.filter(item => item.type === type),
      type,
    );

  const known = [...written].sort((a, b) => b.length - a.length).map(escapeRegExp);
  const forms = [
    '@\\{([^}\\r\\n]+)\\}',
    // A Han character may follow a name directly; a Latin letter or a digit belongs to another word.
    ...(known.length ? [`@(${known.join('|')})(?=$|[${delimiterClass}]|\\p{Script=Han})`] : []),
    `@([^${delimiterClass}]+)`,
  ];
  const found: ReferenceToken<I | M>[] = [];
  for (const match of prompt.matchAll(new RegExp(forms.join('|'), 'giu'))) {
    // An "@" inside a word is an e-mail address.
    if (/[A-Za-z0-9._%+-]/.test(prompt[match.index - 1] ?? '')) continue;
    const name = (match.slice(1).find(group => group !== undefined) ?? '').trim();
    found.push({ name, item: items.get(nameKey(name)) ?? null, start: match.index, end: match.index + match[0].length });
  }
  return found;
}
