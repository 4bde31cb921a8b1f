import { WholeResponse } from '../../app/road/whole-response.ts';
import type { Account } from '../account/accounts.ts';
import type { LogEntry } from './log.ts';
import type { Armed, ScenarioName } from './scenarios.ts';

export type Json = Record<string, unknown>;

/** Who may call: anybody, everybody signed in, administrators, the super administrator. */
export type Access = 'open' | 'account' | 'admin' | 'super';

/** One request, as its handler gets it. */
export interface Call {
  request: Request;
  url: URL;
  params: Record<string, string>;
  query: URLSearchParams;
  /** The JSON body, whatever its content type; empty if there is none. */
  body: Json;
  form: FormData | null;
  /** The session's account. Handlers that anybody may call use `visitor`. */
  account: Account;
  visitor: Account | undefined;
  log: LogEntry;
  /** If a scenario (a planned fault) of this name is set for this request, returns it and counts it as used once. */
  scenario(name: ScenarioName, facts?: { task?: string; key?: string }): Armed | undefined;
}

export interface Route {
  method: 'GET' | 'POST' | 'PUT' | 'DELETE';
  /** `{name}` is one segment. */
  path: string;
  access: Access;
  /** A plain object becomes a JSON reply with `ok: true`. */
  answer(call: Call): Response | object | Promise<Response | object>;
}

/** An answer that refuses. Thrown inside `state.together`, it also undoes the changes to the tables that were made there. */
export class Refusal extends Error {
  readonly status: number;
  readonly fields: Json;
  constructor(status: number, error: string, fields: Json = {}) {
    super(error);
    this.status = status;
    this.fields = fields;
  }
}

export function json(body: object, status = 200, headers: Record<string, string> = {}): Response {
  return new WholeResponse(Buffer.from(JSON.stringify(body)), {
    status,
    headers: { 'Content-Type': 'application/json; charset=utf-8', 'Cache-Control': 'no-store', ...headers },
  });
}

export function refusalReply(refusal: Refusal): Response {
  const wait = refusal.fields.retry_after ?? refusal.fields.retryAfter;
  return json(
    { ok: false, error: refusal.message, ...refusal.fields },
    refusal.status,
    typeof wait === 'number' ? { 'Retry-After': String(Math.ceil(wait)) } : {},
  );
}

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');

/** Returns a function that finds the handler of a path. It returns "method" if the path exists, but not with this method. */
export function router(routes: Route[]) {
  const table = routes.map(route => ({
    route,
    pattern: new RegExp(
      `^${route.path
        .split(/\{\w+\}/)
        .map(escaped)
        .join('([^/]+)')}$`,
    ),
    names: [...route.path.matchAll(/\{(\w+)\}/g)].map(match => match[1]!),
  }));
  return (method: string, path: string): { route: Route; params: Record<string, string> } | 'method' | undefined => {
    const wanted = method === 'HEAD' ? 'GET' : method;
    let known = false;
    for (const { route, pattern, names } of table) {
      const match = pattern.exec(path);
      if (!match) continue;
      known = true;
      if (route.method !== wanted) continue;
      return { route, params: Object.fromEntries(names.map((name, i) => [name, decode(match[i + 1]!)])) };
    }
    return known ? 'method' : undefined;
  };
}

function decode(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

export const text = (value: unknown, max = 10_000): string => (typeof value === 'string' ? value.trim().slice(0, max) : '');
/** A text exactly as sent: passwords may begin with a space. */
export const raw = (value: unknown): string => (typeof value === 'string' ? value : '');
export const isJson = (value: unknown): value is Json => typeof value === 'object' && value !== null && !Array.isArray(value);
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
