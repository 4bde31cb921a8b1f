// The public art styles. The catalog leaves out their prompts: a request only names a style.
import { createHash } from 'node:crypto';
import { objectOf } from '../../app/rules/records.ts';
import { STYLE_CATALOG, STYLE_PURPOSES, type StyleEntry, type StylePrompts } from '../../app/rules/studio-styles.ts';
import { type Call, json, Refusal } from '../core/http.ts';
import type { State } from '../core/state.ts';
import { stylePreview } from './style-previews.ts';

export interface StyleRecord extends Omit<StyleEntry, 'preview'> {
  /** Absent until an operator replaces the built-in picture. */
  preview?: string;
  prompts: StylePrompts;
}

const NAMED_PURPOSES = ['storyboard', 'adaptation', 'extraction_character', 'extraction_scene', 'extraction_prop'] as const;

const builtIn = ({ preview, ...style }: StyleEntry): StyleRecord => ({
  ...style,
  prompts: { base: style.id === 'none' ? '' : `${style.name}，${style.description.replace(' · ', '，')}` },
  promptNames: Object.fromEntries(NAMED_PURPOSES.map(purpose => [purpose, `${style.name} · ${STYLE_PURPOSES[purpose]}`])),
});

export type Styles = ReturnType<typeof createStyles>;

export function createStyles(state: State) {
  const records = state.table<StyleRecord>('studio-styles');
  if (!records.size)
    state.together(() => {
      for (const style of STYLE_CATALOG) records.set(style.id, builtIn(style));
    });

  return {
    records,

    async catalog({ request }: Call): Promise<Response> {
      const shown = [...records.values()].filter(style => style.enabled);
      const tag = `"${createHash('sha256').update(JSON.stringify(shown)).digest('hex').slice(0, 32)}"`;
      if (request.headers.get('if-none-match') === tag) return new Response(null, { status: 304, headers: { ETag: tag } });
      const styles = await Promise.all(
        shown.map(async ({ prompts, ...style }) => ({ ...style, preview: style.preview ?? (await stylePreview(style.id)) })),
      );
      return json({ ok: true, studioStyles: 1, adaptationPrompts: 1, styles }, 200, { ETag: tag });
    },

    /** The words of the style that a request names. A project that chose an earlier version gets the present one. */
    wordsOf(ref: unknown): string {
      if (!ref) return '';
      const style = records.get(String(objectOf(ref).id));
      if (!style) throw new Refusal(400, '所选画风已下架，请重新选择画风', { code: 'invalid_input' });
      return style.prompts.base ?? '';
    },
  };
}
