/** Draws a tab's frames until the signal aborts. The next one loads while this one is decoded; those between are skipped. */
export async function drawFrames(canvas: HTMLCanvasElement, framesUrl: string, signal: AbortSignal) {
  let drawn: Promise<void> = Promise.resolve()
  for (let after = '0'; ;) {
    const response = await fetch(`${framesUrl}?after=${after}`, { signal, cache: 'no-store' })
    after = response.headers.get('x-frame')!
    const decoded = createImageBitmap(await response.blob())
    await drawn // two frames may be decoding, but they are drawn in order
    drawn = decoded.then((picture) => draw(canvas, picture), console.warn)
  }
}

function draw(canvas: HTMLCanvasElement, picture: ImageBitmap) {
  const { width, height } = picture
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
  canvas.getContext('bitmaprenderer')!.transferFromImageBitmap(picture)
}
