// The fourth step of automatic editing: the export settings, the export itself, and the exported episodes.
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import type { EditOutput } from '../export/outputs.ts';
import { isKept } from '../page/project.ts';
import { clock } from '../plan/clock.ts';
import { Heading, Mounted, megabytes, StepLinks, type PageProps, Usage, Warning } from './parts.tsx';
import { ChoiceSetting, FlagSetting } from './setting-controls.tsx';

/**
 * Builds the settings form and the button that runs the export. That one button both starts and
 * cancels: each click makes the same outputs.exportEpisodes() call, so telling the two apart is
 * left to outputs, and only the label and look change here. settings.resetPreferences is handed
 * over as a bare reference, so it has to work without being called on its object.
 */
function ExportSettings({ page }: PageProps): VNode {
  const { shell, outputs, settings } = page;
  const { job, plan } = shell.state;
  // With no job at all the optional chaining gives undefined, which counts as not exporting. A job
  // of another kind, such as an analysis, also gives false.
  const isExporting = job?.kind === 'export';
  // A running export is tested first, so the button stays usable for cancelling even when the
  // shell is locked. Otherwise a plan with at least one kept segment is needed: three segments
  // with none kept give false, and a missing plan gives undefined, which disables the button as
  // well.
  const canRun = isExporting || (!shell.locked() && plan?.segments.some(isKept));
  return (
    <div class="pane form">
      <Heading title="导出设置" />
      <div class="stack">
        <div class="two">
          <ChoiceSetting
            page={page}
            id="autoEditFormat"
            label="文件格式"
            choices={[
              ['mp4', 'MP4'],
              ['webm', 'WebM'],
            ]}
          />
          <ChoiceSetting
            page={page}
            id="autoEditRatio"
            label="画面比例"
            choices={[
              ['source', '跟随首段源比例'],
              ['16:9', '16:9 横屏'],
              ['9:16', '9:16 竖屏'],
              ['1:1', '1:1 方形'],
            ]}
          />
        </div>
        <Usage>
          <p class="hint">
            保留源尺寸，按源帧率和高码率导出；不再固定缩到720p。混合比例会留边。字幕、配乐和转场需要重新编码，无法保证完全无损；浏览器不支持源规格时会报错。
          </p>
        </Usage>
      </div>
      <FlagSetting page={page} id="autoEditMute" label="全静音导出" note="同时移除原声、配乐与转场音效，保留字幕与画面文字" />
      <div class="row ruled spread">
        <FlagSetting page={page} id="autoEditRemember" label="记住我的常用设置" note="按账号保存在本浏览器，可随时重置" />
        <Button id="autoEditResetPrefs" kind="quiet" size="s" disabled={shell.locked()} onClick={settings.resetPreferences}>
          重置常用设置
        </Button>
      </div>
      <footer class="pay">
        <div>
          <h3>先选文件夹，生成后自动保存</h3>
          <p class="hint">
            请用桌面新版Chrome或Edge。视频和SRT逐集写入新的子文件夹，无需再次下载。合成仍按播放速度进行，请保持页面在前台；关闭或刷新后需重新导入。
          </p>
          <p class="hint">请选择自己建立的文件夹，例如“视频”里新建的一个；浏览器不允许直接存入桌面、文稿或下载文件夹。</p>
        </div>
        <Button
          id="autoEditRun"
          kind={isExporting ? undefined : 'primary'}
          size="l"
          disabled={!canRun}
          onClick={() => void outputs.exportEpisodes()}
        >
          {isExporting ? '取消导出' : '选择文件夹并导出'}
        </Button>
        <p class="hint">前两集使用手动钩子时，请先在剪辑页确认结尾。</p>
      </footer>
    </div>
  );
}

/**
 * The index must be the output's position in outputs.list, because the preview button passes it to
 * showOutput, while ticking and deleting go by id. Results keeps this true by mapping the whole
 * list without filtering or sorting it first.
 */
