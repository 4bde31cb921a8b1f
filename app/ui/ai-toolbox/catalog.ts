// The tools of the toolbox. Each entry leads to a page that already exists. If one entry is wrong, the whole catalog is refused.
import { Failure } from '../../rules/failure.ts';

export interface Tool {
  id: string;
  name: string;
  description: string;
  category: string;
  route: string;
  version?: string;
  author?: string;
  details?: string;
}

export const toolboxCategories = Object.freeze([
  { id: 'all', name: '全部工具' },
  { id: 'image', name: '图片处理' },
  { id: 'video', name: '视频制作' },
  { id: 'audio', name: '音频声音' },
  { id: 'text', name: '文字创作' },
  { id: 'utility', name: '效率辅助' },
]);

export const supportedRoutes: readonly string[] = ['/image.html', '/canvas.html', '/novel-script.html', '/chat.html'];

export const toolboxCatalog: readonly Tool[] = Object.freeze([]);

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';
const isOptionalText = (value: unknown): boolean => value === undefined || typeof value === 'string';

function isTool(value: unknown): value is Tool {
  if (typeof value !== 'object' || value === null) return false;
  const { id, name, description, category, route, version, author, details } = value as Partial<Record<keyof Tool, unknown>>;
  return (
    typeof id === 'string' &&
    /^[a-z0-9][a-z0-9-]{0,79}$/.test(id) &&
    isText(name) &&
    isText(description) &&
    category !== 'all' &&
    toolboxCategories.some(known => known.id === category) &&
    supportedRoutes.includes(route as string) &&
    [version, author, details].every(isOptionalText)
  );
}

export function validateToolCatalog(entries: unknown): readonly Readonly<Tool>[] {
  if (!Array.isArray(entries)) throw new Failure('工具目录格式不正确');
  const ids = new Set<string>();
  return entries.map(entry => {
    if (!isTool(entry) || ids.has(entry.id)) throw new Failure('工具目录包含无效或尚未接入的工具');
    ids.add(entry.id);
    return Object.freeze({ ...entry });
  });
}

const plain = (text: string): string => text.normalize('NFKC').toLocaleLowerCase();

/** The entries of a category in which every word of the query occurs. */
export function filterTools(entries: readonly Tool[], category: string, query: string): Tool[] {
  const words = plain(query).trim().split(/\s+/).filter(Boolean);
  return entries.filter(tool => {
    if (category !== 'all' && tool.category !== category) return false;
    const text = plain([tool.name, tool.description, tool.details ?? ''].join(' '));
    return words.every(word => text.includes(word));
  });
}
