/*
 * Lets the signed-in user pick a model and its parameters, shows the price facts and a curl
 * command to copy, and checks a pasted key against the site. QuickStart reads the account first
 * and then its models, and keeps the picked values as text. The model, the facts and the command
 * are worked out from them again on each render. KeyTest shares one mutable Reading object with
 * it, so that a refresh during a check makes the result of that check void.
 */
import type { VNode } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { failed, MessageLine, NO_MESSAGE } from '../kit/account/account-page.tsx';
import { copyText } from '../kit/copy.ts';
import { Button } from '../kit/design/button.tsx';
import { Field } from '../kit/design/field.tsx';
import { Icon } from '../kit/design/icon.tsx';
import { SecretField } from '../kit/design/secret-field.tsx';
import { Select } from '../kit/design/select.tsx';
import { localClock } from '../kit/times.ts';
import { isUnanswered, readCatalog, signedInAccount, testKey } from './account.ts';
import { type CatalogEntry, curlExample, examplePayload, modelFacts } from './examples.ts';
import { ClientLink } from './parts.tsx';

/** `epoch` goes up each time the models are read. Results that belong to an earlier reading are ignored. */
interface Reading {
  /**
   * Raised before the first await of a load, so a key check that is still running is out of date
   * at once.
   */
  epoch: number;
  /**
   * Empty until the first account answer, then kept through a refresh until the next one.
   */
  owner: string;
}

const firstChoice = (model?: CatalogEntry) => ({
  id: model?.id ?? '',
  resolution: model?.resolutions[0]?.value ?? '',
  duration: String(model?.durations[0] ?? ''),
  ratio: model?.ratios[0] ?? '',
});

/**
 * An empty string stands for an incomplete choice. QuickStart then shows a hint and disables the
 * copy button.
 */
function exampleOf(model: CatalogEntry | undefined, { resolution, duration, ratio }: ReturnType<typeof firstChoice>): string {
  try {
    return curlExample(location.origin, examplePayload(model, resolution, duration, ratio));
  } catch {
    return '';
  }
}

function KeyTest({ reading, model }: { reading: Reading; model: string }): VNode {
  const [key, setKey] = useState('');
  const [busy, setBusy] = useState(false);
  const [message, setMessage] = useState(NO_MESSAGE);
  // testKey asks for the model through a function, possibly after later renders. The ref gives it
  // the current choice instead of the one from when the check began.
  const chosen = useRef(model);
  chosen.current = model;

  async function run(): Promise<void> {
    // Only the field is emptied; key in this call still holds the pasted text for the lines below.
    setKey('');
    if (!key.trim()) return setMessage(failed('请先粘贴已有 API Key'));
    // Copied now because load changes the shared object while the check waits.
    const { epoch, owner } = reading;
    setBusy(true);
    setMessage({ text: '正在检查…' });
    // Both handlers turn the result into a message, so a failed check also reaches the lines below
    // and busy is cleared.
    const outcome = await testKey(key.trim(), { owner, model: () => chosen.current }).then(
      text => ({ text, kind: 'ok' as const }),
      error => failed(isUnanswered(error) ? '网络或读取异常，请检查连接后重试；未提交生成。' : error),
    );
    setMessage(epoch === reading.epoch ? outcome : NO_MESSAGE);
    setBusy(false);
  }

  return (
    <details class="fold">
      <summary>
        <Icon name="chevron-right" />
        不扣费接入检查
      </summary>
      <div class="account-section">
        <p class="hint">仅向当前站点读取模型与余额，不上传素材、不创建视频。Key 仅用于本次检查，不保存、不放进复制示例。</p>
        <div class="api-pickers" data-unsaved="false">
          <Field label="接口地址">
            <input id="apiCheckOrigin" class="input" readOnly value={location.origin} />
          </Field>
          <SecretField id="apiCheckKey" label="API Key" placeholder="粘贴已有 API Key" value={key} onInput={setKey} />
          <Button id="apiCheckRun" busy={busy} onClick={() => void run()}>
            检查连接、Key、模型与余额
          </Button>
        </div>
        <MessageLine id="apiCheckStatus" message={message} />
      </div>
    </details>
  );
}

