// The composer's markup, drawn once when the page starts: references and prompt above, model and price below. After that, other
// files find the controls by their ids and change them.
import './composer.css';
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';

/**
 * The picker for pictures also takes text documents. The endings are listed besides text/plain
 * because files such as .srt or .lrc often have another type or none, and would be greyed out. The
 * list only guides the file dialog: a user can still choose something else, so the code that
 * receives the files can't rely on it.
 */
const IMAGE_TYPES = 'image/*,text/plain,.txt,.md,.markdown,.csv,.json,.log,.srt,.vtt,.lrc';
/**
 * The editor is a div, which has no placeholder attribute, so this text goes into a data
 * attribute.
 */
const PLACEHOLDER = '描述画面、人物动作与镜头语言… 输入 @ 引用图片、音频或视频，也可以直接拖入文本文档。';

/**
 * Each of the three upload buttons is followed by its own hidden file input. Nothing in the markup
 * connects the two, so a script has to open the input by its id. Sound and video start disabled,
 * and their titles tell the user to choose a model that supports them first.
 */
function Uploads(): VNode {
  return (
    <div class="uploads">
      <Button kind="quiet" size="s" icon="image" id="uploadBtn">
        参考图片
      </Button>
      <input type="file" id="fileInput" accept={IMAGE_TYPES} multiple hidden />
      <Button kind="quiet" size="s" icon="music" id="uploadAudioBtn" disabled title="请选择支持参考音频的模型后上传">
        参考音频
      </Button>
      <input type="file" id="audioFileInput" accept="audio/*,.mp3,.wav,.m4a,.aac,.ogg,.flac" multiple hidden />
      <Button kind="quiet" size="s" icon="film" id="uploadVideoBtn" disabled title="请选择支持参考视频的模型后上传">
        参考视频
      </Button>
      <input type="file" id="videoFileInput" accept="video/*,.mp4,.webm,.mov,.m4v" multiple hidden />
      <Button kind="quiet" size="s" icon="layers" id="batchRunnerBtn">
        批量挂机
      </Button>
    </div>
  );
}

/**
 * The first values describe an empty composer: the count says 0 and the list has the class
 * "empty". Whoever fills the list must update both. Sounds and videos go into a separate list
 * outside the drop zone, where aria-live announces them as they come and go.
 */
function References(): VNode {
  return (
    <>
      <div id="dropZone" role="group" aria-label="上传参考图片">
        <p class="row label">
          <span>参考图片</span>
          <span class="number" id="imageCount">
            0 张
          </span>
        </p>
        <div class="shelf">
          <div id="imageList" class="empty" />
          <button type="button" class="add" id="studioUploadPrompt" title="点击上传参考图片，或拖拽到这里">
            <Icon name="plus" />
            <span>
              拖入
              <br />
              参考素材
            </span>
          </button>
        </div>
      </div>
      <div class="clips" id="referenceMediaList" role="group" aria-label="参考素材" aria-live="polite" />
    </>
  );
}

/**
 * The prompt is an editable div because a textarea can't hold the reference tags, which are
 * elements. "plaintext-only" keeps the formatting of pasted text out, and the role and aria
 * attributes present the div as a text box with several lines. The fixed content is plain text, so
 * a textarea is enough; it stays in the page while the details are closed, and its value can be
 * read then too.
 */
function Prompt(): VNode {
  return (
    <>
      <div class="row prompt-head">
        <span class="label" id="studioPromptLabel">
          提示词
        </span>
        <Button kind="quiet" size="s" class="removes end" id="clearAllBtn">
          清空内容
        </Button>
      </div>
      <div class="input prompt">
        <div
          id="editor"
          contentEditable="plaintext-only"
          tabIndex={0}
          role="textbox"
          aria-multiline="true"
          aria-labelledby="studioPromptLabel"
          spellcheck={false}
          data-placeholder={PLACEHOLDER}
        />
        <details>
          <summary>
            <span>固定内容</span>
            <span class="muted">每次生成自动附加 · 展开编辑</span>
          </summary>
          <textarea
            id="fixedPromptInput"
            rows={3}
            spellcheck={false}
            aria-label="固定内容"
            placeholder="输入每次生成都要附加的固定内容"
          />
        </details>
      </div>
    </>
  );
}

/**
 * Model and resolution start disabled with one option whose value is empty, and ratio and duration
 * start without options, so reading any of them before they are filled gives an empty string. The
 * count is fixed at 1 to 4 and starts at 1; its options have no value attribute, so the select
 * returns their text, for example "3".
 */
function Payment(): VNode {
  return (
    <section class="pay" aria-label="视频参数">
      <div class="model">
        <div class="field">
          <label for="derodoModel">选择模型</label>
          {/* For screen readers only. The fields and the costs below already show the same. */}
          <span class="only-read">
            当前规格：<span id="modelResolutionValue">未选择</span> 价格 <output id="selectedModelPrice">未选择</output>
          </span>
          <select class="input" id="derodoModel" disabled>
            <option value="">暂无可用模型</option>
          </select>
        </div>
        <Button class="only-icon" icon="refresh-cw" id="refreshDerodoModelsBtn" title="刷新模型列表" aria-label="刷新" />
      </div>
      <div class="four">
        <label class="field">
          <span>分辨率</span>
          <select class="input" id="modelResolutionSelect" disabled>
            <option value="">未选择</option>
          </select>
        </label>
        <label class="field">
          <span>画面比例</span>
          <select class="input number" id="ratioGroup" aria-label="画面比例" />
        </label>
        <label class="field">
          <span>时长</span>
          <select class="input number" id="duration" />
        </label>
        <label class="field">
          <span>生成条数</span>
          <select class="input number" id="count">
            {[1, 2, 3, 4].map(count => (
              <option key={count}>{count}</option>
            ))}
          </select>
        </label>
      </div>
      <div class="checkout">
        <p id="generationCost" class="number" aria-live="polite">
          选择模型后显示预计费用
        </p>
        <p id="statusLine" class="muted" role="status">
          准备就绪
        </p>
        <Button kind="primary" size="l" id="generateBtn">
          开始生成
        </Button>
      </div>
    </section>
  );
}

/**
 * Takes no props and keeps no state, so the texts and disabled flags here are only the starting
 * ones. Use it once per page: a second one would repeat the ids, and a lookup by id would find the
 * first.
 */
export function Composer(): VNode {
  return (
    <section class="composer" aria-label="生成视频">
      <header class="head">
        <h2>生成视频</h2>
        <span class="muted">素材与提示词</span>
      </header>
      <div class="say">
        <Uploads />
        <References />
        <Prompt />
      </div>
      <Payment />
      <div id="mentionPopup" class="menu hidden" role="listbox" aria-label="可引用的素材" />
    </section>
  );
}
