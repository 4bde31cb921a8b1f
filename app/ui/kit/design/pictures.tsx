import type { ComponentChildren, VNode } from 'preact';
import { Icon } from './icon.tsx';

/** A picture that does not exist yet: the corners of a viewfinder in the ratio that was asked for, such as "16:9". */
export function Viewfinder({ ratio = '16:9', children }: { ratio?: string; children?: ComponentChildren }): VNode {
  const sides = /^(\d+(?:\.\d+)?)[:x×](\d+(?:\.\d+)?)$/.exec(ratio.trim());
  return (
    <div class="viewfinder" style={sides ? { aspectRatio: `${sides[1]} / ${sides[2]}` } : undefined}>
      {children}
    </div>
  );
}

const BOOK_COLOURS = 6;

/** Projects are drawn as books. The colour comes from the project's id, so it is the same in every list and after every start. */
export function bookColour(id: string): number {
  let sum = 0;
  for (const character of id) sum = (sum * 31 + (character.codePointAt(0) ?? 0)) >>> 0;
  return (sum % BOOK_COLOURS) + 1;
}

/** A short title for the cover: the part between 《 and 》 if there is one, else the text before the first separator. */
function coverTitle(name: string): string {
  const marked = /《([^》]+)》/.exec(name)?.[1];
  return (marked ?? name.split(/\s*[·（(:：|]\s*/).find(Boolean) ?? name).trim();
}

export function Book({ id, name, canvas = false }: { id: string; name: string; canvas?: boolean }): VNode {
  return canvas ? (
    <span class="book sheet" aria-hidden="true" />
  ) : (
    <span class={`book cloth-${bookColour(id)}`} aria-hidden="true">
      <b>{coverTitle(name)}</b>
    </span>
  );
}

/** The picture on the button that creates a project. */
export function NewBook(): VNode {
  return (
    <span class="book cloth-new" aria-hidden="true">
      <b>{'\u3000'.repeat(3)}</b>
      <Icon name="plus" />
    </span>
  );
}
