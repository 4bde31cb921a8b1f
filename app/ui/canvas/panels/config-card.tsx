// The body of a configuration card: what it generates, from which linked cards, and with which model.
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { Filter } from '../../kit/design/tabs.tsx';
import { type CanvasNode, type Mode, modeOf } from '../board/document.ts';
import { COUNT_UNITS } from './choices.ts';

const MODES = [
  { value: 'image', label: '生图' },
  { value: 'text', label: '文本' },
  { value: 'video', label: '视频' },
  { value: 'audio', label: '音频' },
] as const;

/**
 * The order here is the order on the card.
 */
const INPUT_LABELS = [
  ['text', '提示词', '个'],
  ['image', '图片', '张'],
  ['video', '视频', '个'],
  ['audio', '音频', '个'],
] as const;

/**
 * Holds plain data only: `configBody` turns it into a JSON string that tells what the card shows,
 * and a function in it would be missing from that string.
 */
interface ConfigSummary {
  mode: Mode;
  inputs: string[];
  format: string;
  model: string;
  button: { label: string; disabled: boolean };
}

/**
 * Types without linked cards are listed with 0. Two pictures and one text give "提示词 1 个", "图片 2
 * 张", "视频 0 个" and "音频 0 个". A missing ratio or count is shown with the defaults that the settings
 * use, 1:1 and 1.
 */
export const configSummary = (
  node: CanvasNode,
  inputs: readonly CanvasNode[],
  button: ConfigSummary['button'],
): ConfigSummary => ({
  mode: modeOf(node),
  inputs: INPUT_LABELS.map(([type, name, unit]) => `${name} ${inputs.filter(input => input.type === type).length} ${unit}`),
  format: `${node.ratio ?? '1:1'} · ${node.count ?? 1} ${COUNT_UNITS[modeOf(node)]}`,
  model: node.model ? `已选模型 · ${node.model}` : '选择模型',
  button,
});

interface ConfigBodyProps extends ConfigSummary {
  onMode(mode: Mode): void;
  /** Opens the card's settings at this control. */
  onEdit(control: 'nodePrompt' | 'nodeModel'): void;
  onGenerate(): void;
}

/**
 * Keeps no state and doesn't know its card. The callbacks from `configBody` look the card up by
 * its id at the time of the press, so this body stays usable after an undo has replaced the card
 * object. The input texts can serve as keys because each begins with a different name.
 */
export function ConfigBody({ mode, inputs, format, model, button, onMode, onEdit, onGenerate }: ConfigBodyProps): VNode {
  return (
    <div class="config-body">
      <Filter<Mode> label="生成类型" value={mode} choices={MODES} onChange={onMode} />
      <p class="facts">
        {inputs.map(text => (
          <span key={text}>{text}</span>
        ))}
      </p>
      <div class="row">
        <Button size="s" onClick={() => onEdit('nodePrompt')}>
          组装提示词
        </Button>
        <span class="hint number end">{format}</span>
      </div>
      <Button title={model} onClick={() => onEdit('nodeModel')}>
        <span class="one-line">{model}</span>
      </Button>
      <Button disabled={button.disabled} onClick={onGenerate}>
        {button.label}
      </Button>
    </div>
  );
}
