/** One step on the way to the cloud. A layer takes the `Fetch` of the next layer and returns its own. */
export type Fetch = (request: Request) => Promise<Response>;

/** Keeps the original of each copy in memory. Without it, the caller's abort would no longer reach the copy. */
const originals = new WeakMap<Request, Request>();
const changeable = new WeakSet<Request>();

/** Says that nobody else will read this request again, so that layers may write into it instead of a copy. */
export function allowChanges(request: Request): Request {
  changeable.add(request);
  return request;
}

export function copyRequest(request: Request, changes?: RequestInit): Request {
  const copy = new Request(request, changes);
  originals.set(copy, request);
  return copy;
}

/**
 * Sets headers for this layer and all that follow; null removes one. Copying a request is expensive, above all with a body. So
 * only the first change makes a copy, and later ones write into that copy, which no earlier layer uses.
 */
export function setHeaders(request: Request, headers: Record<string, string | null>): Request {
  const changes = Object.entries(headers).filter(([name, value]) => request.headers.get(name) !== value);
  if (!changes.length) return request;
  const copy = changeable.has(request) ? request : copyRequest(request);
  changeable.add(copy);
  for (const [name, value] of changes) {
    if (value === null) copy.headers.delete(name);
    else copy.headers.set(name, value);
  }
  return copy;
}
