// The three forms of convolution in the face network. Nearly all of the detector's time is spent in these loops.
import type { Operation, Tensor } from './network.ts';
import type { TensorPool } from './tensor-pool.ts';

/**
 * The batch size isn't read anywhere in these loops, which handle one picture at a time.
 */
export type MapDims = [batch: number, channels: number, height: number, width: number];

/** Computes four output channels at two positions in each pass over the input, so every loaded value is used several times. */
function pointwise(x: Float32Array, w: Float32Array, b: Float32Array, out: Float32Array, channels: number, size: number): void {
  // With 7 positions and 10 output channels, the fast loop covers 6 positions of the first 8
  // channels. The loop at the end computes the rest.
  const paired = size - (size % 2);
  const inFours = b.length - (b.length % 4);
  for (let p = 0; p < paired; p += 2) {
    for (let o = 0; o < inFours; o += 4) {
      // Each sum starts from its channel's bias. The names combine the position, first or second,
      // with the output channel within the group of four.
      let first0 = b[o]!;
      let first1 = b[o + 1]!;
      let first2 = b[o + 2]!;
      let first3 = b[o + 3]!;
      let second0 = first0;
      let second1 = first1;
      let second2 = first2;
      let second3 = first3;
      // Channels are stored one after another, so a step of `size` reaches the same position in
      // the next input channel. The weights of one output channel are adjacent, and the next
      // output's weights start `channels` further on.
      for (let at = p, weight = o * channels, end = weight + channels; weight < end; weight++, at += size) {
        const first = x[at]!;
        const second = x[at + 1]!;
        const w0 = w[weight]!;
        const w1 = w[weight + channels]!;
        const w2 = w[weight + 2 * channels]!;
        const w3 = w[weight + 3 * channels]!;
        first0 += w0 * first;
        second0 += w0 * second;
        first1 += w1 * first;
        second1 += w1 * second;
        first2 += w2 * first;
        second2 += w2 * second;
        first3 += w3 * first;
        second3 += w3 * second;
      }
      // The four outputs lie `size` apart, and the two positions are neighbours.
      const to = o * size + p;
      out[to] = first0;
      out[to + 1] = second0;
      out[to + size] = first1;
      out[to + size + 1] = second1;
      out[to + 2 * size] = first2;
      out[to + 2 * size + 1] = second2;
      out[to + 3 * size] = first3;
      out[to + 3 * size + 1] = second3;
    }
  }
  for (let o = 0; o < b.length; o++) {
    // Channels done in fours lack at most the last position. The remaining channels need every
    // position.
    for (let p = o < inFours ? paired : 0; p < size; p++) {
      let sum = b[o]!;
      for (let i = 0; i < channels; i++) sum += w[o * channels + i]! * x[i * size + p]!;
      out[o * size + p] = sum;
    }
  }
}

/** Computes one output row of one channel. The window slides along it, so each value of the three input rows is loaded once. */
function depthwiseRow(
  x: Float32Array,
  w: Float32Array,
  bias: number,
  out: Float32Array,
  row: number,
  width: number,
  above: number,
  below: number,
): void {
  // Where the map has no row above or below, this row is read instead, with weights of zero.
  const top = row - above * width;
  const bottom = row + below * width;
  // `above` and `below` are 1 or 0, so a missing neighbour row counts as zero padding without a
  // branch in the loop.
  const topLeft = w[0]! * above;
  const topMiddle = w[1]! * above;
  const topRight = w[2]! * above;
  const left = w[3]!;
  const middle = w[4]!;
  const right = w[5]!;
  const bottomLeft = w[6]! * below;
  const bottomMiddle = w[7]! * below;
  const bottomRight = w[8]! * below;
  // Two sums are in progress at any time. `previous` belongs to the output one column back and
  // lacks only its right column. `current` belongs to the output at this column and so far holds
  // the bias and its left column.
  let previous = 0;
  let current = bias;
  for (let column = 0; column < width; column++) {
    const upper = x[top + column]!;
    const own = x[row + column]!;
    const lower = x[bottom + column]!;
    // At column 0 there is no earlier output to finish.
    if (column) out[row + column - 1] = previous + topRight * upper + right * own + bottomRight * lower;
    // The order of these three lines matters, since each uses a sum before the next replaces it.
    // At column 1 they finish output 0, add the middle column to output 1 and start output 2.
    previous = current + topMiddle * upper + middle * own + bottomMiddle * lower;
    current = bias + topLeft * upper + left * own + bottomLeft * lower;
  }
  // The last output has no column to its right, which counts as zero, so its sum is already
  // complete.
  out[row + width - 1] = previous;
}

