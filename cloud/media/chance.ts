import { createHash } from 'node:crypto';

/** Turns a seed into numbers from 0 to 1. They vary light and colour a little, so that two takes of a prompt look different. */
export const chance = (seed: string) => {
  const bytes = createHash('sha256').update(seed).digest();
  return (n: number) => bytes[n % bytes.length]! / 255;
};
