import { makeGlb } from '../glb.ts'
import type { Answer, MediaRequest } from '../media-providers.ts'
import { answerMeshyOrder } from './meshy-orders.ts'

/** Where results are downloaded, without a key. */
export const FILES = 'https://files.vendor.test'

/** What is generated. */
export interface VendorResults {
  image: Buffer
  video: Buffer
  audio: Buffer
  model: Buffer
}

export interface Exchange {
  /** Such as "POST /v3/files". */
  line: string
  body: MediaRequest['body']
  /** A paid request's new task, else the last segment of the path. */
  id: string
}

type Reply = (exchange: Exchange) => Answer | Promise<Answer>

/** The usual answers by request line, with the billed ones apart. Every task has ended when it is first asked for. */
export function vendorProtocols(results: VendorResults) {
  const actions = new Map<string, unknown[]>()
  const tripo = (data: object) => ({ code: 0, data })
  const glb = (id: string) => `${FILES}/model/${id}`
  const animation =
    (field: string, answer: Reply): Reply =>
    (exchange) => {
      actions.set(exchange.id, exchange.body[field])
      return answer(exchange)
    }
  let uploads = 0

  const paid: [RegExp, Reply][] = [
    [/^POST \/api\/v3\/contents\/generations\/tasks$/, ({ id }) => ({ id })],
    [
      /^POST \/api\/v3\/images\/generations$/,
      () => ({ data: [{ b64_json: results.image.toString('base64') }] }),
    ],
    [/^POST \/v2\/video_generation$/, ({ id }) => ({ task_id: id })],
    [/^POST \/v1\/(text-to-speech\/[^/]+|sound-generation|music)$/, () => results.audio],
    [/^POST \/v1\/speech-to-text$/, () => ({ text: ' Hello there. ', language_code: 'en' })],
    [/^POST \/api\/v3\/tts\/unidirectional$/, () => speechStream(results.audio, 1000)],
    [/^POST \/api\/v3\/tts\/create$/, () => ({ code: 0, audio: results.audio.toString('base64') })],
    [/^POST \/openapi\/v2\/animations$/, animation('action_ids', answerMeshyOrder)],
    [/^POST \/openapi\/v2\/((text|(multi-)?image)-to-3d|retexture|remesh|rigging)$/, answerMeshyOrder],
    [/^POST \/v3\/animations\/retarget$/, animation('animations', ({ id }) => tripo({ task_id: id }))],
    [/^POST \/v3\/(generation|mesh|models|animations)\/[\w-]+$/, ({ id }) => tripo({ task_id: id })],
    [
      /^POST \/api\/v2\/rodin(_texture_only)?$/,
      ({ id }) => ({ uuid: id, jobs: { subscription_key: `for-${id}` } }),
    ],
  ]
  const free: [RegExp, Reply][] = [
    [
      /^GET \/api\/v3\/contents\/generations\/tasks\/[^/]+$/,
      () => ({ status: 'succeeded', content: { video_url: `${FILES}/video` } }),
    ],
    [
      /^GET \/v2\/query\/video_generation\/[^/]+$/,
      () => ({ task: { status: 'succeeded', content: { url: `${FILES}/video` } } }),
    ],
    [/^GET \/v2\/voices$/, () => ({ voices: [{ voice_id: 'narrator', name: 'Narrator' }], has_more: false })],
    [/^GET \/openapi\/v2\/balance$|^GET \/api\/v2\/check_balance$/, () => ({ balance: 100 })],
    [
      /^GET \/openapi\/v2\/animations\/library$/,
      () => Array.from({ length: 40 }, (_, id) => ({ action_id: id, name: `Action ${id}` })),
    ],
    [
      /^GET \/openapi\/v2\/tasks\/[^/]+$/,
      ({ id }) => ({
        id,
        status: 'SUCCEEDED',
        expires_at: Date.now() + 86_400_000,
        output: { model_urls: { glb: glb(id) }, animation_glb_url: glb(id) },
      }),
    ],
    [/^POST \/v3\/files$/, () => tripo({ file_token: `file-${++uploads}` })],
    [/^GET \/v3\/account\/balance$/, () => tripo({ balance: 100, frozen: 5 })],
    [
      /^GET \/v3\/tasks\/[^/]+$/,
      ({ id }) =>
        tripo({ status: 'success', output: { model_url: glb(id), riggable: true, rig_type: 'biped' } }),
    ],
    [/^POST \/api\/v2\/status$/, () => ({ jobs: [{ status: 'Done' }] })],
    [
      /^POST \/api\/v2\/download$/,
      ({ body }) => ({ list: [{ name: 'preview.webp' }, { name: 'base.GLB', url: glb(body.task_uuid) }] }),
    ],
    [/^GET \/image$/, () => results.image],
    [/^GET \/video$/, () => results.video],
    [
      /^GET \/model\//,
      ({ id }) =>
        actions.has(id) ? makeGlb(actions.get(id)!.map((action) => `Clip ${String(action)}`)) : results.model,
    ],
  ]
  return { paid, free }
}

/** Doubao's answer to speech synthesis: one line for each piece of the audio, then the closing event. */
export function speechStream(audio: Buffer, pieceBytes: number): Buffer {
  const events: object[] = []
  for (let start = 0; start < audio.length; start += pieceBytes)
    events.push({ code: 0, data: audio.toString('base64', start, start + pieceBytes) })
  events.push({ code: 20_000_000, message: '完成', usage: { text_words: 12 } })
  return Buffer.from(events.map((event) => JSON.stringify(event)).join('\n'))
}
