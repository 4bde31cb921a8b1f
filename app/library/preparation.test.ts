/*
 * Checks how an error in a step before a video's submission becomes a failure record.
 * `preparationStep` ties the error to a stage and perhaps a reference, and `preparationFailure`
 * turns it into the fields and the message that are compared here.
 */
import { expect, test } from 'vitest';
import { type PreparationStage, preparationFailure, preparationStep, withStatus } from './preparation.ts';

/**
 * Catches at once, so the promises in the table below never count as unhandled rejections while
 * they wait for their turn.
 */
const failing = (stage: PreparationStage, error: unknown, reference?: { index: number; type: string }) =>
  preparationStep(stage, () => Promise.reject(error), reference).catch(preparationFailure);
const coded = (code: string, message = 'secret path') => Object.assign(new Error(message), { code });

test('says which reference failed and why, and that nothing was submitted', async () => {
  const second = { index: 2, type: 'image' };
  // The reference with index 2 is named as item 2 in the message, while the character with index
  // 1001 gets a message without a number. For a failed fetch, the system code is on the `cause`,
  // not on the error itself.
  const cases: [Promise<unknown>, object][] = [
    [
      failing('local_reference_upload', withStatus(new Error('x'), 429), second),
      {
        error: '第 2 项参考图片：参考素材上传失败：请求过于频繁，请稍后重试（HTTP 429）；视频尚未提交',
        preparationStatus: 429,
        reference_index: 2,
        reference_type: 'image',
        video_submitted: false,
      },
    ],
    [
      failing('cloud_project_registration', withStatus(new Error('x'), 409)),
      { reasonCode: 'preparation_http_error', preparationStatus: 409 },
    ],
    [failing('local_record_write', coded('ENOSPC')), { reasonCode: 'local_disk_full', systemCode: 'ENOSPC' }],
    [
      failing('local_reference_upload', new TypeError('fetch failed', { cause: coded('ECONNRESET') })),
      { reasonCode: 'preparation_network_error' },
    ],
    [failing('local_reference_upload', coded('invalid_upload_response')), { reasonCode: 'preparation_invalid_response' }],
    [failing('local_catalog_read', coded('local_index_all_zero')), { reasonCode: 'local_record_unreadable' }],
    [
      failing('local_reference_read', new Error('该版本没有文件'), { index: 1001, type: 'character' }),
      {
        reasonCode: 'reference_version_missing',
        error: '本地参考素材读取失败：引用版本没有本地文件，请重新选择对应素材；视频尚未提交',
      },
    ],
    [failing('local_request_build', new DOMException('', 'AbortError')), { reasonCode: 'preparation_cancelled' }],
  ];
  for (const [failure, expected] of cases) expect(await failure).toMatchObject(expected);
  // A value that never went through a step still gets a stage, and a time of 0.
  expect(preparationFailure('odd')).toMatchObject({ stage: 'local_reference_publication', elapsed_ms: 0 });
});

test('a failure has the stage of its innermost step, and a failed lookup never says that nothing was submitted', async () => {
  // The outer step must not replace the stage that the inner one has set.
  const nested = await preparationStep('local_task_binding', () =>
    preparationStep('cloud_submission_lookup', () => Promise.reject(coded('ECONNRESET'))),
  ).catch(preparationFailure);
  expect(nested).toMatchObject({ stage: 'cloud_submission_lookup', reconciliation_required: true, systemCode: 'ECONNRESET' });
  // `toMatchObject` ignores extra fields, so the absence needs its own check. After a failed
  // lookup it is unknown whether the video was submitted.
  expect(nested).not.toHaveProperty('video_submitted');
});
