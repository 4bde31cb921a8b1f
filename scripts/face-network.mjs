// Gets the published neural network that finds faces, and converts it to the data that is built into the eye-mask worker.
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

const NAME = 'face_detection_yunet_2023mar.onnx';
const SHA256 = '8f2383e4dd3cfbb4553ea8718107fc0423210dc964f9f4280604804ed2552fa4';
const PUBLISHED_AT = `https://huggingface.co/opencv/face_detection_yunet/resolve/main/${NAME}`;
const DOWNLOAD_MS = 15_000;
const ASK_AGAIN_MS = 24 * 60 * 60 * 1000;
const keptFile = join(import.meta.dirname, '../.data', NAME);

const isPublished = bytes => createHash('sha256').update(bytes).digest('hex') === SHA256;

function checked(file) {
  const bytes = statSync(file, { throwIfNoEntry: false })?.isFile() ? readFileSync(file) : undefined;
  return bytes && isPublished(bytes) ? bytes : undefined;
}

/** Returns the file's bytes from the folder DAVEDU_FACE_DATA or from an earlier download, or undefined if neither has it. */
export const faceModel = () =>
  (process.env.DAVEDU_FACE_DATA && checked(join(process.env.DAVEDU_FACE_DATA, NAME))) || checked(keptFile);

/** Downloads the file if it is missing. If that fails, the next try is a day later, not at every start. */
export async function provideFaceModel() {
  if (faceModel()) return;
  const lastTry = `${keptFile}.asked`;
  if (Date.now() - (statSync(lastTry, { throwIfNoEntry: false })?.mtimeMs ?? 0) > ASK_AGAIN_MS) {
    mkdirSync(dirname(keptFile), { recursive: true });
    writeFileSync(lastTry, '');
    const bytes = await download().catch(() => undefined);
    if (bytes && isPublished(bytes)) return writeFileSync(keptFile, bytes);
  }
  console.log(`No face network, so models that cover faces refuse pictures. Name a folder with ${NAME} in DAVEDU_FACE_DATA.`);
}

async function download() {
  const reply = await fetch(PUBLISHED_AT, { signal: AbortSignal.timeout(DOWNLOAD_MS) });
  const pieces = [];
  let size = 0;
  for await (const piece of reply.body) {
    size += piece.length;
    if (size > 1 << 20) return undefined;
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}

// ---- The file is a protocol buffer. This code supports only what the file with the checksum above uses.

function readVarint(bytes, cursor) {
  let value = 0n;
  for (let shift = 0n; ; shift += 7n) {
    const byte = bytes[cursor.at++];
    value |= BigInt(byte & 0x7f) << shift;
    if (byte < 0x80) return Number(BigInt.asIntN(64, value));
  }
}

/** Returns a function that takes a field's number and returns its values: integers as numbers, everything else as bytes. */
function fieldsOf(bytes) {
  const fields = [];
  for (const cursor = { at: 0 }; cursor.at < bytes.length; ) {
    const key = readVarint(bytes, cursor);
    const size = { 1: () => 8, 2: () => readVarint(bytes, cursor), 5: () => 4 }[key & 7]?.();
    const value = size === undefined ? readVarint(bytes, cursor) : bytes.subarray(cursor.at, (cursor.at += size));
    (fields[key >> 3] ??= []).push(value);
  }
  return number => fields[number] ?? [];
}

const MODEL = { graph: 7 };
const GRAPH = { node: 1, initializer: 5 };
const NODE = { input: 1, output: 2, op: 4, attribute: 5 };
const ATTRIBUTE = { name: 1, float: 2, int: 3, text: 4, ints: 8 };
const TENSOR = { dims: 1, type: 2, floats: 4, name: 8, raw: 9 };
const INT64 = 7;

function attributeOf(bytes) {
  const field = fieldsOf(bytes);
  const value = field(ATTRIBUTE.float)[0]?.readFloatLE() ?? field(ATTRIBUTE.int)[0] ?? field(ATTRIBUTE.text)[0]?.toString();
  return [String(field(ATTRIBUTE.name)[0]), value ?? field(ATTRIBUTE.ints)];
}

/** Returns the network's operations, weight table and weight data, or null if the file is missing. */
export function faceNetwork() {
  const model = faceModel();
  if (!model) return null;
  const graph = fieldsOf(fieldsOf(model)(MODEL.graph)[0]);
  const ops = graph(GRAPH.node)
    .map(fieldsOf)
    .map(field => ({
      op: String(field(NODE.op)[0]),
      inputs: field(NODE.input).map(String),
      output: String(field(NODE.output)[0]),
      attrs: Object.fromEntries(field(NODE.attribute).map(attributeOf)),
    }));
  const weights = {};
  const slices = [];
  let offset = 0;
  for (const field of graph(GRAPH.initializer).map(fieldsOf)) {
    const [name, dims] = [String(field(TENSOR.name)[0]), field(TENSOR.dims)];
    const data = Buffer.concat([...field(TENSOR.raw), ...field(TENSOR.floats)]);
    if (field(TENSOR.type)[0] === INT64) {
      weights[name] = {
        dims,
        values: Array.from({ length: data.length / 8 }, (_, index) => Number(data.readBigInt64LE(8 * index))),
      };
      continue;
    }
    weights[name] = { dims, offset, length: data.length / 4 };
    slices.push(data);
    offset += data.length / 4;
  }
  return { ops, weights, blob: Buffer.concat(slices).toString('base64') };
}
