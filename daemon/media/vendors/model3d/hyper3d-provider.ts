import { withCode } from '#shared/core/known-errors.ts'
import { isOneOf, trimmedText } from '#shared/core/outside-values.ts'
import { asList, asRecord, ownEntry } from '#shared/core/record.ts'
import type { Model3DBalance } from '#shared/media/model3d/model3d-catalog.ts'
import { VENDOR_API_ORIGINS } from '#shared/media/vendors.ts'
import type { Model3DUsageSettings } from '#shared/models/custom-models/index.ts'
import { Model3DGenerationError } from '../../media-error.ts'
import type { GeneratedModel3D, Model3DClient, Model3DGenerationInput } from '../../model3d/model3d.ts'
import { taskFailure } from '../../requests/provider-refusal.ts'
import { ClientFrame, type Model3DClientOptions } from './client-frame.ts'
import { asFormData, asJournalInput, hyper3DFields } from './hyper3d-form.ts'
import { GLB, refused } from './request-checks.ts'
import type { Model3DVendor, VendorRun } from './vendor-run.ts'

const CHECK_DASHBOARD = 'Check your provider dashboard before retrying'
const JOB_STATES = ['Waiting', 'Generating', 'Done', 'Failed']
const MIN_THROTTLE_MS = 5000
const MAX_THROTTLE_MS = 300_000
const ERROR_MESSAGES = {
  API_INSUFFICIENT_FUNDS: 'Your Hyper3D credits are insufficient',
  API_OBJECT_NOT_FOUND_ON_IMAGE: 'No supported object was found in the reference image',
  IMAGE_CONTENT_VIOLATION: 'Hyper3D could not accept the reference image',
}

class Hyper3DThrottled extends Model3DGenerationError {
  readonly retryAfterMs: number

  /** `retryAfter` is the header: seconds or an HTTP date. */
  constructor(retryAfter: string) {
    super('Hyper3D is temporarily rate limited', 429)
    const asked = /^\d+$/.test(retryAfter) ? Number(retryAfter) * 1000 : Date.parse(retryAfter) - Date.now()
    this.retryAfterMs = Math.min(MAX_THROTTLE_MS, Math.max(MIN_THROTTLE_MS, asked || 0))
  }
}

const HYPER3D: Model3DVendor = {
  protocol: 'hyper3d',
  name: 'Hyper3D',
  pollIntervalMs: 5000,
  baseUrl: (custom = `${VENDOR_API_ORIGINS.hyper3d}/api/v2`) => custom,
  refusal(answer) {
    const { ok, status, headers } = answer
    const { error, message } = answer.body
    if (ok && (Array.isArray(error) ? error.length === 0 : !error)) return undefined
    const sentence = answer.withoutKeys(trimmedText(message))
    if (status === 401 || (status === 403 && !sentence))
      return withCode('vendor_key_refused', new Model3DGenerationError('Hyper3D API key was rejected', 503), {
        name: 'Hyper3D',
      })
    if (status === 429 || error === 'API_PARALLELISM_LIMIT_REACHED')
      return new Hyper3DThrottled(headers.get('retry-after') ?? '')
    const reason =
      ownEntry(ERROR_MESSAGES, trimmedText(error)) ??
      (sentence ? `Hyper3D: ${sentence}` : 'Hyper3D could not accept this request')
    return new Model3DGenerationError(reason, status >= 500 ? 502 : 400)
  },
  unanswered: (_error, { path }) =>
    new Model3DGenerationError(
      path.startsWith('rodin')
        ? `Hyper3D submission could not be confirmed. ${CHECK_DASHBOARD}`
        : 'Could not reach Hyper3D',
    ),
  downloadFailed: () => new Model3DGenerationError('Hyper3D GLB download failed'),
}

/** Rodin with the person's own key; the account's free allowance is `../../model3d/cloud-models/`. */
export class Hyper3DProvider implements Model3DClient {
  #frame: ClientFrame

  constructor(options: Model3DClientOptions) {
    this.#frame = new ClientFrame(HYPER3D, options)
  }

  generate(
    input: Model3DGenerationInput,
    signal?: AbortSignal,
    settings?: Model3DUsageSettings,
  ): Promise<GeneratedModel3D> {
    return this.#frame.run({ signal, execution: input.execution }, async (run) => {
      const fields = hyper3DFields(input, this.#frame.settings(input.model, settings))
      const path = input.operation === 'retexture' ? 'rodin_texture_only' : 'rodin'
      const { uuid, subscriptionKey } = await run.submitted(
        'generate',
        () => asJournalInput(fields),
        () => submit(run, path, asFormData(fields)),
      )
      const outcome = await run.following(uuid, async () => {
        await run.pause()
        return run.poll(() => checkJobs(run, subscriptionKey))
      })
      if (outcome === 'Failed') throw taskFailure(refused('Hyper3D could not generate this model'), '')
      const bytes = await run.following(uuid, async () => run.download(await glbUrl(run, uuid)))
      return { bytes, mediaType: GLB, requestId: uuid }
    })
  }

  accountBalance(signal?: AbortSignal): Promise<Model3DBalance> {
    return this.#frame.run({ signal }, async (run) => {
      const { balance } = (await run.send({ path: 'check_balance' })).body
      if (typeof balance !== 'number') throw new Model3DGenerationError('Hyper3D returned an invalid balance')
      return { balance }
    })
  }
}

async function submit(run: VendorRun, path: string, form: FormData) {
  const { body } = await run.send({ path, body: form })
  const uuid = trimmedText(body.uuid)
  const subscriptionKey = trimmedText(asRecord(body.jobs).subscription_key)
  if (!uuid || !subscriptionKey)
    throw new Model3DGenerationError(`Hyper3D returned no task credentials. ${CHECK_DASHBOARD}`)
  return { uuid, subscriptionKey }
}

/** `undefined` while the task runs. A throttled request is waited out, however often it happens. */
async function checkJobs(run: VendorRun, subscriptionKey: string) {
  const call = { path: 'status', json: { subscription_key: subscriptionKey }, waitsOutThrottle: true }
  const answer = await run.ask(call).catch(async (error: unknown) => {
    if (!(error instanceof Hyper3DThrottled)) throw error
    await run.pause(error.retryAfterMs)
  })
  if (!answer) return undefined
  const states = asList(answer.body.jobs).map((job) => asRecord(job).status)
  if (states.length === 0 || !states.every((state) => isOneOf(JOB_STATES, state)))
    throw new Model3DGenerationError('Hyper3D returned an invalid task status')
  if (states.includes('Failed')) return 'Failed'
  return states.every((state) => state === 'Done') ? 'Done' : undefined
}

async function glbUrl(run: VendorRun, uuid: string) {
  const { body } = await run.ask({ path: 'download', json: { task_uuid: uuid } })
  const file = asList(body.list)
    .map(asRecord)
    .find(({ name }) => /\.glb$/i.test(trimmedText(name)))
  const url = URL.parse(trimmedText(file?.url))
  if (!url) throw new Model3DGenerationError('Hyper3D completed without a GLB artifact')
  if (url.protocol !== 'https:' || url.username || url.password)
    throw new Model3DGenerationError('Hyper3D completed without a valid GLB artifact')
  return url.href
}
