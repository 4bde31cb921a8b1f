/** One element of an icon. Icons are built from these, so that no markup is inserted into the page as text. */
export type Shape = [tag: string, attributes: Record<string, string>];

export const shapesOf = (file: string): Shape[] =>
  [...file.matchAll(/<(path|circle|rect|line|polyline|polygon|ellipse)\s([^>]*?)\/>/g)].map(([, tag = '', attributes = '']) => [
    tag,
    Object.fromEntries([...attributes.matchAll(/([\w-]+)="([^"]*)"/g)].map(([, name, value]) => [name, value])),
  ]);

export function svgElement(shapes: readonly Shape[]): SVGSVGElement {
  const make = (tag: string, attributes: Record<string, string>) => {
    const element = document.createElementNS('http://www.w3.org/2000/svg', tag);
    for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, value);
    return element;
  };
  const svg = make('svg', { class: 'icon', viewBox: '0 0 24 24', 'aria-hidden': 'true' }) as SVGSVGElement;
  svg.append(...shapes.map(([tag, attributes]) => make(tag, attributes)));
  return svg;
}
