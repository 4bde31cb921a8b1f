// Runs the network that finds faces. Only the operators and shapes of this network are supported.
import { convolve, type MapDims } from './convolutions.ts';
import { faceNetwork, loadModelWeights, type Operation, type Tensor } from './network.ts';
import { TensorPool } from './tensor-pool.ts';

/**
 * Pixels per cell in the three output grids. Input sides are multiples of 32, so the grids have
 * whole numbers of columns and rows.
 */
export const STRIDES = [8, 16, 32];
const HEADS = ['cls', 'obj', 'bbox', 'kps'].flatMap(kind => STRIDES.map(stride => `${kind}_${stride}`));

/**
 * Kept between runs so that their buffers are reused. A run is synchronous, so two runs can't mix
 * their values here.
 */
const pool = new TensorPool();

function relu({ dims, data }: Tensor): Tensor {
  const out = pool.acquire(data.length);
  // This formula needs no branch. A branch would be slow, because the signs of the values follow no pattern.
  for (let at = 0; at < data.length; at++) out[at] = (data[at]! + Math.abs(data[at]!)) / 2;
  return { dims, data: out };
}

function sigmoid({ dims, data }: Tensor): Tensor {
  const out = pool.acquire(data.length);
  for (let at = 0; at < data.length; at++) out[at] = 1 / (1 + Math.exp(-data[at]!));
  return { dims, data: out };
}

/**
 * Adds value by value without broadcasting. The check compares the number of values, not the
 * dimensions.
 */
function add({ dims, data }: Tensor, other: Tensor): Tensor {
  if (data.length !== other.data.length) throw new Error('Invalid YuNet feature dimensions');
  const out = pool.acquire(data.length);
  for (let at = 0; at < data.length; at++) out[at] = data[at]! + other.data[at]!;
  return { dims, data: out };
}

/**
 * Takes the largest value of each 2 by 2 block. The planes are walked as one long list of rows,
 * which works because the height is even: a pair of rows then never spans two planes.
 */
function maxPool({ dims, data }: Tensor): Tensor {
  const [, channels, height, width] = dims as MapDims;
  const out = pool.acquire(data.length / 4);
  for (let row = 0, to = 0; row < data.length; row += 2 * width) {
    for (let at = row; at < row + width; at += 2)
      out[to++] = Math.max(data[at]!, data[at + 1]!, data[at + width]!, data[at + width + 1]!);
  }
  return { dims: [1, channels, height / 2, width / 2], data: out };
}

/**
 * Repeats or skips source pixels. With a factor of 2, output columns 0 and 1 read source column 0,
 * and columns 2 and 3 read column 1.
 */
function resizeNearest({ dims, data }: Tensor, scales: Tensor): Tensor {
  const [, channels, height, width] = dims as MapDims;
  const [, , factorY = 1, factorX = 1] = scales.data;
  const outHeight = Math.floor(height * factorY);
  const outWidth = Math.floor(width * factorX);
  const out = pool.acquire(channels * outHeight * outWidth);
  for (let channel = 0, to = 0; channel < channels; channel++) {
    for (let y = 0; y < outHeight; y++) {
      const row = (channel * height + Math.floor(y / factorY)) * width;
      for (let x = 0; x < outWidth; x++) out[to++] = data[row + Math.floor(x / factorX)]!;
    }
  }
  return { dims: [1, channels, outHeight, outWidth], data: out };
}

/**
 * Moves the channels to the end, so that the values of one cell lie side by side. With 2 channels
 * of 3 pixels, value 4 is pixel 1 of channel 1 and goes to 1 * 2 + 1 = 3.
 */
function channelsLast({ dims, data }: Tensor): Tensor {
  const [, channels, height, width] = dims as MapDims;
  const transposed = [1, height, width, channels];
  // With one channel the order is the same already, so the result shares the input's buffer.
  if (channels === 1) return { dims: transposed, data };
  const size = height * width;
  const out = pool.acquire(data.length);
  for (let at = 0; at < data.length; at++) out[(at % size) * channels + Math.floor(at / size)] = data[at]!;
  return { dims: transposed, data: out };
}

/**
 * The tuple type promises three inputs, but operators with fewer get undefined for the rest and
 * must not read them.
 */
function compute({ op, attrs }: Operation, [input, second, third]: [Tensor, Tensor, Tensor]): Tensor {
  switch (op) {
    case 'Conv':
      return convolve(input, second, third, attrs, pool);
    case 'Relu':
      return relu(input);
    case 'Sigmoid':
      return sigmoid(input);
    case 'Add':
      return add(input, second);
    case 'MaxPool':
      return maxPool(input);
    case 'Resize':
      return resizeNearest(input, third);
    case 'Transpose':
      return channelsLast(input);
    case 'Reshape':
      // The third number of the shape is the count of values per cell: 1600 values with a 4 there
      // become [1, 400, 4]. The data is shared, not copied.
      return { dims: [1, input.data.length / second.data[2]!, second.data[2]!], data: input.data };
    default:
      throw new Error('Unsupported YuNet operation');
  }
}

/**
 * Returns the network's twelve raw outputs (heads). The input has one plane each for blue, green and red. The outputs are copies,
 * so the next run doesn't overwrite them.
 */
export function runYuNetGraph(data: Float32Array, width: number, height: number): Map<string, Tensor> {
  const isSide = (side: number) => side >= 32 && side % 32 === 0;
  if (!isSide(width) || !isSide(height) || data.length !== 3 * width * height) throw new Error('Invalid YuNet input tensor');
  const { ops } = faceNetwork();
  // A new map, because entries are deleted during the run and the cached weights must keep theirs.
  const values = new Map(loadModelWeights()).set('input', { dims: [1, 3, height, width], data });
  // Count each head as used once more, so that its memory isn't reused before the end.
  const consumers = new Map<string, number>();
  for (const name of [...ops.flatMap(({ inputs }) => inputs), ...HEADS]) consumers.set(name, (consumers.get(name) ?? 0) + 1);
  try {
    for (const operation of ops) {
      const inputs = operation.inputs.map(name => values.get(name)!);
      // The output must be stored before the inputs are released. If it shares an input's buffer,
      // the pool then sees it among the living values and keeps the buffer.
      values.set(operation.output, compute(operation, inputs as [Tensor, Tensor, Tensor]));
      for (const [index, name] of operation.inputs.entries()) {
        const left = consumers.get(name)! - 1;
        consumers.set(name, left);
        if (left) continue;
        // Deleted first, or the value itself would count as a living user of its buffer. The pool
        // ignores weights and the input, whose buffers it doesn't own.
        values.delete(name);
        pool.release(inputs[index]!.data, values.values());
      }
    }
    return new Map(HEADS.map(name => [name, { dims: values.get(name)!.dims, data: values.get(name)!.data.slice() }]));
  } finally {
    // Runs after the heads are copied, and also when an operator throws, so the next run finds the
    // buffers free.
    pool.releaseAll();
  }
}
