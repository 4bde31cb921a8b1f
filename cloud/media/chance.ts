import { createHash } from 'node:crypto';

/** Turns a seed into numbers from 0 to 1. They make pictures and clips with different seeds look different. */
export const chance = (seed: string) => {
  const bytes = createHash('sha256').update(seed).digest();
  return (n: number) => bytes[n % bytes.length]! / 255;
};
