import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Listener = (params: never) => void;

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

/** The browser refused a call, or ended before it answered. `method` is the call's name. */
class ProtocolError extends Error {
  constructor(
    readonly method: string,
    message: string,
  ) {
    super(`${method}: ${message}`);
    this.name = 'ProtocolError';
  }
}

/**
 * The browser's own protocol over a pipe: JSON texts that end with a zero byte. Only the process that started the browser
 * holds the pipe, so nobody else on the machine can steer the window.
 */
export class Protocol {
  #last = 0;
  #waiting = new Map<number, { method: string; resolve(value: never): void; reject(error: Error): void }>();
  #listeners = new Map<string, Set<Listener>>();
  #open = true;

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    let parts: Buffer[] = [];
    input.on('data', (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
        parts.push(chunk.subarray(start, end));
        this.#take(JSON.parse(Buffer.concat(parts).toString()) as Message);
        parts = [];
        start = end + 1;
      }
      if (start < chunk.length) parts.push(chunk.subarray(start));
    });
    // The pipe breaks whenever the browser ends. `#close` then rejects the calls that still wait for an answer.
    for (const stream of [input, output]) stream.on('error', () => {});
    input.on('close', () => this.#close());
  }

  /** False when the browser has ended. */
  get isOpen(): boolean {
    return this.#open;
  }

  send<M extends keyof Commands>(
    method: M,
    params?: Commands[M]['paramsType'][0],
    sessionId?: string,
  ): Promise<Commands[M]['returnType']> {
    return new Promise((resolve, reject) => {
      if (!this.#open) return reject(new ProtocolError(method, 'the browser has ended'));
      const id = ++this.#last;
      this.#waiting.set(id, { method, resolve, reject });
      this.output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  on<E extends keyof Events>(event: E, listener: (params: Events[E][0]) => void, sessionId = ''): () => void {
    const key = sessionId + event;
    const listeners = this.#listeners.get(key) ?? new Set();
    this.#listeners.set(key, listeners.add(listener as Listener));
    return () => listeners.delete(listener as Listener);
  }

  /** Returns the calls and events of one page. */
  session(sessionId: string): PageProtocol {
    return {
      send: (method, params) => this.send(method, params, sessionId),
      on: (event, listener) => this.on(event, listener, sessionId),
    };
  }

  #take({ id, sessionId = '', method, params, result, error }: Message): void {
    if (id === undefined) {
      for (const listener of [...(this.#listeners.get(sessionId + method) ?? [])]) listener(params as never);
      return;
    }
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) waiting?.reject(new ProtocolError(waiting.method, error.message));
    else waiting?.resolve(result as never);
  }

  #close(): void {
    this.#open = false;
    for (const { method, reject } of this.#waiting.values()) reject(new ProtocolError(method, 'the browser has ended'));
    this.#waiting.clear();
  }
}

export interface PageProtocol {
  send<M extends keyof Commands>(method: M, params?: Commands[M]['paramsType'][0]): Promise<Commands[M]['returnType']>;
  on<E extends keyof Events>(event: E, listener: (params: Events[E][0]) => void): () => void;
}
