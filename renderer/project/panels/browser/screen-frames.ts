/** Draws a tab's frames until the signal aborts. The next one loads while this one is decoded; those between are skipped. */
export async function drawFrames(canvas: HTMLCanvasElement, framesUrl: string, signal: AbortSignal) {
  const context = canvas.getContext('2d')!
  let drawing: Promise<void> = Promise.resolve()
  for (let after = '0'; ;) {
    const response = await fetch(`${framesUrl}?after=${after}`, { signal, cache: 'no-store' })
    after = response.headers.get('x-frame')!
    const data = await response.arrayBuffer()
    await drawing
    drawing = draw(context, data).catch(console.warn)
  }
}

async function draw(context: CanvasRenderingContext2D, data: ArrayBuffer) {
  const { canvas } = context
  const decoder = new ImageDecoder({ data, type: 'image/jpeg' })
  const { image } = await decoder.decode()
  const { displayWidth: width, displayHeight: height } = image
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
  context.drawImage(image, 0, 0)
  image.close()
  decoder.close()
}
