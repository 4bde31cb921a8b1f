/**
 * A standard `Response` makes a stream of every body, which is slow. Most replies are small and arrive complete, so this class
 * keeps their bytes and makes a stream only when a caller needs one. Callers use it like any other `Response`.
 */
import { readBounded } from '../rules/bytes.ts';

type BodyMembers = 'body' | 'bodyUsed' | 'arrayBuffer' | 'blob' | 'bytes' | 'formData' | 'json' | 'text' | 'clone';

/** TypeScript declares these members as fields, and a class can't replace inherited fields by methods. */
const Head: new (body: null, init?: ResponseInit) => Omit<Response, BodyMembers> = Response;

const utf8 = new TextDecoder();

export class WholeResponse extends Head implements Response {
  /** Shared with every copy, so nobody writes into it. */
  readonly #content: Uint8Array;
  #taken = false;
  /** A standard response with the same bytes, made at the first call that this class can't answer itself. */
  #streamed: Response | undefined;

  constructor(content: Uint8Array, init?: ResponseInit) {
    super(null, init);
    this.#content = content;
  }

  /** The bytes of a reply that is complete and that nobody has begun to read; otherwise undefined. Don't write into them. */
  static contentOf(reply: Response): Uint8Array | undefined {
    return #content in reply && !reply.#taken && !reply.#streamed ? reply.#content : undefined;
  }

  #standard(): Response {
    if (!this.#streamed) {
      this.#streamed = new Response(this.#content as Uint8Array<ArrayBuffer>, { headers: this.headers });
      if (this.#taken) void this.#streamed.arrayBuffer();
    }
    return this.#streamed;
  }

  get body(): Response['body'] {
    return this.#standard().body;
  }

  get bodyUsed(): boolean {
    return this.#streamed?.bodyUsed ?? this.#taken;
  }

  async text(): Promise<string> {
    if (!WholeResponse.contentOf(this)) return this.#standard().text();
    this.#taken = true;
    return utf8.decode(this.#content);
  }

  async json(): Promise<unknown> {
    return JSON.parse(await this.text());
  }

  arrayBuffer(): Promise<ArrayBuffer> {
    return this.#standard().arrayBuffer();
  }

  async bytes(): Promise<Uint8Array<ArrayBuffer>> {
    return new Uint8Array(await this.arrayBuffer());
  }

  blob(): ReturnType<Response['blob']> {
    return this.#standard().blob();
  }

  formData(): ReturnType<Response['formData']> {
    return this.#standard().formData();
  }

  clone(): Response {
    if (WholeResponse.contentOf(this)) return new WholeResponse(this.#content, this);
    return new Response(this.#standard().clone().body, this);
  }
}

/** Room for a hundred tasks with the longest prompts. Without a limit, a few compressed kilobytes could unpack to gigabytes. */
const LARGEST_JSON = 16 << 20;

/** The reply's JSON, or undefined when it isn't JSON or is too large. */
export async function replyJson(reply: Response): Promise<unknown> {
  try {
    const tooLarge = () => new Error('The reply is too large');
    const content = WholeResponse.contentOf(reply) ?? (reply.body && (await readBounded(reply.body, LARGEST_JSON, tooLarge)));
    return content ? JSON.parse(utf8.decode(content)) : undefined;
  } catch {
    return undefined;
  }
}

/** Like `replyJson`, but the caller can still read the reply itself afterwards. */
export const peekJson = async (reply: Response): Promise<unknown> =>
  reply.bodyUsed ? undefined : replyJson(WholeResponse.contentOf(reply) ? reply : reply.clone());

/** Returns the reply with other headers. A header whose new value is null is removed. */
export function withHeaders(reply: Response, changes: Record<string, string | null>): Response {
  const content = WholeResponse.contentOf(reply);
  const copy = content ? new WholeResponse(content, reply) : new Response(reply.body, reply);
  for (const [name, value] of Object.entries(changes)) {
    if (value === null) copy.headers.delete(name);
    else copy.headers.set(name, value);
  }
  return copy;
}
