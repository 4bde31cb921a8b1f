// The face network as data. The build makes it from the published model file (scripts/face-network.mjs).
import { NETWORK_MISSING } from '../types.ts';

export interface Tensor {
  dims: number[];
  /** Row-major: the last dimension varies fastest. */
  data: Float32Array;
}

export interface Operation {
  op: string;
  inputs: string[];
  output: string;
  attrs: { group?: number; pads?: number[]; strides?: number[] };
}

export type YuNetOpList = Operation[];
/** `offset` and `length` count floats in the blob. */
export type YuNetWeightTable = Record<string, { dims: number[] } & ({ values: number[] } | { offset: number; length: number })>;

interface FaceNetwork {
  ops: YuNetOpList;
  weights: YuNetWeightTable;
  /** Little-endian 32-bit floats, as base64. */
  blob: string;
}

/** Inserted by the build. Null if the build couldn't get the model file. */
declare const FACE_NETWORK: FaceNetwork | null;

export function faceNetwork(): FaceNetwork {
  if (!FACE_NETWORK) throw new Error(NETWORK_MISSING);
  return FACE_NETWORK;
}

let loaded: Map<string, Tensor> | undefined;

export function loadModelWeights(): Map<string, Tensor> {
  if (loaded) return loaded;
  const { weights, blob } = faceNetwork();
  const floats = new Float32Array(new Uint8Array(Buffer.from(blob, 'base64')).buffer);
  loaded = new Map();
  for (const [name, entry] of Object.entries(weights)) {
    const data = 'values' in entry ? Float32Array.from(entry.values) : floats.subarray(entry.offset, entry.offset + entry.length);
    loaded.set(name, { dims: entry.dims, data });
  }
  return loaded;
}
