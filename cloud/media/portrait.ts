// Portraits of a story's characters. The look follows from name, sex and age, so a character looks the same in each portrait.
import { chance } from './chance.ts';

interface Person {
  name: string;
  woman: boolean;
  age: 'child' | 'young' | 'grown' | 'old';
}

const SKINS = ['#f3d2b0', '#edc39c', '#e2b088', '#d49d75'];
const HAIR = ['#17131a', '#241a1c', '#2e211d', '#3a2a22'];

const shape = (path: string, fill: string, more = '') => `<path d="${path}" fill="${fill}" ${more}/>`;
const line = (path: string, colour: string, width: number) =>
  `<path d="${path}" fill="none" stroke="${colour}" stroke-width="${width}" stroke-linecap="round"/>`;

/**
 * Hair comes in two layers because the face is painted between them: `behind` goes under the head
 * and `front` over the forehead. `style` is -1, 0 or 1. It moves a woman's bun and pin sideways by
 * 26 units a step, and gives a man a knot only at 1.
 */
function hairOf(woman: boolean, age: Person['age'], colour: string, style: number): { behind: string; front: string } {
  const cap = 'M190 372C180 250 236 190 300 190s120 60 110 182c-14-52-44-84-110-84s-96 32-110 84z';
  if (age === 'child') {
    const buns = `<circle cx="206" cy="222" r="38" fill="${colour}"/><circle cx="394" cy="222" r="38" fill="${colour}"/>`;
    return { behind: woman ? buns : '', front: shape(cap, colour) };
  }
  if (woman) {
    const long = shape(
      'M186 360c0-110 40-176 114-176s114 66 114 176c0 90 20 170 10 250-40 40-208 40-248 0-10-80 10-160 10-250z',
      colour,
    );
    const bun = `<ellipse cx="${300 + style * 26}" cy="168" rx="62" ry="48" fill="${colour}"/>`;
    const pin = `${line(`M${220 + style * 26} 150l150 26`, '#d9b36a', 7)}<circle cx="${220 + style * 26}" cy="150" r="11" fill="#c6403a"/>`;
    // An old woman has a bun at each style, other women only at style 1. At -1 and 0 their hair
    // falls long.
    return { behind: age === 'old' || style > 0 ? bun + pin : long, front: shape(cap, colour) };
  }
  const knot = `<ellipse cx="300" cy="166" rx="34" ry="40" fill="${colour}"/>${line('M262 178h76', '#b08d57', 8)}`;
  return { behind: style > 0 ? knot : '', front: shape(cap, colour) };
}

const AGES = [
  ['old', /老年/],
  ['grown', /中年/],
  ['child', /儿童/],
] as const;

/** Returns the story's character that the picture must show, or undefined for other pictures. */
export function personOf(prompt: string): Person | undefined {
  const name = /^当前人物名称（唯一身份）：(.*)/.exec(prompt)?.[1];
  if (!name) return undefined;
  // The word must begin a line, so a man mentioned inside a later line changes nothing. If neither
  // word begins a line, the name decides.
  const woman = /^女性/m.test(prompt) || (!/^男性/m.test(prompt) && chance(name)(0) < 0.5);
  const age = /年龄设定：(.{2})/.exec(prompt)?.[1] ?? '';
  // 青年, an unknown word and a missing age all give 'young'.
  return { name, woman, age: AGES.find(([, word]) => word.test(age))?.[0] ?? 'young' };
}

/** A half-length portrait that fills a picture of any form. */
export function drawPortrait({ name, woman, age }: Person, width: number, height: number): string {
  const at = chance(name);
  const ground = Math.round(at(0) * 360);
  const robe = Math.round(at(1) * 360);
  // The factor 3.99 keeps the index within 0 to 3, even for a value of exactly 1.
  const skin = SKINS[Math.floor(at(2) * 3.99)]!;
  const dark = HAIR[Math.floor(at(3) * 3.99)]!;
  const hair = age === 'old' ? '#c9c6c2' : dark;
  // Values below 0.25 give -1, those from 0.75 give 1 and the rest 0. For example, 0.8 becomes
  // round(1.6) - 1 = 1.
  const style = Math.round(at(4) * 2) - 1;
  const { behind, front } = hairOf(woman, age, hair, style);
  // A child is smaller but stays centred: 300 * .8 + 60 = 300. The robe then ends at 820 * .8 +
  // 150 = 806, still past the lower edge of the view at 800.
  const small = age === 'child' ? 'translate(60 150) scale(.8)' : '';
  const cloth = `hsl(${robe} 38% 32%)`;
  const beard = shape('M236 420c10 90 40 130 64 150 24-20 54-60 64-150-30 26-98 26-128 0z', hair);
  // The view is at least 600 by 800 units and grows in one direction to match the picture's form.
  // At 1600x900 it is 1422 by 800, centred on x = 300. At 600x1200 it is 600 by 1200, and the
  // extra 400 units lie above the head, because the lower edge stays at 800.
  const across = Math.max(600, (800 * width) / height);
  const down = (across * height) / width;
  const view = [300 - across / 2, 800 - down, across, down].map(Math.round);
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="${view.join(' ')}">
    <defs><radialGradient id="g" cy=".36" r=".9"><stop stop-color="hsl(${ground} 30% 72%)"/><stop offset="1" stop-color="hsl(${ground + 24} 28% 22%)"/></radialGradient></defs>
    <rect x="${view[0]}" y="${view[1]}" width="${view[2]}" height="${view[3]}" fill="url(#g)"/>
    <g transform="${small}">${behind}
    ${shape('M262 430h76v110h-76z', skin, 'opacity=".92"')}
    ${shape('M40 820c0-190 120-270 222-300l38 46 38-46c102 30 222 110 222 300z', cloth)}
    ${line('M262 520l38 130 38-130', `hsl(${robe} 30% 78%)`, 14)}
    <ellipse cx="300" cy="362" rx="${woman || age === 'child' ? 92 : 98}" ry="118" fill="${skin}"/>
    ${!woman && age === 'old' ? beard : ''}${front}
    ${line('M236 338q24-14 46 0M318 338q22-14 46 0', dark, woman ? 5 : 9)}
    ${line('M240 368q20 12 40 0M320 368q20 12 40 0', '#1a1416', 6)}
    ${line('M300 374l-8 40h14', '#00000030', 5)}
    ${line(`M278 ${438}q22 ${6 + at(5) * 8} 44 0`, woman ? '#b8443c' : '#8a4a3c', 7)}
    ${age === 'old' ? line('M232 392q-8 12-4 24M368 392q8 12 4 24M258 302h84', '#00000033', 4) : ''}
    </g></svg>`;
}
