// One record in full: what was submitted, what the model was asked, and what came back.
import type { ComponentChildren, VNode } from 'preact';
import { messageOf } from '../../../rules/failure.ts';
import { objectOf } from '../../../rules/records.ts';
import { decodeBytes, type PackageFile } from '../../../rules/skill-package.ts';
import { Button } from '../../kit/design/button.tsx';
import type { OpenDialog } from '../../kit/design/dialog.tsx';
import { downloadSkill } from '../../kit/skills/download.ts';
import { localTime } from '../../kit/times.ts';
import { failed } from '../forms/controls.tsx';
import type { AdminConsole } from '../frame/console.ts';
import { Fold, type Message, openConsoleDialog, StatusLine } from '../frame/parts.tsx';
import {
  actionLabel,
  type CreativeActivityDetail,
  type CreativeActivityRecord,
  readActivity,
  type SkillAsset,
  stateLabel,
} from './records.ts';

/**
 * Opens a dialog for one record and fills it with everything the server holds about it.
 * openActivityDetail shows the dialog at once with a status line, then reads the detail; contentOf
 * turns the reply into the body blocks and the buttons below. Those reach back into the dialog
 * only through the Actions object, whose file views and download errors are appended under the
 * record. Closing the dialog aborts the read.
 */
const READ_LIMIT_MS = 60_000;
/**
 * Compared with the decoded size, and a file of exactly 1,048,576 bytes is still shown. The
 * message in fileText names the same limit, so change both together.
 */
const SHOWN_FILE_BYTES = 1024 * 1024;
/** A prompt that only refers to a shared Skill: it holds none of the Skill's text. */
const SITE_SKILL = /^【本站Skill(?:预览)?:[\w-]{1,100}:[1-9]\d*】$/;

const asText = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value, null, 2));
/**
 * Turns anything but a string into undefined, so that ?? moves on to the next source; an empty
 * string is kept.
 */
const textIn = (value: unknown) => (typeof value === 'string' ? value : undefined);

/**
 * Draws nothing for null or undefined, which lets callers pass optional fields unchecked. An empty
 * string, 0 or false still gets a fold.
 */
function Block({ title, value, closed }: { title: string; value: unknown; closed?: boolean }): VNode | null {
  if (value === undefined || value === null) return null;
  return (
    <Fold title={title} open={!closed}>
      <pre>{asText(value)}</pre>
    </Fold>
  );
}

/**
 * Gives the text of a file, or a sentence saying why it isn't shown. decodeBytes runs outside the
 * try, so an error from it reaches the caller, and showFile displays it.
 */
function fileText({ data }: PackageFile): string {
  const binary = '二进制文件，请下载文件包查看。';
  const bytes = decodeBytes(data);
  if (bytes.length > SHOWN_FILE_BYTES) return '文件超过 1 MiB，请下载文件包查看。';
  try {
    // With fatal set, bytes that aren't valid UTF-8 throw instead of turning into replacement
    // characters. NUL is valid UTF-8, so it needs the separate check on the next line.
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
    return text.includes('\0') ? binary : text;
  } catch {
    return binary;
  }
}

