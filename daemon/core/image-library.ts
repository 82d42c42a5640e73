/** Loads `sharp` at first use: it is native code, and the service starts without it. */
export async function loadSharp() {
  const { default: sharp } = await import('sharp')
  // The cache keeps input files open, and Windows can't move or delete an open file.
  sharp.cache(false)
  return sharp
}
