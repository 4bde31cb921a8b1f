/**
 * Most replies are small, and all there when their headers are. A standard body is a stream even so, and making, copying and
 * reading streams costs such a reply more than all layers together. This one keeps its bytes, and makes a stream only for
 * whoever asks for one; to every caller it is a `Response` like any other.
 */
import { readBounded } from '../rules/bytes.ts';

type BodyMembers = 'body' | 'bodyUsed' | 'arrayBuffer' | 'blob' | 'bytes' | 'formData' | 'json' | 'text' | 'clone';

/** The platform's types call these members fields, which no class may replace by methods. */
const Head: new (body: null, init?: ResponseInit) => Omit<Response, BodyMembers> = Response;

const utf8 = new TextDecoder();

export class WholeResponse extends Head implements Response {
  /** Shared with every copy, so nobody writes into it. */
  readonly #content: Uint8Array;
  #taken = false;
  /** Holds the body from the moment somebody has asked for it in a form that needs a stream. */
  #streamed: Response | undefined;

  constructor(content: Uint8Array, init?: ResponseInit) {
    super(null, init);
    this.#content = content;
  }

  /** The bytes of a reply that has them all and hasn't begun to give them away. They are only to be read. */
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

/** A hundred tasks with the longest prompts are less. A few packed kilobytes can unpack to gigabytes. */
const LARGEST_JSON = 16 << 20;

/** What a reply says as JSON, or nothing when it is none or too large. */
export async function replyJson(reply: Response): Promise<unknown> {
  try {
    const tooLarge = () => new Error('The reply is too large');
    const content = WholeResponse.contentOf(reply) ?? (reply.body && (await readBounded(reply.body, LARGEST_JSON, tooLarge)));
    return content ? JSON.parse(utf8.decode(content)) : undefined;
  } catch {
    return undefined;
  }
}

/** The same of a copy, which is taken before anything waits: the reply's own body stays unread. */
export const peekJson = async (reply: Response): Promise<unknown> =>
  reply.bodyUsed ? undefined : replyJson(WholeResponse.contentOf(reply) ? reply : reply.clone());

/** The same reply with other headers; null removes one. */
export function withHeaders(reply: Response, changes: Record<string, string | null>): Response {
  const content = WholeResponse.contentOf(reply);
  const copy = content ? new WholeResponse(content, reply) : new Response(reply.body, reply);
  for (const [name, value] of Object.entries(changes)) {
    if (value === null) copy.headers.delete(name);
    else copy.headers.set(name, value);
  }
  return copy;
}
