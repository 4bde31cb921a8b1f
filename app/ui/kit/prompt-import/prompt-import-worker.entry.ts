// Unpacks and decodes one prompt file away from the page's thread. The page ends the worker after each file.
import { Failure } from '../../../rules/failure.ts';
import { pageFiles } from '../../../rules/page-files.ts';
import type { WorkerAnswer } from './read.ts';
import { promptsInFile, unpackFailureText } from './unpack.ts';

async function rarDecoder(): Promise<ArrayBuffer> {
  const response = await fetch(`/${pageFiles.rarDecoder}`).catch(() => null);
  if (!response?.ok) throw new Failure('RAR 读取组件缺失，请更新客户端');
  return response.arrayBuffer();
}

const answer = (value: WorkerAnswer) => self.postMessage(value);

self.addEventListener('message', ({ data }: MessageEvent<{ file: File }>) => {
  promptsInFile(data.file, rarDecoder).then(
    rows => answer({ rows }),
    error => answer({ error: unpackFailureText(error) }),
  );
});
