/** Loads `sharp` only for the first picture, so that the program starts even where `sharp` doesn't work. */
export async function loadSharp() {
  const { default: sharp } = await import('sharp');
  sharp.cache(false); // it would keep files open, and Windows can't move an open file
  return sharp;
}
