// For some video models, faces in reference pictures are covered on the user's own machine before a video is ordered.
//   local-eye-mask.ts   handles a paid request: policy.ts first, then for each picture download.ts, processor.ts, upload.ts
//   runtime/            code for the worker thread and the helper program: decoding, the face detector, the five modes
export { VERSION } from '../rules/eye-mask.ts';
export { createReferenceDownloader } from './download.ts';
export { createLocalEyeMask } from './local-eye-mask.ts';
export { createEyeMaskPreferences } from './preferences.ts';
export { localEyeMaskPreview } from './preview.ts';
export { createImageProcessor, processImage } from './processor.ts';
export { createReferenceUploader } from './upload.ts';
