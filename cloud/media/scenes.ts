import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { chance } from './chance.ts';
import { drawPortrait, personOf } from './portrait.ts';

/** The painted scenes that clips and pictures are made from, and the words that ask for them. */
const SCENES = [
  { name: 'bamboo', tall: true, words: /竹|森林|树林|山林|小径|forest|bamboo/gi, drift: 'rising' },
  { name: 'dune', words: /沙|漠|驼|戈壁|荒|desert|dune/gi, drift: 'rising' },
  { name: 'inn', words: /客栈|古镇|寺|庙|楼|村|院|门|inn|temple/gi, drift: 'rising' },
  { name: 'lantern', square: true, words: /灯|节|烟火|火|庆|lantern|festival/gi, drift: 'rising' },
  { name: 'night', words: /夜|月|星|night|moon|star/gi, drift: 'rising' },
  { name: 'river', tall: true, words: /江|河|舟|湖|溪|桥|雾|river|lake|mist/gi, drift: 'rising' },
  { name: 'sea', words: /海|帆|浪|夕阳|晚霞|船|sea|ocean|sail|sunset/gi, drift: 'rising' },
  { name: 'snow', words: /雪|冬|冰|峰|寒|snow|winter|peak/gi, drift: 'falling' },
  { name: 'street', tall: true, words: /街|雨|城|霓虹|伞|巷|都市|street|city|rain|neon/gi, drift: 'falling' },
] as const;

/** Props and the words that name them. All others are shown as a lantern. */
const PICTURED_PROPS = [
  { name: 'star-lamp', words: /星星灯|星灯/ },
  { name: 'hairpin', words: /簪|钗|首饰/ },
] as const;
const propOf = (name: string) => PICTURED_PROPS.find(({ words }) => words.test(name))?.name ?? 'lamp';

const PORTRAITS = [
  { name: 'lady', words: /女|她|姑娘|公主|lady|girl|woman/i },
  { name: 'hat', words: /人物|角色|侠|男|少年|老人|将军|character|man|hero/i },
  { name: 'lamp', words: /道具|物品|灯笼|器|prop|object/i },
] as const;

export interface Scene {
  file: string;
  drift: 'rising' | 'falling';
}

/** The program may run from its sources or from one built file. */
const folder = ['media', '../cloud/media']
  .map(path => join(import.meta.dirname, path))
  .find(path => existsSync(join(path, 'river.jpg')));
export const sceneFile = (name: string) => {
  const ending = PICTURED_PROPS.some(prop => prop.name === name) ? 'svg' : 'jpg';
  return join(folder ?? join(process.cwd(), 'cloud/media'), `${name}.${ending}`);
};

/** The start of a script asset's prompt: its kind and name. Only these count, because the rest always mentions people. */
const ASSET = /^当前(场景|道具)名称（唯一身份）：(.*)/;

export function sceneOf(prompt: string, ratio: number, stills = false): Scene {
  const [, kind, name = ''] = ASSET.exec(prompt) ?? [];
  if (kind === '场景') return sceneOf(name, ratio);
  if (kind) return { file: sceneFile(propOf(name)), drift: 'rising' };
  // No portraits in wide pictures, where their heads would be cut off.
  const portrait = stills && ratio < 1.2 && PORTRAITS.find(one => one.words.test(prompt));
  if (portrait) return { file: sceneFile(portrait.name === 'lamp' ? propOf(prompt) : portrait.name), drift: 'rising' };
  // The scene with the most matching words wins. If several have equally many, the one whose word comes first in the prompt wins.
  const counts = SCENES.map(scene => {
    const found = [...prompt.matchAll(scene.words)];
    return found.length && found.length - found[0]!.index / (prompt.length + 1);
  });
  const most = Math.max(...counts);
  const scene = SCENES[most ? counts.indexOf(most) : createHash('sha256').update(prompt).digest()[0]! % SCENES.length]!;
  const form = 'tall' in scene && ratio < 0.9 ? '-tall' : 'square' in scene && ratio < 1.2 ? '-square' : '';
  return { file: sceneFile(scene.name + form), drift: scene.drift };
}

export const markup = (text: string) => text.replace(/[&<>"']/g, sign => `&#${sign.charCodeAt(0)};`);

/** A scene at exactly this size, with light and colour varied by the seed. */
export const scenePicture = (scene: Scene, width: number, height: number, seed: string): sharp.Sharp =>
  resizeAndTint(sharp(scene.file), width, height, seed);

function resizeAndTint(picture: sharp.Sharp, width: number, height: number, seed: string): sharp.Sharp {
  const at = chance(seed);
  return picture
    .resize(width, height, { fit: 'cover', kernel: 'cubic' })
    .modulate({ brightness: 0.94 + at(0) * 0.14, saturation: 0.9 + at(1) * 0.3, hue: Math.round(at(2) * 16 - 8) });
}

export async function paintPicture(
  path: string,
  o: { prompt: string; seed: string; width: number; height: number; type: 'png' | 'jpeg'; cover?: boolean; reference?: string },
): Promise<void> {
  const person = personOf(o.prompt);
  const form = [o.width, o.height, o.seed] as const;
  let picture = person
    ? resizeAndTint(sharp(Buffer.from(drawPortrait(person, o.width, o.height))), ...form)
    : scenePicture(sceneOf(o.prompt, o.width / o.height, !o.cover), ...form);
  if (o.reference) {
    // The reference is shown as a small picture in the corner, so that people can see how it arrived. Like some real models, this
    // one ignores the mark of a turned photo: a photo that the program sends on its side is seen lying there.
    const side = Math.round(Math.min(o.width, o.height) * 0.28);
    const inset = await sharp(o.reference).resize(side, side, { fit: 'cover' }).png().toBuffer();
    const gap = Math.round(side * 0.12);
    picture = picture.composite([{ input: inset, left: o.width - side - gap, top: o.height - side - gap }]);
  }
  await (o.type === 'png' ? picture.png({ compressionLevel: 6 }) : picture.jpeg({ quality: 82 })).toFile(path);
}

export const reducePicture = (from: string, to: string) =>
  sharp(from).resize(640, 640, { fit: 'inside', withoutEnlargement: true }).jpeg({ quality: 80 }).toFile(to);
