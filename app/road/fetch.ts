/** One step on the way to the cloud. A layer takes a `Fetch` and returns a `Fetch`, so the road is read from the outside in. */
export type Fetch = (request: Request) => Promise<Response>;

/** Each copy holds its original: a collected original would no longer pass its caller's abort on to the copy. */
const originals = new WeakMap<Request, Request>();
const stamped = new WeakSet<Request>();

/** Says that nobody else will read this request again, so that layers may write into it instead of a copy. */
export function adopt(request: Request): Request {
  stamped.add(request);
  return request;
}

export function copyRequest(request: Request, changes?: RequestInit): Request {
  const copy = new Request(request, changes);
  originals.set(copy, request);
  return copy;
}

/**
 * Sets headers that hold for all of the way that is left; null removes one. Copying a request, above all one with a body, costs more
 * than anything else a layer does: the first change copies, later ones write into that copy, since nobody above holds it.
 */
export function stamp(request: Request, headers: Record<string, string | null>): Request {
  const changes = Object.entries(headers).filter(([name, value]) => request.headers.get(name) !== value);
  if (!changes.length) return request;
  const copy = stamped.has(request) ? request : copyRequest(request);
  stamped.add(copy);
  for (const [name, value] of changes) {
    if (value === null) copy.headers.delete(name);
    else copy.headers.set(name, value);
  }
  return copy;
}
