import type { VNode } from 'preact';
import { Icon } from '../../kit/design/icon.tsx';

/** The small cross that a reference sound or clip shows under the pointer. */
export const RemoveClip = ({ title, label, onPress }: { title: string; label: string; onPress(): void }): VNode => (
  <button type="button" class="remove" title={title} aria-label={label} onClick={onPress}>
    <Icon name="x" />
  </button>
);