function depthwise(input: Tensor, w: Float32Array, b: Float32Array, out: Float32Array): void {
  const [, channels, height, width] = input.dims as MapDims;
  for (let channel = 0; channel < channels; channel++) {
    // A view of this channel's nine weights, without a copy.
    const window = w.subarray(9 * channel, 9 * channel + 9);
    for (let y = 0; y < height; y++) {
      // Input and output have the same size here, so one offset serves both.
      const row = (channel * height + y) * width;
      depthwiseRow(input.data, window, b[channel]!, out, row, width, y > 0 ? 1 : 0, y < height - 1 ? 1 : 0);
    }
  }
}

/**
 * Adds one weight's share to a run of outputs. It checks no bounds: the caller must choose a run
 * whose sources all lie in the input row.
 */
function addScaled(
  out: Float32Array,
  to: number,
  end: number,
  x: Float32Array,
  from: number,
  step: number,
  weight: number,
): void {
  for (let target = to, source = from; target < end; target++, source += step) out[target]! += weight * x[source]!;
}

/**
 * Handles any groups, strides and padding. Instead of computing one output at a time, it adds each
 * weight's share to a whole output row, which keeps the innermost loop simple.
 */
function general(input: Tensor, weights: Tensor, b: Float32Array, output: Tensor, attrs: Required<Operation['attrs']>): void {
  const [, , height, width] = input.dims as MapDims;
  const [outputs, perGroup, kernelHeight, kernelWidth] = weights.dims as MapDims;
  const [, , outHeight, outWidth] = output.dims as MapDims;
  // Only the top and left padding shift positions. The bottom and right padding is already part of
  // the output's size.
  const [top = 0, left = 0] = attrs.pads;
  const [stepY = 1, stepX = 1] = attrs.strides;
  for (let o = 0; o < outputs; o++) {
    // Finds the first input channel of the output's group. With 8 outputs, 2 groups and 3 channels
    // in each, outputs 0 to 3 start at channel 0 and outputs 4 to 7 at channel 3.
    const firstChannel = Math.floor(o / (outputs / attrs.group)) * perGroup;
    for (let outY = 0; outY < outHeight; outY++) {
      const row = (o * outHeight + outY) * outWidth;
      // The shares are added to what the row holds, so it must be set to the bias first.
      output.data.fill(b[o]!, row, row + outWidth);
      for (let i = 0; i < perGroup; i++) {
        for (let ky = 0; ky < kernelHeight; ky++) {
          const y = outY * stepY - top + ky;
          // A kernel row that falls into the padding would add only zeros.
          if (y < 0 || y >= height) continue;
          for (let kx = 0; kx < kernelWidth; kx++) {
            // Limits the run to outputs whose source column exists. With width 5, left padding 1,
            // step 2 and kx = 0, begin is 1 and end is 3: outputs 1 and 2 read columns 1 and 3.
            const begin = Math.max(0, Math.ceil((left - kx) / stepX));
            const end = Math.min(outWidth, Math.ceil((width + left - kx) / stepX));
            const from = ((firstChannel + i) * height + y) * width + begin * stepX - left + kx;
            const weight = weights.data[((o * perGroup + i) * kernelHeight + ky) * kernelWidth + kx]!;
            addScaled(output.data, row + begin, row + end, input.data, from, stepX, weight);
          }
        }
      }
    }
  }
}

export function convolve(input: Tensor, weights: Tensor, bias: Tensor, attrs: Operation['attrs'], pool: TensorPool): Tensor {
  const { group = 1, pads = [0, 0, 0, 0], strides = [1, 1] } = attrs;
  const [, channels, height, width] = input.dims as MapDims;
  const [outputs, , kernelHeight, kernelWidth] = weights.dims as MapDims;
  // Counts the kernel positions that fit. Height 320 with padding 1 on both sides, kernel 3 and
  // step 2 gives floor(319 / 2) + 1 = 160.
  const outHeight = Math.floor((height + pads[0]! + pads[2]! - kernelHeight) / strides[0]!) + 1;
  const outWidth = Math.floor((width + pads[1]! + pads[3]! - kernelWidth) / strides[1]!) + 1;
  // The loops write every value of this buffer, so its earlier contents don't matter.
  const output = { dims: [1, outputs, outHeight, outWidth], data: pool.acquire(outputs * outHeight * outWidth) };
  const isSquare = (side: number, padding: number) =>
    kernelHeight === side && kernelWidth === side && strides.every(step => step === 1) && pads.every(pad => pad === padding);

  // The two fast forms have their step and padding built in, so these conditions must match
  // exactly. Anything else goes to `general`, which could compute those cases too, but more
  // slowly.
  if (isSquare(1, 0) && group === 1) pointwise(input.data, weights.data, bias.data, output.data, channels, height * width);
  else if (isSquare(3, 1) && group === channels && outputs === channels) depthwise(input, weights.data, bias.data, output.data);
  else general(input, weights, bias.data, output, { group, pads, strides });
  return output;
}
