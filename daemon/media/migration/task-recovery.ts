import { join } from 'node:path'
import type { Model3DOperation } from '#shared/media/model3d/model3d-operations.ts'
import { NATIVE_3D_PROVIDER_NAMES } from '#shared/media/model3d/model3d-presets.ts'
import { model3DModel } from '#shared/models/custom-models/index.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { model3DJournal } from '../jobs/model3d-journal.ts'
import { Model3DGenerationError, Model3DRequestNotSent } from '../media-error.ts'
import type {
  GeneratedModel3D,
  Model3DAnimationInput,
  Model3DClient,
  Model3DGenerationInput,
} from '../model3d/model3d.ts'
import { MODEL3D_CLIENTS } from '../vendors/index.ts'
import type { Model3DMigration } from './model3d-references.ts'

const SETTINGS_GONE = 'The original 3D model settings are unavailable for recovery'

/**
 * The plugin's key, while the plugin may be used; with `url`, only for a host that it may reach. Asked before every
 * request, so that a change takes effect at once.
 */
export type AuthorizeRecovery = (migration: Model3DMigration, url?: URL) => Promise<string | undefined>

interface Needs {
  dataDirectory: string
  migrations: readonly Model3DMigration[]
  authorize: AuthorizeRecovery
  request: typeof fetch
}

/** Finishes the paid 3D tasks that a built-in client started before its vendor moved. It never starts a new one. */
export class NativeModel3DRecovery {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** `undefined` when the selection isn't that of a vendor that has moved: then the live catalog serves the run. */
  async forTask(model: ModelRef | undefined, operation: Model3DOperation, recoveryId: string) {
    const { dataDirectory, migrations, authorize } = this.#needs
    // Animation without a named model used to run on Meshy.
    const vendor = model?.provider ?? (operation === 'animate' ? 'meshy' : undefined)
    const migration = migrations.find(({ references }) => references.source === vendor)
    if (!migration) return undefined
    if (!originalModel(migration, model, operation)) throw refused(SETTINGS_GONE)
    const apiKey = await authorize(migration)
    if (!apiKey)
      throw refused('Enable the migrated 3D plugin and configure its original API key to resume this task')

    const Client = MODEL3D_CLIENTS[migration.references.source]
    const client: Model3DClient = new Client({
      apiKey: () => apiKey,
      request: this.#guardedRequest(migration, apiKey),
      isEnabled: () => true,
    })
    const folder = join(dataDirectory, 'tools', 'model3d-tasks')
    const execution = await model3DJournal(folder, recoveryId, { requireExistingStage: true })
    return recoveryGenerator(migration, client, execution)
  }

  /** Checks the plugin before each request. A redirect would lead around the hosts that it may reach. */
  #guardedRequest(migration: Model3DMigration, apiKey: string): typeof fetch {
    const { authorize, request } = this.#needs
    return async (input, init) => {
      try {
        const url = new URL(input instanceof Request ? input.url : input)
        if (url.protocol !== 'https:' || url.username || url.password)
          throw refused('The native 3D recovery address must use HTTPS without credentials')
        init?.signal?.throwIfAborted()
        if ((await authorize(migration, url)) !== apiKey)
          throw refused('The 3D plugin connection changed during recovery')
        init?.signal?.throwIfAborted()
      } catch (cause) {
        const message =
          cause instanceof Model3DGenerationError
            ? cause.message
            : 'Native 3D recovery stopped before sending a request'
        throw new Model3DRequestNotSent(message, 409, { cause })
      }
      return request(input, { ...init, redirect: 'error' })
    }
  }
}

function recoveryGenerator(
  migration: Model3DMigration,
  client: Model3DClient,
  execution: Awaited<ReturnType<typeof model3DJournal>>,
) {
  return {
    resolveOperationModel: async (model: ModelRef | undefined, operation: Model3DOperation) =>
      originalModel(migration, model, operation)?.entry,

    async generate(input: Model3DGenerationInput, signal?: AbortSignal): Promise<GeneratedModel3D> {
      const original = originalModel(migration, input.model, input.operation ?? 'image')
      if (!original) throw refused(SETTINGS_GONE)
      return client.generate({ ...input, execution }, signal, original.settings)
    },

    async animate(input: Model3DAnimationInput, signal?: AbortSignal): Promise<GeneratedModel3D> {
      if (!client.animate) throw refused(SETTINGS_GONE)
      return client.animate({ ...input, execution }, signal)
    },
  }
}

/** The model with the settings that it had when the vendor moved, never with today's. */
function originalModel(
  { references: { source }, recovery }: Model3DMigration,
  model: ModelRef | undefined,
  operation: Model3DOperation,
) {
  if (model && model.provider !== source) return undefined
  const isGeneration = operation === 'image' || operation === 'text'
  const original = isGeneration ? recovery.models.find(({ id }) => id === model?.id) : recovery.processing
  if (!original) return undefined
  const { id, settings } = original
  const entry = model3DModel(source, NATIVE_3D_PROVIDER_NAMES[source], { id, name: id, settings })
  return entry.operations?.includes(operation) ? { entry, settings } : undefined
}

function refused(message: string) {
  return new Model3DGenerationError(message, 409)
}
