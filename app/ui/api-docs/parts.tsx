// The parts that the documentation's chapters share. Put every block directly into `main`: `wholeText` only looks there.
import type { VNode } from 'preact';
import { PLACEHOLDER_ORIGIN } from '../../rules/public-api.ts';
import { copyText } from '../kit/copy.ts';
import { Button } from '../kit/design/button.tsx';
import { Table } from '../kit/design/table.tsx';
import { toast } from '../kit/design/toast.tsx';
import type { Schema } from './contract/schemas.ts';

export const withOwnOrigin = (text: string): string =>
  /^https?:$/.test(location.protocol) ? text.replaceAll(PLACEHOLDER_ORIGIN, location.origin) : text;

export async function copyAndSay(text: string, done: string): Promise<void> {
  const status = document.getElementById('apiDocsCopyStatus');
  status?.replaceChildren();
  const said = await copyText(text, '待复制的接口文档').then(
    () => done,
    () => '复制失败，请选择文档文字手动复制。',
  );
  status?.replaceChildren(said);
  // The status line is at the top of a long page. Show a toast when it is out of sight.
  if ((status?.getBoundingClientRect().bottom ?? 0) < 0) toast(said);
}

/** The documentation as plain text, with its code in Markdown blocks. */
export function wholeText(): string {
  const blocks = document.querySelectorAll<HTMLElement>('main > :not(.api-copy-row, .api-code-copy, [data-api-interactive])');
  const fence = '```';
  // biome-ignore lint/performance/useDomNodeTextContent: a table keeps its rows and cells only as rendered
  const rendered = (block: HTMLElement) => block.innerText.trim();
  return [...blocks]
    .map(block => (block.localName === 'pre' ? `${fence}\n${block.textContent}\n${fence}` : rendered(block)))
    .filter(Boolean)
    .join('\n\n');
}

export function Sample({ id, of }: { id?: string; of: string | object }): VNode {
  const text = withOwnOrigin(typeof of === 'string' ? of : JSON.stringify(of, null, 2));
  return (
    <>
      <Button kind="quiet" size="s" icon="copy" class="api-code-copy" onClick={() => void copyAndSay(text, '此段示例已复制')}>
        复制此段示例
      </Button>
      <pre id={id}>{text}</pre>
    </>
  );
}

type Cell = string | number | VNode;

export const Rows = ({ id, heads, rows }: { id?: string; heads: string[]; rows: Cell[][] }): VNode => (
  <Table
    id={id}
    label={heads.join('、')}
    columns={heads.map((head, index) => ({ head, cell: (row: Cell[]) => row[index] }))}
    rows={rows}
    keyOf={(_row, index) => index}
    empty=""
  />
);

function fieldsOf({ properties = {}, required = [] }: Schema, prefix: string): Cell[][] {
  return Object.entries(properties).flatMap(([name, field]) => {
    if (field.properties) return fieldsOf(field, `${prefix}${name}.`);
    const type = [field.type ?? ['string', 'object']].flat().join(' / ');
    return field.description
      ? [[<code key={name}>{prefix + name}</code>, required.includes(name) ? `${type}，必有` : type, field.description]]
      : [];
  });
}

/** A table of the fields that have a description. The keys of `of` are put in front of the field names. */
export const Fields = ({ of }: { of: Record<string, Schema> }): VNode => (
  <Rows heads={['字段', '类型', '说明']} rows={Object.entries(of).flatMap(([prefix, schema]) => fieldsOf(schema, prefix))} />
);

export const ClientLink = (): VNode => (
  <a href="/api-client-example.mjs" download="davedu-api-client.mjs">
    下载完整 Node.js 恢复示例
  </a>
);
