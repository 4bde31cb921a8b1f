// Replaces the desktop program's draft writer in a plain browser. It checks and counts the bytes, but keeps nothing.
import { Failure } from '../../rules/failure.ts';
import type { RozudovuJianyingDesktop } from '../kit/contracts/bridges.ts';

interface Transfer {
  name: string;
  clips: { size: number; received: number }[];
}

export function simulatedJianying(): RozudovuJianyingDesktop {
  // `begin` adds a transfer under a new token, and `finish` or `abort` removes it.
  const transfers = new Map<string, Transfer>();
  return Object.freeze({
    async begin(data: unknown) {
      const { name, clips } = data as { name: string; clips: { size: number }[] };
      const token = crypto.randomUUID();
      transfers.set(token, { name, clips: clips.map(({ size }) => ({ size, received: 0 })) });
      return { token };
    },
    async chunk(data: unknown) {
      const { token, index, offset, bytes } = data as { token: string; index: number; offset: number; bytes: Uint8Array };
      const clip = transfers.get(token)?.clips[index];
      // Chunks of a clip must arrive in order and without gaps: after 4 bytes at offset 0, the
      // next offset must be 4. An unknown token or index gives undefined, which differs from any
      // numeric offset and is refused too.
      if (clip?.received !== offset) throw new Failure('模拟传送顺序无效');
      clip.received += bytes.byteLength;
      return {};
    },
    async finish(token: string) {
      const transfer = transfers.get(token);
      // An unknown token fails here as well. An incomplete transfer stays in the map, so the
      // remaining chunks can still follow.
      if (!transfer?.clips.every(({ size, received }) => size === received)) throw new Failure('模拟传送尚未完成');
      transfers.delete(token);
      return { demo: true, count: transfer.clips.length, name: transfer.name };
    },
    async abort(token: string) {
      transfers.delete(token);
    },
  });
}
