/** One step on the way to the cloud. A layer takes a `Fetch` and returns a `Fetch`, so the road is read from the outside in. */
export type Fetch = (request: Request) => Promise<Response>;

/** Each copy holds its original: a collected original would no longer pass its caller's abort on to the copy. */
const originals = new WeakMap<Request, Request>();
const stamped = new WeakSet<Request>();

export function copyRequest(request: Request, changes?: RequestInit): Request {
  const copy = new Request(request, changes);
  originals.set(copy, request);
  return copy;
}

/**
 * Sets headers that hold for all of the way that is left; null removes one. Copying a request costs more than anything else a
 * layer does, so the first change copies and later ones write into that copy: nobody above holds it.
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
