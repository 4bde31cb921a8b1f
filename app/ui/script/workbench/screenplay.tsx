// Shows an adapted episode's screenplay: in full until it is confirmed and the episode has shots, then as one line that can be
// unfolded.
import './screenplay.css';
import type { VNode } from 'preact';
import { useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import { messageOf } from '../../../rules/failure.ts';
import { Button } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { needsScriptReview } from '../core/adaptation.ts';
import type { StudioEpisode } from '../core/types.ts';
import type { PageParts } from '../page/parts.ts';

/** Line beginnings that are shown in the margin. */
const MARGINS = [
  { kind: 'scene', mark: /^(?:\d{1,4}-\d{1,3}|第\s?[\d一二三四五六七八九十]{1,4}\s?场|场景\s?\d{1,3})[\s：:]+/ },
  { kind: 'action', mark: /^[△▲]\s*/ },
  { kind: undefined, mark: /^[^\s：:，。！？“”（(]{1,5}(?:[（(][^（(）)]{1,20}[）)])?[：:]/ },
];

/**
 * Cuts a line into a margin part and the rest, which together are the unchanged text. The first
 * matching pattern wins, so the order of `MARGINS` matters: "第3场：夜" would also pass as a speaker,
 * but the scene pattern comes first and gives the head "第3场：" and the rest "夜".
 */
export function Line({ text }: { text: string }): VNode {
  const margin = MARGINS.find(({ mark }) => mark.test(text));
  // Without a match the head is empty, so no `span` is drawn and `slice(0)` keeps the whole line.
  const head = margin?.mark.exec(text)?.[0] ?? '';
  return (
    <p class={margin?.kind}>
      {head && <span>{head}</span>}
      {text.slice(head.length)}
    </p>
  );
}

function Sheet({ script }: { script: string }): VNode {
  // Accepts all three kinds of line break. Trimming only decides whether a line is blank and draws
  // nothing; the text itself is passed on with its indentation, and an indented line gets no
  // margin part because the patterns are anchored to the first character.
  const lines = () => script.split(/\r\n?|\n/).map((text, index) => text.trim() && <Line key={index} text={text} />);
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a long text is scrolled by keyboard
    <div class="lines" role="document" aria-label="已保存的本集剧本" tabIndex={0}>
      {useMemo(lines, [script])}
    </div>
  );
}

function Screenplay({
  studio,
  episode,
  compact,
}: {
  studio: PageParts['studio'];
  episode: StudioEpisode;
  compact: boolean;
}): VNode {
  const { adaptation, workbench } = studio.plugins;
  const [unfolded, setUnfolded] = useState(false);
  const [note, setNote] = useState('');
  const section = useRef<HTMLElement>(null);
  // Has no dependency list, so it runs after each render: a request to reveal the screenplay can
  // arrive while the panel is already on the page.
  useLayoutEffect(() => {
    if (!workbench.takeReveal()) return;
    setUnfolded(true);
    const show = () => {
      // The heading has `tabIndex={-1}`, so a script can focus it although the Tab key skips it.
      // Focusing must not scroll, because the next line decides the position. The ref is read at
      // call time, so a late call after the panel has gone does nothing.
      section.current?.querySelector('h3')?.focus({ preventScroll: true });
      section.current?.scrollIntoView({ block: 'start' });
    };
    show();
    // A dialog that is closing still has the focus, so call `show` again when it has closed.
    document.querySelector('dialog[open]')?.addEventListener('close', show, { once: true });
  });

  const expanded = unfolded || !compact;
  const awaitsReview = needsScriptReview(episode);
  // A failed confirmation leaves its message in `note`, and a later success doesn't touch it. The
  // message is removed here once the episode no longer awaits review, whichever way that came
  // about.
  useLayoutEffect(() => {
    if (!awaitsReview) setNote('');
  }, [awaitsReview]);
  const busy = studio.locked() || adaptation.busy();
  const hasShots = Boolean(episode.shots?.length);
  // In the split button this is spread after `kind`, so in the compact form "quiet" replaces
  // "primary"; in the full form the empty object changes nothing.
  const look = compact ? ({ kind: 'quiet', size: 's' } as const) : {};
  const confirm = () => adaptation.confirmReview(episode).catch(error => setNote(messageOf(error)));
  return (
    <section
      ref={section}
      id="studioScreenplay"
      class={expanded ? 'card screenplay' : 'screenplay'}
      aria-label="本集剧本"
      data-expanded={expanded || undefined}
    >
      <header>
        <div>
          {!expanded && <Icon name="scroll-text" />}
          <h3 class="one-line" tabIndex={-1}>
            {episode.title} · 剧本
          </h3>
          <p class="hint one-line">已保存到当前项目的本机草稿 · {awaitsReview ? '请审阅并确认，再制作分镜' : '剧本已确认'}</p>
          {note && (
            <p class="hint is-error" role="alert">
              {note}
            </p>
          )}
        </div>
        <div class="row">
          {compact && (
            <Button {...look} aria-expanded={expanded} onClick={() => setUnfolded(!expanded)}>
              {expanded ? '收起剧本' : '展开剧本'}
            </Button>
          )}
          {awaitsReview && (
            <Button id="screenplayConfirm" kind="primary" disabled={busy} onClick={confirm}>
              确认本集剧本
            </Button>
          )}
          <Button {...look} disabled={busy} onClick={() => studio.openAiSource()}>
            编辑剧本
          </Button>
          <Button
            id="screenplaySplit"
            kind={awaitsReview ? undefined : 'primary'}
            {...look}
            disabled={busy || awaitsReview}
            onClick={() => studio.openAi()}
          >
            {hasShots ? '分镜制作设置' : '制作本集分镜'}
          </Button>
          <Button id="screenplayManual" {...look} disabled={busy || awaitsReview} onClick={() => studio.openManual()}>
            手动切分镜
          </Button>
        </div>
      </header>
      {expanded && <Sheet script={episode.script} />}
    </section>
  );
}

export function ScreenplayPanel({ studio }: { studio: PageParts['studio'] }): VNode | null {
  const episode = studio.episode();
  if (!episode?.adaptation?.applied) return null;
  // Twelve shots with a review still open give false, so the text stays in full view until it is
  // confirmed.
  const compact = Boolean(episode.shots?.length) && !needsScriptReview(episode);
  // A change of draft, episode or form gives a new key, so the component starts afresh: folded,
  // and without the error of another episode.
  return (
    <Screenplay key={`${studio.draft()?.id} ${episode.id} ${compact}`} studio={studio} episode={episode} compact={compact} />
  );
}
