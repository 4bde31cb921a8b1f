import { createHash } from 'node:crypto';

/** Seeds turn into small differences of light and colour, so that two takes of one prompt can be told apart. */
export const chance = (seed: string) => {
  const bytes = createHash('sha256').update(seed).digest();
  return (n: number) => bytes[n % bytes.length]! / 255;
};
