// The tab "画风管理": a list of the public art styles, and the form of the chosen one.
import './styles.css';
import type { VNode } from 'preact';
import { useRef } from 'preact/hooks';
import { messageOf } from '../../../rules/failure.ts';
import { Button } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Filter } from '../../kit/design/tabs.tsx';
import { controlsOf, failed, Group } from '../forms/controls.tsx';
import { FileButton } from '../forms/file-button.tsx';
import type { AdminConsole, ConsoleTab } from '../frame/console.ts';
import { StatusLine, submitting } from '../frame/parts.tsx';
import { PREVIEW_TYPES, PURPOSES, type Purpose, StyleLibrary } from './style-library.ts';

interface Props {
  library: StyleLibrary;
}

/**
 * Object.entries types its keys as plain strings, hence the cast. The choices appear in the order
 * in which the purposes are declared.
 */
const PURPOSE_CHOICES = Object.entries(PURPOSES).map(([value, label]) => ({ value: value as Purpose, label }));

function Basics({ library }: Props): VNode {
  const style = library.current ?? { name: '', description: '', preview: '', enabled: false };
  // The controls get the working copy itself. The edit with an empty change assigns nothing, but
  // redraws the console, and with it the unsaved mark on the form.
  const { text, check } = controlsOf({ redraw: () => library.edit({}) }, style);
  return (
    <div class="style-basics">
      <div class="admin-group">
        {text('name', '画风名称', { required: true, maxLength: 60 })}
        {text('description', '公开简介', { maxLength: 160 })}
        <div class="row">
          <span class="label">预览图</span>
          <FileButton label="预览图" accept={PREVIEW_TYPES.join(',')} onFile={file => library.setPreview(file)}>
            {style.preview ? '更换预览图' : '上传预览图'}
          </FileButton>
          <Button kind="quiet" hidden={!style.preview} onClick={() => library.edit({ preview: '' })}>
            移除图片
          </Button>
          <span class="hint one-line">
            {style.preview ? library.previewName || '已设置预览图' : '支持 PNG、JPG、WebP，最大 8 MB'}
          </span>
        </div>
        <div>{check('enabled', '向用户显示此画风')}</div>
      </div>
      <div class="style-preview">{style.preview && <img src={style.preview} alt="画风预览" />}</div>
    </div>
  );
}

function Prompt({ library }: Props): VNode {
  const { current, purpose } = library;
  const heading = `${PURPOSES[purpose]}提示词`;
  // Used in the keys of both inputs, so another style or purpose gets fresh elements, and cursor,
  // scroll position and undo history do not pass from one prompt to another.
  const item = `${current?.id} ${purpose}`;
  // Keeps the import function between the press and the arrival of the file. A ref survives the
  // redraws in between and causes none itself.
  const importFile = useRef<(file: File) => unknown>(() => {});
  const aim = (openChoice: () => void) => {
    // The target is fixed at the press, before the file chooser opens. If the operator presses
    // under the purpose base and has moved to video by the time the file arrives, the import is
    // refused with a message instead of overwriting the video prompt.
    importFile.current = library.aimImport();
    try {
      openChoice();
    } catch (error) {
      // An error while opening the chooser goes to the status line, as no import has started that
      // could report it.
      library.tell(failed(`无法打开文件选择器：${messageOf(error)}`));
    }
  };
  return (
    <div class="admin-group">
      <Filter label="配置用途" value={purpose} choices={PURPOSE_CHOICES} onChange={next => library.showPurpose(next)} />
      <div class="row">
        <h3>{heading}</h3>
        <FileButton class="end" icon="upload" label="导入提示词文件" onPress={aim} onFile={file => importFile.current(file)}>
          {current ? `导入${heading}` : '导入提示词文件'}
        </FileButton>
      </div>
      <Field key={`name ${item}`} label="提示词名称（向用户显示）">
        <input
          class="input"
          maxLength={300}
          placeholder="导入后自动填写，也可自行命名"
          value={current?.promptNames?.[purpose] ?? ''}
          onInput={event => library.editPrompt('promptNames', event.currentTarget.value)}
        />
      </Field>
      <textarea
        key={item}
        class="input"
        rows={8}
        aria-label={heading}
        value={current?.prompts[purpose] ?? ''}
        onInput={event => library.editPrompt('prompts', event.currentTarget.value)}
      />
      <p class="hint">
        导入当前分类：支持 JSON、TXT、Markdown、YAML、DOCX、PDF、ZIP、RAR
        等；可选择所有文件，先预览再确认。导入后点击“保存公共画风”才生效。
      </p>
      <p class="hint">
        {
          '生成时将纯风格与对应类型要求合并。人物构图、场景空间、道具结构分别设置。人物提取、场景提取、道具提取分别保存，前台选择默认模板时仅调用对应类型。原“资产提取”提示词保留到“人物提取”；场景、道具使用各自模板。提取模板留空时使用该类型默认规则。三类提取与网文转剧本均不叠加纯风格。网文使用管理默认时取当前画风的转换模板，自定义画风取系统默认项。'
        }
      </p>
    </div>
  );
}

