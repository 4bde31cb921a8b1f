/** True if the page made this request for the signed-in account. `required` refuses requests without the header. */
export function matchesOwner(request: Request, owner: string, required: boolean): boolean {
  const header = request.headers.get('X-Workspace-Owner');
  return header === null ? !required : header === encodeURIComponent(owner);
}
