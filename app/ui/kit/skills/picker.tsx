import './picker.css';
import type { VNode } from 'preact';
import { readGlobal } from '../../../rules/globals.ts';
import type { DaveduLocalResults } from '../contracts/projects.ts';
import { Button } from '../design/button.tsx';

/** A button beside a prompt. It opens the account's Skills in the works center, which appends the chosen one to that prompt. */
export function SkillPicker(): VNode | null {
  const works = readGlobal<DaveduLocalResults>(window.top, 'DaveduLocalResults');
  if (!works) return null;
  return (
    <Button
      id="privateSkillPicker"
      class="private-skill-picker"
      kind="quiet"
      size="s"
      icon="book-open"
      aria-haspopup="dialog"
      onClick={event => {
        event.preventDefault();
        event.stopPropagation();
        void works.open(event.currentTarget, { mediaType: 'skill' });
      }}
    >
      选择 Skill / 模板
    </Button>
  );
}
