/** What is being dragged within the page: a reference tag in the prompt, or one of the composer's pictures. */
export const dragged: { refName: string | null; refEl: HTMLElement | null; imageId: string | null } = {
  refName: null,
  refEl: null,
  imageId: null,
};

/** The data formats of such a drag begin with this. */
export const OWN_DRAG = 'application/x-davedu-';
