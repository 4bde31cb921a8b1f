/** Requests of pages name the account that they were made for. */

/** Whether a page asks for the account it believes in. Without the header only those paths answer that don't require it. */
export function matchesOwner(request: Request, owner: string, required: boolean): boolean {
  const header = request.headers.get('X-Workspace-Owner');
  return header === null ? !required : header === encodeURIComponent(owner);
}