function OutputRow({ page: { shell, outputs }, output, index }: PageProps & { output: EditOutput; index: number }): VNode {
  const { id, name, saveError, savedPath, width, height } = output;
  // Shared by the row's buttons, and its disabled value also serves the checkbox. "as const" keeps
  // 'quiet' and 's' as literal types, which would otherwise widen to string. The download links
  // don't take these props, so they can still be used while the shell is locked.
  const quiet = { kind: 'quiet', size: 's', disabled: shell.locked() } as const;
  // Deletes one row by way of the selection, since deleteSelectedOutputs takes no id. The row has
  // to be made the selection first; in the other order, the rows ticked at that moment would be
  // the ones deleted.
  const remove = () => {
    outputs.selectOnly(id);
    outputs.deleteSelectedOutputs();
  };
  // "|| undefined" drops data-selected from an unselected row, because the attribute would
  // otherwise be written as "false" and still match a plain attribute selector. The size is shown
  // only when both sides are above zero. A save error takes precedence over the saved path, and
  // with neither the row reads as waiting. Warnings pass through a Set because their text is also
  // their key: "a", "b", "a" becomes two rows.
  return (
    <li class="card output" data-selected={outputs.selectedOutputs.has(id) || undefined}>
      <Checkbox
        label={`选择 ${name}`}
        checked={outputs.selectedOutputs.has(id)}
        disabled={quiet.disabled}
        onChange={on => outputs.select(id, on)}
      />
      <p class="row">
        <b>{name}</b>
        <span class="facts number">
          <span>{`${clock(output.duration)} · ${megabytes(output.size)}`}</span>
          {width > 0 && height > 0 && <span>{`${width} × ${height}`}</span>}
        </span>
      </p>
      <span class="acts">
        <Button {...quiet} onClick={() => outputs.showOutput(index)}>
          预览
        </Button>
        <a class="btn quiet s" href={output.url} download={output.filename}>
          另存视频
        </a>
        {output.srtUrl && (
          <a class="btn quiet s" href={output.srtUrl} download={`${name}.srt`}>
            字幕 SRT
          </a>
        )}
        <Button {...quiet} onClick={() => outputs.selectOnly(id)}>
          仅选此项
        </Button>
        <Button {...quiet} class="removes" onClick={remove}>
          删除
        </Button>
      </span>
      <p class={saveError ? 'saved hint wrong-text' : 'saved hint'}>
        {saveError || (savedPath ? `已保存：${savedPath}` : '待保存')}
      </p>
      {[...new Set(output.warnings)].map(warning => (
        <Warning key={warning} text={warning} />
      ))}
    </li>
  );
}

/**
 * Lists the exported episodes with the actions on them. The empty notice and the player block are
 * both rendered, and "hidden" switches between them on whether shown is null, so the player's
 * element keeps its place here even when there is nothing to play.
 */
function Results({ page }: PageProps): VNode {
  const { shell, outputs } = page;
  const { list, shown } = outputs;
  // With no outputs the four header buttons are hidden, not merely disabled.
  const onAll = { size: 's', hidden: !list.length, disabled: shell.locked() } as const;
  // The spread has to come before disabled, or the plain lock test would replace the one that also
  // asks for a selection. With four outputs and none ticked, "select all" works and the other
  // three buttons are disabled.
  const onSelected = { ...onAll, disabled: shell.locked() || !outputs.selectedOutputs.size };
  return (
    <section class="results">
      <header class="head">
        <h2>导出结果</h2>
        <Button {...onAll} id="autoEditSelectAllOutputs" kind="quiet" onClick={() => outputs.toggleAll()}>
          {outputs.allSelected() ? '取消全选' : '全选'}
        </Button>
        <Button
          {...onSelected}
          id="autoEditDeleteOutputs"
          kind="quiet"
          class="removes"
          onClick={() => outputs.deleteSelectedOutputs()}
        >
          删除
        </Button>
        <Button {...onSelected} id="autoEditSaveOutputs" onClick={() => void outputs.saveSelectedOutputs()}>
          选择文件夹保存
        </Button>
        <Button {...onSelected} id="autoEditJianyingOutputs" onClick={() => void outputs.sendOutputsToJianying()}>
          剪辑成片送入剪映
        </Button>
      </header>
      <div class="blank" id="autoEditResultEmpty" hidden={shown !== null}>
        <div class="viewfinder">
          <p>确认方案后按集导出，完成的成片会列在这里。</p>
        </div>
      </div>
      <div class="shown" hidden={!shown}>
        <Mounted element={outputs.player} />
        <div class="row">
          <p class="hint">
            勾选成片后，可保存文件或点击「剪辑成片送入剪映」。成片中的配乐、效果与烧录字幕已合并；如需逐镜编辑，请在第 6
            步点击「原始镜头导出剪映」，可选择已生成镜头或当前剪辑区原始素材。剪映新版本兼容性待验证，草稿包同时保留视频素材。
          </p>
          <a class="btn s" id="autoEditDownload" href={shown?.url} download={shown?.filename}>
            {shown ? `下载 ${shown.filename}` : '下载当前成片'}
          </a>
        </div>
      </div>
      <ol class="outputs" id="autoEditOutputs" aria-label="按集导出的成片">
        {list.map((output, index) => (
          <OutputRow key={output.id} page={page} output={output} index={index} />
        ))}
      </ol>
    </section>
  );
}

/**
 * The settings and the results get the same page object and don't pass anything to each other;
 * what one changes reaches the other through page.
 */
export function ExportView({ page }: PageProps): VNode {
  return (
    <>
      <div class="dock">
        <ExportSettings page={page} />
      </div>
      <Results page={page} />
      <StepLinks before={['edit', '第3步：分集与切点']} next={['settings', 'AI 接口设置 →']} />
    </>
  );
}
