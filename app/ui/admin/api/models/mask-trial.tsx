// Lets the operator try an eye-mask mode on a picture. The picture never leaves this computer.
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import type { EyeMaskMode } from '../../../../rules/eye-mask.ts';
import { Failure } from '../../../../rules/failure.ts';
import { messageInReply, request, withUserMessage } from '../../../kit/request.ts';
import { failed } from '../../forms/controls.tsx';
import { FileButton } from '../../forms/file-button.tsx';
import type { AdminConsole } from '../../frame/console.ts';
import { type Message, openConsoleDialog, StatusLine } from '../../frame/parts.tsx';

export type OfferedMode = Exclude<EyeMaskMode, 'face-four-grid'>;

const PREVIEW_PATH = '/api/desktop/eye-mask-preview';
const FAILED = '本地处理失败';
const EYE_MASK_WORDING = { caption: '挡眼后', alt: '本地参考图处理结果', working: '正在本机识别人脸并挡眼…' };
const WORDING: Record<OfferedMode, typeof EYE_MASK_WORDING & { title: string }> = {
  classic: { ...EYE_MASK_WORDING, title: '挡眼功能1 · 本地试处理' },
  'soft-black': { ...EYE_MASK_WORDING, title: '挡眼功能2 · 柔边黑条试处理' },
  'face-eyes-mouth': {
    title: '眼睛＋嘴部 · 半透明白色细条试处理',
    caption: '眼睛和嘴部同时遮挡后（单张）',
    alt: '单张图片眼睛与嘴部半透明白色细条遮挡结果',
    working: '正在本机识别人脸并同时遮挡眼睛和嘴部…',
  },
  'rotate-ai': {
    ...EYE_MASK_WORDING,
    title: '视频参考图 · 倒转 180°＋AI 生成声明',
    caption: '倒转并添加声明后',
    working: '正在倒转参考图并添加“AI 生成”…',
  },
};

function outcomeOf(mode: OfferedMode, headers: Headers): string {
  const faces = Number(headers.get('X-Local-Face-Count'));
  if (mode === 'rotate-ai') return '参考图已倒转 180°，右下角已添加正向“AI 生成”；本次只预览，未提交视频。';
  if (mode !== 'face-eyes-mouth')
    return headers.get('X-Local-Eye-Mask') === 'processed'
      ? `本地处理完成，检测到 ${faces} 张人脸。`
      : '未检测到人脸，保留原图。';
  return faces > 0
    ? `眼睛和嘴部遮挡完成：单张图片，半透明白色细条保留 5% 原图；检测到 ${faces} 张人脸，保持原图构图。`
    : '未检测到人脸，保留原图，不添加遮罩。';
}

function openTrial(admin: AdminConsole, wording: { title: string; caption: string; alt: string }, message: Message, file?: File) {
  const closed = new AbortController();
  const trial = { message, original: file ? URL.createObjectURL(file) : '', result: '', signal: closed.signal };
  const figure = (address: string, caption: string, alt: string) => (
    <figure>
      <div>{address && <img src={address} alt={alt} />}</div>
      <figcaption class="hint">{caption}</figcaption>
    </figure>
  );
  openConsoleDialog(admin, {
    id: 'localEyeMaskDialog',
    class: 'wide',
    unsaved: false,
    content: () => ({
      title: wording.title,
      line: '图片只在本机处理，不上传、不生成视频。',
      body: (
        <>
          <StatusLine message={trial.message} />
          <div class="mask-trial" hidden={!file}>
            {figure(trial.original, '原图', '原始图片')}
            {figure(trial.result, wording.caption, wording.alt)}
          </div>
        </>
      ),
    }),
    onClose() {
      closed.abort();
      URL.revokeObjectURL(trial.original);
      URL.revokeObjectURL(trial.result);
    },
  });
  return trial;
}

async function tryMode(admin: AdminConsole, mode: OfferedMode, file: File): Promise<void> {
  const trial = openTrial(admin, WORDING[mode], { text: WORDING[mode].working }, file);
  const body = new FormData();
  body.set('file', file);
  body.set('mode', mode);
  try {
    const reply = await fetch(PREVIEW_PATH, { method: 'POST', body, signal: trial.signal });
    if (!reply.ok) throw new Failure(messageInReply(await reply.json().catch(() => null)));
    const picture = await reply.blob();
    trial.signal.throwIfAborted();
    trial.result = URL.createObjectURL(picture);
    trial.message = { text: outcomeOf(mode, reply.headers) };
  } catch (error) {
    trial.message = failed(withUserMessage(error), FAILED);
  }
  admin.redraw();
}

export function MaskTrialButton({ admin, mode, disabled }: { admin: AdminConsole; mode: OfferedMode; disabled: boolean }): VNode {
  const [asking, setAsking] = useState(false);
  const begin = async (openChoice: () => void) => {
    setAsking(true);
    const able = await request<{ localOnly?: boolean; modes?: string[] }>(PREVIEW_PATH).catch(() => undefined);
    setAsking(false);
    if (able?.localOnly === true && (mode === 'classic' || able.modes?.includes(mode))) return openChoice();
    const wording = { title: '本地挡眼试处理', caption: '挡眼后', alt: '本地挡眼结果' };
    openTrial(admin, wording, failed('当前窗口尚未加载此参考图处理方式，请更新并重新启动客户端。'));
  };
  return (
    <FileButton
      id="localEyeMaskPreviewBtn"
      label="选择试处理图片"
      accept="image/jpeg,image/png,image/webp"
      disabled={disabled}
      busy={asking}
      onPress={openChoice => admin.attempt(() => begin(openChoice))}
      onFile={file => tryMode(admin, mode, file)}
    >
      本地试处理
    </FileButton>
  );
}
