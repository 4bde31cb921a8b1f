/** One step on the way to the cloud. A layer takes a `Fetch` and returns a `Fetch`, so the road is read from the outside in. */
export type Fetch = (request: Request) => Promise<Response>;
