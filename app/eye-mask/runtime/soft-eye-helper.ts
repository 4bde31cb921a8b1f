// The helper program of the mode "soft-black": soft-eye-helper INPUT OUTPUT REPORT. Exit code 0 means that it wrote a report.
import { readFile, writeFile } from 'node:fs/promises';
import { messageOf } from '../../rules/failure.ts';
import { FACE_WITHOUT_EYES, NETWORK_MISSING, NO_EYES } from './types.ts';

/** The caller recognises these texts. It then tries its own worker. */
const REPORTED = new Map([
  [NO_EYES, FACE_WITHOUT_EYES],
  [NETWORK_MISSING, "Can't open face_detection_yunet_2023mar.onnx"],
]);

async function maskFile(input: string, output: string): Promise<object> {
  const { maskReferenceImage } = await import('./mask.ts').catch(error => {
    throw new Error(`ImportError: ${messageOf(error)}`);
  });
  const { bytes, ...result } = await maskReferenceImage(await readFile(input), 'soft-black');
  if (result.changed) await writeFile(output, bytes);
  return { ok: true, ...result };
}

const [input = '', output = '', report = ''] = process.argv.slice(2);
void maskFile(input, output)
  .catch(error => ({ ok: false, error: REPORTED.get(messageOf(error)) ?? messageOf(error) }))
  .then(outcome => writeFile(report, JSON.stringify(outcome)));
