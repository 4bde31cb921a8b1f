import { h, type VNode } from 'preact';
import { type IconName, icons } from './icons.ts';
import { type Shape, shapesOf, svgElement } from './svg.ts';

export type { IconName } from './icons.ts';

const known = new Map<IconName, Shape[]>();
const shapes = (name: IconName): Shape[] => {
  const found = known.get(name) ?? shapesOf(icons[name]);
  known.set(name, found);
  return found;
};

/** Screen readers skip icons: use one beside a text, or in a control that has an accessible name. */
export function Icon({ name, class: more = '' }: { name: IconName; class?: string }): VNode {
  return (
    <svg class={`icon ${more}`.trim()} viewBox="0 0 24 24" aria-hidden="true">
      {shapes(name).map(([tag, attributes]) => h(tag, attributes))}
    </svg>
  );
}

/** The icon as a DOM element, for code that builds its elements without Preact, such as chips in a prompt. */
export const iconElement = (name: IconName): SVGSVGElement => svgElement(shapes(name));
