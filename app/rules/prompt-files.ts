/** Finds the prompts in a text file. Files are only read: a workflow is searched for text and never run. */
import { decodeText } from './bytes.ts';
import { Failure } from './failure.ts';
import { isObject, type JsonObject, objectOf, stringOf } from './records.ts';
import { cut } from './text.ts';

/** Greatest length of one prompt. */
export const TEMPLATE_LIMIT = 200_000;
/** Greatest length of the instructions in one request: a prompt and what is added to it. */
export const TEMPLATE_REQUEST_LIMIT = TEMPLATE_LIMIT + 20_000;

export const PROMPT_FILE_ACCEPT =
  '.txt,.text,.md,.markdown,.json,.jsonc,.jsonl,.ndjson,.yaml,.yml,.toml,.xml,.csv,.tsv,.prompt,.skill,.docx,.pdf,.zip,.rar';
export const PROMPT_FILE_HELP =
  '支持 JSON 规则/工作流、TXT、Markdown、YAML、XML、CSV、字幕和其他纯文本，以及 DOCX、文字 PDF、ZIP / RAR / Skill 包；多份内容先预览，再选择一份。图片、音视频、扫描件和未支持的二进制格式请先转成文字。';

export interface PromptCandidate {
  name: string;
  /** Exactly as found. */
  content: string;
  /** What kind of text it is. */
  source: string;
}

export const promptCandidate = (name: string, content: string, source: string): PromptCandidate => ({
  name: cut(name, 280),
  content,
  source,
});

export function decodeImportText(bytes: Uint8Array): string {
  const text = decodeText(bytes).replace(/^\uFEFF/, '');
  if (!text.trim() || /[\x00-\x08\x0b\x0c\x0e-\x1f\uFFFD]/.test(text))
    throw new Failure('文件没有有效文本，请选择文字提示词或支持的压缩包');
  return text;
}

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

const textInputs = (node: JsonObject): [key: string, text: string][] =>
  Object.entries(objectOf(node.inputs)).filter(
    (entry): entry is [string, string] =>
      /^(?:system_prompt|prompt|instructions|text|content)$/i.test(entry[0]) && isText(entry[1]),
  );

const SHOWS_ONLY = /showanything|preview|output|reroute|note|注释/i;
const HOLDS_TEXT = /^(?:JjkText$|CLIPTextEncode$|PrimitiveString$|Text|String)/i;
const SHORTEST_PROMPT = 80;

/** Returns the ids of the nodes whose output goes into a text input of another node. */
function inputTextNodes(nodes: JsonObject[], links: unknown[]): Set<unknown> {
  const byId = new Map(nodes.map(node => [node.id, node]));
  const ids = new Set<unknown>();
  for (const [, origin, , target, slot] of links.map(listOf)) {
    const input = objectOf(listOf(byId.get(target)?.inputs)[Number(slot)]);
    if (/^(?:prompt|text|content)$/i.test(stringOf(input.name))) ids.add(origin);
  }
  return ids;
}

function widgetCandidates(node: JsonObject, isInput: boolean): PromptCandidate[] {
  const type = stringOf(node.type);
  return listOf(node.widgets_values).flatMap((text, index) => {
    if (!isText(text)) return [];
    const isRole = index === 1 && type === 'RH_LLMAPI_Pro_Node';
    if (!isRole && text.trim().length < SHORTEST_PROMPT && !(index === 0 && HOLDS_TEXT.test(type))) return [];
    const excerpt = cut((text.trim().split(/[\r\n]/, 1)[0] ?? '').replace(/^[#\s]+/, ''), 36);
    const found = (label: string, source: string) =>
      promptCandidate(`${label} · ${text.length.toLocaleString('zh-CN')} 字`, text, source);
    if (isRole) return found('主提示词（角色与规则）', '工作流角色与规则');
    if (isInput) return found(`输入正文 · ${excerpt}`, '工作流输入正文；请确认是否为待处理素材');
    return found(`文本内容 · ${stringOf(node.title) || excerpt}`, '工作流文字内容');
  });
}

/** For a workflow in the format that its editor saves. */
function editorCandidates(workflow: JsonObject): PromptCandidate[] {
  const nodes = listOf(workflow.nodes).filter(isObject);
  const inputs = inputTextNodes(nodes, listOf(workflow.links));
  const found = nodes
    .filter(node => !SHOWS_ONLY.test(stringOf(node.type)))
    .flatMap(node => {
      const label = stringOf(node.title) || stringOf(node.type) || '节点';
      const named = textInputs(node).map(([key, text]) => promptCandidate(`${label} · ${key}`, text, '工作流输入'));
      return [...widgetCandidates(node, inputs.has(node.id)), ...named];
    });
  if (!found.length) throw new Failure('此 JSON 工作流未找到可读取的提示词文本；不会导入模型配置或执行节点。');
  return found;
}

/** For a workflow in the format in which it is sent to be run. */
function apiCandidates(workflow: JsonObject): PromptCandidate[] {
  const found = Object.entries(workflow).flatMap(([id, value]) => {
    const node = objectOf(value);
    const label = stringOf(objectOf(node._meta).title) || stringOf(node.class_type);
    return textInputs(node).map(([key, text]) => promptCandidate(`${label} · ${id} · ${key}`, text, '工作流输入'));
  });
  if (!found.length) throw new Failure('此工作流没有内嵌文字提示词');
  return found;
}

/** Returns an empty list unless every item is a prompt: a list with anything else in it is a document. */
function listCandidates(items: unknown[], name: string): PromptCandidate[] {
  const found = items.flatMap((item, index) => {
    const fields = objectOf(item);
    const text = typeof item === 'string' ? item : (fields.prompt ?? fields.content ?? fields.instructions);
    const label = stringOf(fields.name) || stringOf(fields.title) || `${name} · ${index + 1}`;
    return typeof text === 'string' ? promptCandidate(label, text, 'JSON 列表') : [];
  });
  return found.length === items.length ? found : [];
}

export function promptTextCandidates(text: string, name: string): PromptCandidate[] {
  if (!/\.json$/i.test(name)) return [promptCandidate(name, text, '文本正文')];
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw new Failure('JSON 格式不完整，请检查文件；原提示词保持。');
  }
  if (typeof value === 'string') return [promptCandidate(name, value, 'JSON 文本')];
  const fields = objectOf(value);
  if (Array.isArray(fields.nodes)) return editorCandidates(fields);
  if (Object.values(fields).some(node => isObject(node) && node.class_type && node.inputs)) return apiCandidates(fields);
  const listed = listCandidates(listOf(Array.isArray(value) ? value : fields.prompts), name);
  return listed.length ? listed : [promptCandidate(name, text, '完整 JSON 规则文档')];
}
