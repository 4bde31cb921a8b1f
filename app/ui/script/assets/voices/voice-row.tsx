// One character in the voice dialog.
import type { VNode } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import type { LibraryAsset } from '../../../kit/contracts/projects.ts';
import { Button } from '../../../kit/design/button.tsx';
import { assetLabel } from '../../core/catalog.ts';
import type { StudioAsset } from '../../core/types.ts';
import { Choice } from '../../studio/views/choice.tsx';
import { Fold } from '../parts.tsx';

/**
 * The batch choice in voices.tsx is built from this list too, so a speed chosen for all characters
 * also exists in each row.
 */
export const SPEEDS = [0.8, 1, 1.2, 1.5];
/**
 * Choice gets its values as text, so 1.2 becomes "1.2" here and Number turns it back in the row's
 * onChange.
 */
const SPEED_OPTIONS = SPEEDS.map(speed => ({ value: String(speed), label: `${speed} 倍` }));

/**
 * Both fields are required because an edit replaces the whole object: a change of one has to carry
 * the other along.
 */
export interface VoiceDirection {
  voiceText: string;
  voiceSpeed: number;
}

/**
 * The row keeps no state of its own. Text, speed and fold state come in from the dialog, and
 * changes go back through the callbacks.
 */
interface RowProps {
  character: StudioAsset;
  audios: readonly LibraryAsset[];
  /** The text and speed as the user has entered them, saved or not. */
  direction: VoiceDirection;
  unfolded: boolean;
  disabled: boolean;
  /**
   * An empty id removes the voice.
   */
  onBind(voiceId: string): void;
  onEdit(direction: VoiceDirection): void;
  onUnfold(open: boolean): void;
  onSave(): void;
}

/**
 * The speed goes through a ref because the playback rate is a property of the media element, with
 * no HTML attribute for it. Nothing is preloaded, so a long list of voices doesn't fetch all its
 * sounds.
 */
function Player({ voice, speed }: { voice: LibraryAsset; speed: number }): VNode {
  const player = useRef<HTMLAudioElement>(null);
  // The effect runs on mounting and when the speed changes. Another voice needs no dependency
  // here: VoiceRow keys the player by voice id, so it gets a new element and a first run.
  useEffect(() => {
    // Set both: loading the sound resets the rate to the default one.
    if (player.current) Object.assign(player.current, { defaultPlaybackRate: speed, playbackRate: speed });
  }, [speed]);
  return (
    <audio
      ref={player}
      controls
      controlsList="nodownload noplaybackrate"
      preload="none"
      src={voice.dataUrl}
      aria-label={`试听 ${voice.name}`}
    />
  );
}

export function VoiceRow({ character, audios, direction, unfolded, disabled, ...on }: RowProps): VNode {
  const { voiceId = '' } = character;
  const label = assetLabel(character);
  // Undefined in two cases: no voice is chosen, or the chosen one isn't in the list. The player is
  // left out in both.
  const voice = audios.find(audio => audio.id === voiceId);
  // The last option appears only for a chosen voice that isn't in the list. With voiceId "gone"
  // and no such audio, the value "gone" still has an option to show, instead of matching none.
  const options = [
    { value: '', label: '不关联音色' },
    ...audios.map(audio => ({ value: audio.id, label: audio.name })),
    ...(voiceId && !voice ? [{ value: voiceId, label: '原音色不可用，请重新选择' }] : []),
  ];
  return (
    <li class="voice-row" data-asset-id={character.id}>
      <b class="one-line" title={label}>
        {label}
      </b>
      <Choice label={label} value={voiceId} options={options} disabled={disabled} onChange={on.onBind} />
      <span>{voice && <Player key={voice.id} voice={voice} speed={direction.voiceSpeed} />}</span>
      <span class="scope">
        <span class="label">语速参考</span>
        <Choice
          label="语速参考"
          value={String(direction.voiceSpeed)}
          options={SPEED_OPTIONS}
          disabled={disabled}
          onChange={speed => on.onEdit({ ...direction, voiceSpeed: Number(speed) })}
        />
      </span>
      <Button kind="quiet" size="s" disabled={disabled} onClick={on.onSave}>
        保存声音参考
      </Button>
      <Fold
        title={direction.voiceText.trim() ? '音色文本说明 · 已填写' : '音色文本说明（可选）'}
        open={unfolded}
        onToggle={on.onUnfold}
      >
        <textarea
          class="input"
          rows={2}
          maxLength={2000}
          aria-label="音色文本说明（可选，不作为本镜台词）"
          placeholder="音色文本说明（可选，不作为本镜台词）"
          value={direction.voiceText}
          disabled={disabled}
          onInput={event => on.onEdit({ ...direction, voiceText: event.currentTarget.value })}
        />
      </Fold>
    </li>
  );
}
