import { join } from 'node:path';
import { build } from 'esbuild';
import { faceNetwork } from './face-network.mjs';

const runtime = join(import.meta.dirname, '../app/eye-mask/runtime');

/** Builds the worker and the helper program, each as one file with the face network inside. */
export async function buildEyeMask(folder, network = faceNetwork()) {
  await build({
    entryPoints: [join(runtime, 'worker.ts'), join(runtime, 'soft-eye-helper.ts')],
    outdir: folder,
    outExtension: { '.js': '.cjs' },
    bundle: true,
    platform: 'node',
    target: 'node20',
    packages: 'external',
    charset: 'utf8',
    logLevel: 'warning',
    define: { FACE_NETWORK: JSON.stringify(network) },
  });
}
