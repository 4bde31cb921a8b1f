/** Requests of pages name the account that they were made for. */

/** Whether the page made this request for the signed-in account. Without the header, only paths that don't require it answer. */
export function matchesOwner(request: Request, owner: string, required: boolean): boolean {
  const header = request.headers.get('X-Workspace-Owner');
  return header === null ? !required : header === encodeURIComponent(owner);
}
