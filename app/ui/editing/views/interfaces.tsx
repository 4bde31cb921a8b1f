// The view for the addresses, models and keys of the account's two AI services: picture analysis and transcription.
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { SecretField } from '../../kit/design/secret-field.tsx';
import { INTERFACE_KINDS, type InterfaceKind, type StatusLine } from '../analysis/ai-settings.ts';
import { StepLinks, type PageProps } from './parts.tsx';

/**
 * Used in both the example text and the placeholder, so the two can't disagree.
 */
const CHAT_ADDRESS = 'https://api.openai.com/v1/chat/completions';

/**
 * The fixed texts for each kind of interface. idPart goes into the element ids, so "AI" gives
 * autoEditAIEndpoint, autoEditTestAI and autoEditAITestMessage; changing it renames them all. The
 * address and model are only placeholders and are never sent as values.
 */
const GROUPS = {
  vision: {
    idPart: 'AI',
    title: '画面分析 · 多模态接口',
    example: `OpenAI 示例：模型 gpt-5.6（或 gpt-5.6-sol），地址 ${CHAT_ADDRESS}`,
    address: CHAT_ADDRESS,
    model: '例如：gpt-5.6',
    help: '需支持图片输入。抽帧分析仅标记疑似穿模，仍需人工复核。',
  },
  transcription: {
    idPart: 'ASR',
    title: '字幕转录 · 音频接口',
    example:
      '兼容模型：whisper-1、distil-whisper、FunAudioLLM/SenseVoiceSmall；地址如 https://api.example.com/v1/audio/transcriptions',
    address: 'https://api.openai.com/v1/audio/transcriptions',
    model: '填写服务商提供的语音模型名',
    help: '接口需支持 verbose_json 与分段时间戳。',
  },
};

/**
 * The keys must match the outcomes a StatusLine can have.
 */
const LINE_LOOKS = { ok: 'right-text', fail: 'wrong-text' };

/**
 * A line without an outcome gets no look of its own. The paragraph is rendered even when its text
 * is empty, and its status role lets screen readers announce text that arrives later.
 */
function Status({ id, line }: { id: string; line: StatusLine }): VNode {
  return (
    <p id={id} class={line.outcome && LINE_LOOKS[line.outcome]} role="status">
      {line.text}
    </p>
  );
}

/**
 * One card serves both kinds: kind picks the texts from GROUPS, the values from ai.fields and the
 * status line from ai.lines. The inputs keep no state of their own; what is typed goes to ai.type,
 * and the value shown is read back from ai.fields.
 */
function Group({ page: { shell, ai }, kind }: PageProps & { kind: InterfaceKind }): VNode {
  const group = GROUPS[kind];
  const fields = ai.fields[kind];
  const disabled = shell.locked();
  // The name picks the value to show and also becomes the key of the change. field('model') shows
  // fields.model and sends { model: text }, so the address and the key aren't part of that update.
  const field = (name: 'endpoint' | 'model') => ({
    class: 'input',
    value: fields[name],
    spellcheck: false,
    disabled,
    onInput: (event: { currentTarget: HTMLInputElement }) => ai.type(kind, { [name]: event.currentTarget.value }),
  });
  // The key field shows only what ai.fields holds. The stored configuration contributes just its
  // keyConfigured flag, which chooses the placeholder telling the user that a blank field keeps
  // the saved key.
  return (
    <section class="card">
      <h2>{group.title}</h2>
      <p class="hint">{group.example}</p>
      <Field label="完整接口地址">
        <input id={`autoEdit${group.idPart}Endpoint`} type="url" placeholder={group.address} {...field('endpoint')} />
      </Field>
      <Field label="模型名称">
        <input id={`autoEdit${group.idPart}Model`} type="text" placeholder={group.model} {...field('model')} />
      </Field>
      <SecretField
        id={`autoEdit${group.idPart}Key`}
        label="API Key"
        value={fields.apiKey}
        placeholder={ai.config()[kind]?.keyConfigured ? '已加密保存；留空保留原密钥' : '输入 API Key'}
        disabled={disabled}
        onInput={apiKey => ai.type(kind, { apiKey })}
      />
      <div class="row">
        <Button id={`autoEditTest${group.idPart}`} disabled={disabled} onClick={() => void ai.testConfig(kind)}>
          测试连通
        </Button>
        <Status id={`autoEdit${group.idPart}TestMessage`} line={ai.lines[kind]} />
      </div>
      <p class="hint">{group.help}</p>
    </section>
  );
}

/**
 * Testing is done for one kind at a time and reported in its card, while saving takes no kind and
 * reports on the shared ai.lines.config. The argument of saveConfig tells the two footer buttons
 * apart: false saves and true deletes.
 */
export function InterfacesView({ page }: PageProps): VNode {
  const { shell, ai } = page;
  return (
    <>
      <div class="interfaces">
        <header>
          <p>分别配置画面分析和字幕转录接口。同一 OpenAI API Key 可在两个栏中分别填写。</p>
          <p class="hint">只配置 GPT-5.6 还不足以完成本工作流的字幕转录；音频接口需单独支持 verbose_json 与分段时间戳。</p>
        </header>
        {INTERFACE_KINDS.map(kind => (
          <Group key={kind} page={page} kind={kind} />
        ))}
        <div class="hint">
          <p>第三方网关请填写其提供的真实模型名和接口地址，分别确认图片输入与分段时间戳支持。</p>
          <p>分集、转场、水印、配乐混音与导出在本机执行，无需另外接入视频生成模型。</p>
        </div>
        <footer>
          <div class="row">
            <Button id="autoEditSaveAI" kind="primary" disabled={shell.locked()} onClick={() => void ai.saveConfig(false)}>
              保存到当前账号
            </Button>
            <Button
              id="autoEditDeleteAI"
              kind="quiet"
              class="removes"
              disabled={shell.locked()}
              onClick={() => void ai.saveConfig(true)}
            >
              删除已保存的 AI 配置
            </Button>
            <Status id="autoEditConfigMessage" line={ai.lines.config} />
          </div>
          <p class="hint">配置加密保存到当前登录账号；已保存的密钥留空即可保留。未登录时请先返回首页登录，本地编剪仍可使用。</p>
        </footer>
      </div>
      <StepLinks before={['export', '返回导出成片']} next={['materials', '返回素材与分析 →']} />
    </>
  );
}