export function QuickStart(): VNode {
  // The same object on all renders: KeyTest sees changes at once, and changing it draws nothing.
  const reading = useRef<Reading>({ epoch: 0, owner: '' }).current;
  // Null while loading, which disables the refresh button and so prevents a second load. An empty
  // list means that the load failed or found no models.
  const [models, setModels] = useState<CatalogEntry[] | null>(null);
  const [choice, setChoice] = useState(firstChoice());
  const [message, setMessage] = useState(NO_MESSAGE);
  const model = models?.find(({ id }) => id === choice.id);
  const example = exampleOf(model, choice);

  async function load(): Promise<void> {
    reading.epoch++;
    setModels(null);
    setChoice(firstChoice());
    setMessage({ text: '正在读取…' });
    try {
      // The models are read for the account just confirmed, and later key checks use the same
      // owner.
      reading.owner = await signedInAccount();
      const read = await readCatalog(reading.owner);
      setModels(read);
      setChoice(firstChoice(read[0]));
      setMessage({
        text: read.length ? `已读取 ${read.length} 个模型 · ${localClock(Date.now())}` : '当前没有可用模型，请联系管理员',
      });
    } catch (error) {
      setModels([]);
      setMessage(failed(error));
    }
  }
  useEffect(() => void load(), []);

  const copy = (text: string) => () =>
    copyText(text).then(
      () => setMessage({ text: '已复制', kind: 'ok' }),
      () => setMessage(failed('复制失败，请手动选择文字复制')),
    );
  // Choices are kept as text, so numbers are converted to match value, and the unit goes only into
  // the label. A change replaces one field and leaves the others, since examplePayload accepts any
  // combination of the model's listed values.
  const picker = (label: string, id: string, field: keyof typeof choice, values: (string | number)[] = [], unit = '') => (
    <Field label={label}>
      <Select
        id={id}
        value={choice[field]}
        options={values.map(value => ({ value: String(value), label: `${value}${unit}` }))}
        onChange={value => setChoice({ ...choice, [field]: value })}
      />
    </Field>
  );
  const withoutExample = models ? '此模型缺少可用参数，请刷新或联系管理员配置。' : '请先读取并选择模型。';

  return (
    <section id="apiQuickStart" class="api-quick-start card account-section" data-api-interactive="true">
      <header>
        <div>
          <h2>接入准备</h2>
          <p class="hint">读取当前账号的模型和 API 价格，选择参数后复制调用示例。</p>
        </div>
        <Button id="apiCatalogRefresh" icon="refresh-cw" disabled={!models} onClick={() => void load()}>
          刷新模型列表
        </Button>
      </header>
      <div class="api-pickers">
        <Field label="平台模型">
          <Select
            id="apiExampleModel"
            value={choice.id}
            options={(models ?? []).map(({ id, name }) => ({ value: id, label: name === id ? id : `${name} · ${id}` }))}
            onChange={chosen => setChoice(firstChoice(models?.find(({ id }) => id === chosen)))}
          />
        </Field>
        {picker(
          '分辨率',
          'apiExampleResolution',
          'resolution',
          model?.resolutions.map(({ value }) => value),
        )}
        {picker('时长', 'apiExampleDuration', 'duration', model?.durations, ' 秒')}
        {picker('比例', 'apiExampleRatio', 'ratio', model?.ratios)}
      </div>
      <p id="apiModelFacts">
        {model && (example ? modelFacts(model, choice.resolution, Number(choice.duration)) : `调用名称：${model.id}`)}
      </p>
      <pre id="apiGeneratedRequest">{example || withoutExample}</pre>
      <div class="row">
        <Button id="apiCopyRequest" kind="primary" disabled={!example} onClick={copy(example)}>
          复制调用示例
        </Button>
        <Button id="apiCopyModel" disabled={!model} onClick={copy(choice.id)}>
          复制调用名称
        </Button>
        <MessageLine id="apiCatalogStatus" message={message} />
      </div>
      <KeyTest reading={reading} model={choice.id} />
      <p class="hint">
        <ClientLink />
        ：保存请求与任务编号、继续查询、校验下载；运行需 Node.js 22 或更新版本。
      </p>
    </section>
  );
}
