import { sampleModel } from './sample-model.ts'

const ROUTES: [path: RegExp, answer: (url: URL, body: unknown) => Promise<Response> | Response][] = [
  [/^\/api\/projects\/sample\/files\/raw$/, sampleFile],
  [/^\/api\/model-thumbnails$/, () => Response.json({ version: '1' })],
  [/^\/api\/image-models\/catalog$/, () => Response.json(catalog('openai', 'OpenAI', 'GPT Image 2'))],
  [/^\/api\/video-models\/catalog$/, () => Response.json(catalog('google', 'Google', 'Veo 4'))],
  [/^\/api\/model3d-models\/catalog$/, () => Response.json({ models: [] })],
  [/^\/api\/audio-models\/catalog$/, () => Response.json(catalog('elevenlabs', 'ElevenLabs', 'Eleven v3'))],
  [/^\/api\/media-models\/off$/, () => Response.json({ usages: [...off] })],
  [/^\/api\/media-models\/video\/off$/, () => (off.add('video'), new Response(null, { status: 204 }))],
  [/^\/api\/projects\/sample\/settings\/generation-models$/, saveMediaModels],
]
const off = new Set<string>()

function catalog(provider: string, providerName: string, name: string) {
  const model = { provider, providerName, name, capabilities: { produces: ['speech'] } }
  return { models: ['', ' Mini'].map((size) => ({ ...model, name: name + size, id: name + size })) }
}

async function saveMediaModels(_: URL, body: unknown) {
  const chosen = Object.entries(JSON.parse(String(body)) as object)
  return Response.json({
    id: 'sample',
    mediaModelDefaults: Object.fromEntries(chosen.filter(([, model]) => model !== 'off')),
    mediaGenerationOff: chosen.flatMap(([usage, model]) => (model === 'off' ? [usage] : [])),
  })
}

/** Fakes the local service's answers, so that this page works without it. */
export function answerAsService() {
  const send = globalThis.fetch
  globalThis.fetch = async (input, options) => {
    const url = new URL(input instanceof Request ? input.url : input, document.baseURI)
    const route = ROUTES.find(([path]) => path.test(url.pathname))
    return route ? route[1](url, options?.body) : send(input, options)
  }
}

async function sampleFile({ searchParams }: URL) {
  const path = searchParams.get('path')!
  const isTile = searchParams.has('thumbnail')
  if (path.endsWith('.glb')) return new Response(sampleModel())
  if (path.endsWith('.webm') && !isTile) return new Response(await sampleVideo())
  if (path.endsWith('.png') || isTile)
    return new Response(Uint8Array.fromBase64(samplePicture(2)), { headers: { 'content-type': 'image/png' } })
  return Response.json({ error: 'File not found' }, { status: 404 })
}

const [WIDTH, HEIGHT] = [320, 180]

/** The sun over a hill, a little further with each second. */
function draw(context: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D, time: number) {
  context.fillStyle = '#7d5a9c'
  context.fillRect(0, 0, WIDTH, HEIGHT)
  context.fillStyle = '#f7c873'
  context.beginPath()
  context.arc(40 + time * 60, 70, 24, 0, 7)
  context.fill()
  context.fillStyle = '#2c5c4f'
  context.beginPath()
  context.ellipse(WIDTH / 2, HEIGHT, 220, 70, 0, 0, 7)
  context.fill()
}

/** As base64, at one second of the picture. */
export function samplePicture(time: number): string {
  const canvas = Object.assign(document.createElement('canvas'), { width: WIDTH, height: HEIGHT })
  draw(canvas.getContext('2d')!, time)
  return canvas.toDataURL().replace(/^.*,/, '')
}

/** Without a length in the file, like a recording of a game. */
async function sampleVideo() {
  const { BufferTarget, CanvasSource, Output, WebMOutputFormat } = await import('mediabunny')
  const canvas = new OffscreenCanvas(WIDTH, HEIGHT)
  const context = canvas.getContext('2d')!
  const target = new BufferTarget()
  const output = new Output({ format: new WebMOutputFormat({ appendOnly: true }), target })
  const source = new CanvasSource(canvas, { codec: 'vp8', bitrate: 500_000 })
  output.addVideoTrack(source)
  await output.start()
  for (let frame = 0; frame < 40; frame++) {
    draw(context, frame / 10)
    await source.add(frame / 10, 0.1)
  }
  await output.finalize()
  return new Blob([target.buffer!], { type: 'video/webm' })
}
