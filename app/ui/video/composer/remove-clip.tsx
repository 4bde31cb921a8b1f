import type { VNode } from 'preact';
import { Icon } from '../../kit/design/icon.tsx';

/** The small cross that removes a reference sound or video. */
export const RemoveClip = ({ title, label, onPress }: { title: string; label: string; onPress(): void }): VNode => (
  <button type="button" class="remove" title={title} aria-label={label} onClick={onPress}>
    <Icon name="x" />
  </button>
);