function Facts({ record }: { record: CreativeActivityRecord }): VNode {
  const facts = {
    账号: record.loginName || record.username,
    功能: actionLabel(record.action),
    状态: stateLabel(record.status),
    时间: localTime(record.created_at),
    项目: record.project_id || '—',
    原请求: record.request_id || '—',
  };
  return (
    <dl class="activity-facts">
      {Object.entries(facts).map(([name, value]) => (
        <div key={name}>
          <dt class="label">{name}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}

interface Actions {
  download(asset: SkillAsset): unknown;
  showFile(file: PackageFile): void;
}

/**
 * One Skill that the request used. A prompt like 【本站Skill:abc:2】 is a mere reference, so it gets
 * no download button. A missing prompt is tested as an empty string, doesn't match, and keeps the
 * button.
 */
function usedSkill(asset: SkillAsset, index: number, { download }: Actions): VNode {
  const { name, id, prompt, skillNote, skillPackage } = asset;
  return (
    <div class="admin-group" key={index}>
      <Block title={`${name} · ${id}`} value={prompt} />
      <Block title="备注" value={skillNote} closed />
      <Block title="文件清单" value={skillPackage?.files.map(file => file.path)} closed />
      {!SITE_SKILL.test(prompt ?? '') && (
        <div>
          <Button onClick={() => download({ name, prompt, skillPackage })}>下载 {name}</Button>
        </div>
      )}
    </div>
  );
}

/**
 * The Skill that the record itself is about. Fields other than the prompt and the package fall
 * into rest and are shown as JSON, so a new field appears there without a change here.
 */
const savedSkill = ({ prompt, skillPackage, ...rest }: SkillAsset, { showFile }: Actions): VNode => (
  <>
    <Block title="SKILL / 文字正文" value={prompt} />
    <Block title="版本与配置" value={rest} closed />
    {skillPackage && (
      <div class="tools">
        <span class="label">文件包 · {skillPackage.files.length} 个文件</span>
        {skillPackage.files.map(file => (
          <Button key={file.path} size="s" onClick={() => showFile(file)}>
            {file.path}
          </Button>
        ))}
      </div>
    )}
  </>
);

function contentOf(detail: CreativeActivityDetail, actions: Actions): { blocks: VNode; buttons: VNode } {
  const { record, receipt } = detail;
  // The rest pattern gathers the fields not named here, of which only result is used below. A null
  // or absent snapshot becomes an empty object, so the names are simply undefined.
  const { note, assets, asset, input, scriptText, document, configuration, attempts, ...snapshot } = detail.snapshot ?? {};
  // The snapshot's result wins; the receipt's stands in when that is null or absent.
  const result = snapshot.result ?? receipt?.result;
  const savedScript = textIn(scriptText) ?? textIn(document?.text);
  // Picks the script to download: the generated one, then the submitted text, then the saved one.
  // The || also skips empty strings, so an empty generated script gives way to the submitted text.
  const script = objectOf(result).script || input?.text || savedScript;
  // The ending joins the title to form the name, so a record titled A gives A-剧本. Values that
  // aren't strings are saved as indented JSON.
  const download = (ending: string, value: unknown) => actions.download({ name: record.title + ending, prompt: asText(value) });
  // Parts the record lacks drop out. The document is shown as raw workflow data only when no saved
  // script was found, and the hint about missing model requests appears only for records whose
  // source is server.
  const blocks = (
    <>
      <Facts record={record} />
      <Block title="失败原因" value={record.error} />
      {note && <p class="muted">{note}</p>}
      {assets?.map((used, index) => usedSkill(used, index, actions))}
      {asset && savedSkill(asset, actions)}
      <Block title="提交的原文 / 剧本" value={input?.text ?? input?.script} />
      <Block title="用户提示词" value={input?.instructions ?? input?.prefix} />
      <Block title="已保存的剧本" value={savedScript} />
      {savedScript === undefined && <Block title="工作流数据（非剧本）" value={document} closed />}
      <Block title="生成剧本" value={objectOf(result).script} />
      <Block title="返回结果" value={result} closed />
      <Block
        title="原请求服务端回执"
        value={
          receipt && {
            状态: stateLabel(receipt.status),
            HTTP状态: receipt.response_status,
            更新时间: receipt.updated_at,
            结果: receipt.result,
          }
        }
        closed
      />
      <Block title="当次全部提交参数" value={input} closed />
      <Block title="当次接口 / 模型配置（密钥隐藏）" value={configuration} closed />
      {attempts?.map((attempt, index) => (
        <Block key={index} title={`实际模型请求 ${index + 1} · 完整提示词与参数`} value={attempt} />
      ))}
      {!attempts?.length && record.source === 'server' && <p class="hint">此记录未发出新的模型请求，或实际请求快照未保存。</p>}
    </>
  );
  // The last button is there for every record and saves the whole detail, including fields that no
  // block shows.
  const buttons = (
    <>
      {asset && (
        <Button onClick={() => actions.download(asset)}>{asset.skillPackage ? '下载完整 SKILL 文件包' : '下载正文'}</Button>
      )}
      {Boolean(script) && <Button onClick={() => download('-剧本', script)}>下载剧本</Button>}
      <Button onClick={() => download('-记录', detail)}>下载完整记录</Button>
    </>
  );
  return { blocks, buttons };
}

export function openActivityDetail(admin: AdminConsole, view: string, record: CreativeActivityRecord): OpenDialog {
  const closed = new AbortController();
  /** Opened files and messages about failed downloads, shown below the record. */
  const appended: ComponentChildren[] = [];
  // Stays undefined until the read succeeds; meanwhile the body shows status, which also carries a
  // failure of the read.
  let shown: ReturnType<typeof contentOf> | undefined;
  let status: Message = { text: '正在读取完整内容…' };

  // Uses dialog, which is declared further down. That works because append runs only from buttons,
  // and those are drawn after the reply has come.
  function append(child: VNode): void {
    appended.push(child);
    admin.redraw();
    // Put off to a microtask so that the redraw is asked for before the last child is looked up;
    // nearest scrolls no further than needed.
    queueMicrotask(() => dialog.element.querySelector('.dialog-scroll > :last-child')?.scrollIntoView({ block: 'nearest' }));
  }

  const actions: Actions = {
    // A failed download ends as a line in the dialog instead of a rejected promise, since the
    // click handlers ignore the result.
    download: ({ name = '', prompt = '', version, skillPackage }) =>
      downloadSkill({ name, content: prompt, version, skillPackage }).catch(error =>
        append(<StatusLine message={failed(`下载失败：${messageOf(error)}`)} />),
      ),
    showFile(file) {
      try {
        append(<Block title={file.path} value={fileText(file)} />);
      } catch (error) {
        append(<Block title="查看失败" value={messageOf(error)} />);
      }
    },
  };

  async function read(): Promise<void> {
    try {
      // The blocks are built once, inside the try, so an error while building them is reported
      // like a failed read.
      shown = contentOf(
        await readActivity<CreativeActivityDetail>({ view, id: record.id }, READ_LIMIT_MS, closed.signal),
        actions,
      );
    } catch (error) {
      status = failed(error);
    }
    admin.redraw();
  }

  const dialog = openConsoleDialog(admin, {
    id: 'creativeActivityDialog',
    class: 'wide activity-detail',
    unsaved: false,
    // A function, so each drawing picks up the present shown, status and appended. The copy of
    // appended keeps the drawn children apart from the array that append goes on changing.
    content: () => ({
      title: record.title || '创作记录详情',
      body: (
        <>
          <div class="dialog-scroll">
            {shown?.blocks ?? <StatusLine message={status} />}
            {[...appended]}
          </div>
          <div class="actions">{shown?.buttons}</div>
        </>
      ),
    }),
    onClose: () => closed.abort(),
  });
  dialog.element.setAttribute('aria-label', '创作记录详情');
  // Not awaited, so the caller gets the dialog while the read is running; read catches its own
  // errors.
  void read();
  return dialog;
}
