/*
 * Checks the retry rule of `useStill` with a stubbed media reader and fake timers: a timeout leads
 * to another attempt, an undecodable clip keeps its empty picture.
 */
import { render } from 'preact';
import { expect, test, vi } from 'vitest';
import { Failure } from '../../../rules/failure.ts';
import { UNDECODABLE } from '../../kit/media/media.ts';
import { useStill } from './stills.ts';

/**
 * Hoisted, because `vi.mock` runs before the imports and its factory needs this function.
 */
const withMedia = vi.hoisted(() => vi.fn());
vi.mock('../../kit/media/media.ts', () => ({ UNDECODABLE: 'media_undecodable', withMedia }));

test('a picture that takes too long is drawn later; a clip that can not be read is not tried again', async () => {
  vi.useFakeTimers();
  const [busy, broken] = [new Blob(['busy']), new Blob(['broken'])];
  // Fails once, then delivers, so the second attempt succeeds.
  const late = vi.fn().mockRejectedValueOnce(new Failure('媒体读取超时')).mockResolvedValue('data:later');
  withMedia.mockImplementation(async file => {
    if (file === busy) return late();
    throw new Failure('媒体无法读取', { code: UNDECODABLE });
  });
  const Still = ({ file }: { file: Blob }) => <>{useStill(file, 1) || '–'}</>;
  render(
    <p>
      <Still file={busy} />
      <Still file={broken} />
    </p>,
    document.body,
  );
  await vi.runAllTimersAsync();
  expect(document.body.textContent).toBe('data:later–');
  // Two calls for the busy clip and one for the broken one.
  expect(withMedia).toHaveBeenCalledTimes(3);
});
