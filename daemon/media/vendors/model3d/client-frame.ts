import { withCode } from '#shared/core/known-errors.ts'
import { model3DPreset } from '#shared/media/model3d/model3d-presets.ts'
import type { Model3DUsageSettings } from '#shared/models/custom-models/index.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { Model3DJournal } from '../../jobs/model3d-journal.ts'
import { Model3DGenerationError } from '../../media-error.ts'
import type { CustomModel3DConnection } from '../../model3d/provider-models3d.ts'
import { keyHeaders } from '../../requests/keyed-request.ts'
import { VendorRun, type Model3DVendor } from './vendor-run.ts'

export interface Model3DClientOptions {
  /** Read once at the start of each operation. */
  apiKey: () => string | undefined
  request: typeof fetch
  /** In place of the vendor's own interval. */
  pollIntervalMs?: number
  /** Always on by default. */
  isEnabled?: () => boolean
  connection?: CustomModel3DConnection
}

interface Operation {
  signal: AbortSignal | undefined
  execution?: Model3DJournal
}

/** What stands around every operation of a 3D client: the switch and the key. */
export class ClientFrame {
  #vendor: Model3DVendor
  #options: Model3DClientOptions

  constructor(vendor: Model3DVendor, options: Model3DClientOptions) {
    this.#vendor = vendor
    this.#options = options
  }

  /** The settings in force for a model; `undefined` when there are none of this vendor's protocol. */
  settings(
    { provider, id }: ModelRef,
    given: Model3DUsageSettings | undefined,
  ): Model3DUsageSettings | undefined {
    const settings = given ?? this.#options.connection?.settings ?? model3DPreset(provider, id)?.settings
    return settings?.protocol === this.#vendor.protocol ? settings : undefined
  }

  async run<Result>(
    { signal, execution }: Operation,
    work: (run: VendorRun) => Promise<Result>,
  ): Promise<Result> {
    const vendor = this.#vendor
    const { request, connection, isEnabled, pollIntervalMs = vendor.pollIntervalMs } = this.#options
    if (isEnabled?.() === false)
      throw withCode(
        'provider_disabled',
        new Model3DGenerationError(`${vendor.name} provider is disabled`, 409),
      )
    const apiKey = this.#options.apiKey() ?? ''
    if (!apiKey && connection?.authentication !== 'none')
      throw withCode(
        'vendor_not_connected',
        new Model3DGenerationError(`${vendor.name} API key is not configured`, 503),
        { name: vendor.name },
      )

    const baseUrl = vendor.baseUrl(connection?.baseUrl)
    const headers = keyHeaders({ ...connection, baseUrl, apiKey })
    const scopeUrl = vendor.scopeUrl?.(connection?.baseUrl) ?? baseUrl
    const scope = JSON.stringify([scopeUrl, apiKey, connection?.headers, connection?.authentication])
    signal?.throwIfAborted()
    try {
      return await work(
        new VendorRun({ vendor, request, baseUrl, headers, scope, pollIntervalMs, execution, signal }),
      )
    } catch (error) {
      signal?.throwIfAborted()
      throw error
    }
  }
}