function StylesView({ library }: Props): VNode {
  const { busy, current } = library;
  // Locking during an operation protects the text: a save sends a copy and then replaces the
  // working copy with the reply, so anything typed meanwhile would be lost. Saving also needs a
  // server that supports the separate extraction templates, while adding, reloading and choosing a
  // style only wait for the running operation.
  const locked = busy || !current;
  return (
    <>
      <div class="tools">
        <h2 class="styles-heading">公共画风管理</h2>
        <div class="end">
          <Button id="newStyleBtn" icon="plus" disabled={busy} onClick={() => library.create()}>
            新增画风
          </Button>
          <Button disabled={busy} onClick={() => library.reload()}>
            重新加载
          </Button>
        </div>
      </div>
      <p class="hint">
        公共画风供所有用户选择。名称、简介和预览图公开；提示词仅在服务器生成时使用。用户可在项目中另设自定义画风。
      </p>
      <div class="styles">
        <nav aria-label="画风列表">
          {library.styles.map(style => (
            <Button
              key={style.id}
              kind="quiet"
              title={style.name}
              aria-pressed={style.id === current?.id}
              disabled={busy}
              onClick={() => library.choose(style)}
            >
              <span class="one-line">{style.enabled ? style.name : `${style.name} · 已隐藏`}</span>
            </Button>
          ))}
        </nav>
        <form id="styleForm" data-unsaved={String(library.dirty)} onSubmit={submitting(() => library.save())}>
          {/* Without a style all fields are disabled, so the area itself takes the focus and can be scrolled by keyboard. */}
          <div class="admin-scroll long-form" tabIndex={current ? undefined : 0}>
            <Group disabled={locked}>
              <Basics key={current?.id} library={library} />
              <Prompt library={library} />
            </Group>
          </div>
          <div class="row">
            <Button kind="primary" type="submit" disabled={locked || !library.categorySupported}>
              保存公共画风
            </Button>
            <Button class="removes" disabled={locked} onClick={() => current && library.remove(current)}>
              删除画风
            </Button>
            <StatusLine id="styleStatus" message={library.status} />
          </div>
        </form>
      </div>
    </>
  );
}

/**
 * The library is created once per tab and lives in this closure, not in the view. Unsaved edits
 * therefore survive when the view is removed and drawn again.
 */
export function createStylesTab(admin: AdminConsole): ConsoleTab {
  const library = new StyleLibrary(admin);
  return {
    View: () => <StylesView library={library} />,
    // Choosing the tab leaves unsaved changes alone. Any other cause goes through a full reload,
    // which asks before it discards them and then reopens the same style and purpose if that style
    // still exists.
    load: cause => (cause === 'chosen' ? library.chosen() : library.reload()),
    // Clears the list and the status but not the working copy, so unsaved edits are still there
    // when the tab is next chosen, and the list is then read again.
    forget: () => library.forget(),
  };
}
