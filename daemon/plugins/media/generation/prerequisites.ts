import { isRecord } from '#shared/core/record.ts'
import type { MediaTaskJournal } from '../../../media/jobs/media-task-journal/index.ts'
import { MediaTaskReuse } from '../../../media/jobs/media-task-reuse.ts'
import { outlastingShutdown } from '../../../media/jobs/submitted-once.ts'
import { Model3DGenerationError } from '../../../media/media-error.ts'
import type { MediaAdapters } from '../adapters.ts'
import type { AdapterNetwork } from '../network/index.ts'
import type { MediaInputFiles } from '../network/input-files.ts'
import {
  accountHash,
  offeredProviders,
  type MediaPlugins,
  type MediaProviderItem,
} from '../provider-items.ts'
import type { HostFetchAnswer, HostFetchRequest } from '../sandbox/index.ts'
import { isWrite } from './is-write.ts'

/** Shorter than a generation's own, which the service has waited for before. */
const SHUTDOWN_GRACE_MS = 4000

interface PrerequisiteRequest {
  item: MediaProviderItem
  request: HostFetchRequest
  /** The input of the generation's start. */
  input: unknown
  journal: MediaTaskJournal
  files: MediaInputFiles | undefined
}

interface Prerequisite extends PrerequisiteRequest {
  id: string
  shared: object
  account: string | null
}

/** Paid steps that many animations share, such as a character's rig. Kept in `plugin-media-reuse/`. */
export class SharedPrerequisites {
  #plugins: MediaPlugins
  #adapters: MediaAdapters
  #network: AdapterNetwork
  #store: MediaTaskReuse

  constructor(needs: {
    plugins: MediaPlugins
    adapters: MediaAdapters
    network: AdapterNetwork
    folder: string
  }) {
    this.#plugins = needs.plugins
    this.#adapters = needs.adapters
    this.#network = needs.network
    this.#store = new MediaTaskReuse(needs.folder)
  }

  /** Answers `host.reuse`. The signal ends only the wait: others may wait for the same step. */
  async resolve(asked: PrerequisiteRequest, signal: AbortSignal): Promise<HostFetchAnswer> {
    const { item, request, input, journal } = asked
    if (!isRecord(input) || input.operation !== 'animate')
      throw new Error('host.reuse needs a recoverable 3D animation')
    const { reuse: id, url: _url, ...others } = request
    if (typeof id !== 'string' || !/^[A-Za-z\d-]{1,100}$/.test(id) || Object.keys(others).length > 0)
      throw new Error('Invalid shared prerequisite request')

    // Animations with other actions can use the same rig.
    const { actionIds: _actionIds, ...shared } = input
    const account = accountHash(this.#plugins, item) ?? null
    const { id: plugin, digest } = item.entry
    const identity = {
      plugin,
      provider: item.provider.id,
      account,
      package: digest,
      kind: '3d',
      id,
      input: shared,
    }
    const step: Prerequisite = { ...asked, id, shared, account }
    const value = await journal.reference(`_reuse-${id}`, digest, identity, () =>
      this.#store.use(
        identity,
        (previous, shutdown) => this.#validate(step, previous, shutdown),
        (owner, shutdown) => this.#create(step, owner, shutdown),
        signal,
      ),
    )
    return { status: 200, headers: {}, body: JSON.stringify(value) }
  }

  close(): Promise<void> {
    return this.#store.close()
  }

  async #validate(step: Prerequisite, previous: unknown, signal: AbortSignal): Promise<boolean> {
    const result = await this.#run(step, previous, undefined, signal)
    if (isRecord(result) && Object.keys(result).length === 1 && typeof result.valid === 'boolean')
      return result.valid
    throw new Error('Shared task validation must return { valid: true } or confirmed expiry { valid: false }')
  }

  async #create(step: Prerequisite, owner: MediaTaskJournal, signal: AbortSignal): Promise<unknown> {
    const result = await this.#run(step, null, owner, signal)
    if (isRecord(result) && Object.keys(result).length === 1 && (result.value ?? null) !== null)
      return result.value
    throw new Error('Shared task creation must return { value } with a non-null value')
  }

  #run(step: Prerequisite, previous: unknown, owner: MediaTaskJournal | undefined, signal: AbortSignal) {
    return this.#adapters.run(step.item, {
      kind: '3d',
      step: 'reuse',
      args: [step.id, step.shared, previous],
      fetch: (request, stopped) => this.#fetch(step, request, owner, stopped),
      signal,
      Failure: Model3DGenerationError,
    })
  }

  /** The work may outlive its generation, so every request asks again whether it is still allowed. */
  async #fetch(
    { item, account, files }: Prerequisite,
    request: HostFetchRequest,
    owner: MediaTaskJournal | undefined,
    signal: AbortSignal,
  ): Promise<HostFetchAnswer> {
    const offered = await offeredProviders(this.#plugins)
    const isSame = offered.some(({ id, entry }) => id === item.id && entry.digest === item.entry.digest)
    if (!isSame || (accountHash(this.#plugins, item) ?? null) !== account)
      throw new Error("The shared task's plugin, permissions or account changed")

    const { submission, ...plain } = request
    if (plain.reuse !== undefined) throw new Error('Shared prerequisite hooks cannot nest host.reuse')
    const send = (until: AbortSignal) =>
      this.#network.fetch(item, plain as HostFetchRequest, { signal: until, files })
    if (submission !== undefined) {
      if (!owner || typeof submission !== 'string') throw new Error('Shared task validation is read-only')
      return owner.submit(submission, item.entry.digest, plain, async () => {
        using sending = outlastingShutdown(signal, { graceMs: SHUTDOWN_GRACE_MS })
        return await send(sending.signal)
      })
    }
    if (isWrite(request))
      throw new Error('Shared prerequisite writes require host.submit; validation is read-only')
    return send(signal)
  }
}
