/** What is being dragged within the page: a reference tag of a prompt, or a picture of the shelf. */
export const dragged: { refName: string | null; refEl: HTMLElement | null; imageId: string | null } = {
  refName: null,
  refEl: null,
  imageId: null,
};
