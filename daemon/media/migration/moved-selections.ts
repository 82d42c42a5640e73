/*
 * Rewrites saved model selections from built-in providers to the plugins that replace them, and
 * supplies the messages for what can't be carried over. `createMediaMigrations` closes over the
 * list of moved vendors. Selections go through `migratedMediaModel` or, for 3D, `reference3D`;
 * boards are walked node by node down to the same functions. Changed values are copies and the
 * input is never mutated, so each layer detects a change by comparing references.
 */
import type { MediaModelUsage } from '#shared/core/contracts.ts'
import { isOneOf } from '#shared/core/outside-values.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import { AUDIO_KINDS, type AudioKind } from '#shared/media/audio/audio-kinds.ts'
import { legacyAudioPrompt } from '#shared/media/audio/audio-legacy.ts'
import {
  DOUBAO_RETIRED_PROVIDER,
  DOUBAO_RETIRED_RETRY,
  ELEVENLABS_RETIRED_PROVIDER,
  ELEVENLABS_RETIRED_RETRY,
  MINIMAX_RETIRED_PROVIDER,
  MINIMAX_RETIRED_RETRY,
  MODEL3D_RETIRED_PROVIDER,
  SEEDANCE_RETIRED_PROVIDER,
  SEEDANCE_RETIRED_RETRY,
} from '#shared/media/media-migration-errors.ts'
import type { Model3DOperation } from '#shared/media/model3d/model3d-operations.ts'
import { isModelRef, type ModelRef } from '#shared/models/model-ref.ts'
import { MEDIA_VENDORS, serves, type MediaVendorId } from './media-vendors.ts'
import type { Model3DMigration } from './model3d-references.ts'

/** The vendors that have moved to their plugins. */
export interface MovedVendors {
  media: readonly MediaVendorId[]
  model3D: readonly Model3DMigration[]
}

/**
 * With both lists empty every lookup misses, so selections, boards and jobs come back as they were
 * given.
 */
export const NOTHING_MOVED: MovedVendors = { media: [], model3D: [] }

interface StoredJob {
  toolId: string
  status: string
  model?: ModelRef
  error?: string
}

/**
 * `provider` is the refusal that `retired` returns, and `retry` replaces the error of a stored
 * job, though only for the tools listed.
 */
const MESSAGES: Record<MediaVendorId, { provider: string; retry: string; tools: string[] }> = {
  doubao: { provider: DOUBAO_RETIRED_PROVIDER, retry: DOUBAO_RETIRED_RETRY, tools: ['generate-audio'] },
  elevenlabs: {
    provider: ELEVENLABS_RETIRED_PROVIDER,
    retry: ELEVENLABS_RETIRED_RETRY,
    tools: ['generate-audio'],
  },
  minimax: { provider: MINIMAX_RETIRED_PROVIDER, retry: MINIMAX_RETIRED_RETRY, tools: ['generate-video'] },
  seedance: {
    provider: SEEDANCE_RETIRED_PROVIDER,
    retry: SEEDANCE_RETIRED_RETRY,
    tools: ['generate-image', 'generate-video'],
  },
}
const AUDIO_NODES = ['audio', 'speech', 'sound-effect', 'music', 'audio-scene']

export type MediaMigrations = ReturnType<typeof createMediaMigrations>

/**
 * Gives the saved selections of vendors that have moved the provider of their plugin. When nothing changes, each function
 * returns the very value that it was given: callers then write nothing.
 */
export function createMediaMigrations({ media, model3D: migrations }: MovedVendors) {
  const model3D = migrations.map(({ references }) => references)
  // Searches only vendors that have moved. One vendor can own several old providers, so this goes
  // from the provider's name to the vendor.
  const vendorOf = (provider: string) =>
    media.find((id) => MEDIA_VENDORS[id].providers.some(({ source }) => source === provider))

  /** "3d" means generating; the other operations are for `migratedModel3DSelection`. */
  function migratedMediaModel(model: ModelRef, kind: MediaModelUsage | 'audio'): ModelRef {
    if (kind === '3d') return reference3D(model)
    const providers = media.flatMap((id) => MEDIA_VENDORS[id].providers)
    const moved = providers.find(({ source }) => source === model.provider)
    // The provider alone isn't enough: the plugin must serve this model for this kind.
    // `MiniMax-H3` of `minimax-video-cn` moves to `plugin.brivalto.minimax.cn` for video, while an
    // id that isn't served keeps its old provider. The model id itself never changes here.
    return moved && serves(moved, model, kind) ? { ...model, provider: moved.target } : model
  }

  function migratedAudioSelection<Model>(model: Model, kind: AudioKind | undefined): Model | ModelRef {
    // `model` comes from requests and files that are checked only afterwards.
    if (!isModelRef(model) || (kind !== undefined && !isOneOf(AUDIO_KINDS, kind))) return model
    return migratedMediaModel(model, kind ?? 'audio')
  }

  // Generating keeps the model id and changes the provider. Processing belongs to the plugin's
  // connection, so it replaces the id too: `meshy-7` of `meshy` becomes `connection` of
  // `plugin.brivalto.meshy.meshy` for `animate`.
  function reference3D(model: ModelRef, operation?: Model3DOperation): ModelRef {
    const moved = model3D.find(({ source }) => source === model.provider)
    if (!moved) return model
    const { target, models, processing } = moved
    if (operation === 'remesh' || operation === 'retexture' || operation === 'animate')
      return processing?.operations.includes(operation)
        ? { ...model, provider: target, id: processing.id }
        : model
    const served = models.find(({ id }) => id === model.id)
    // Without an operation it's enough that the plugin serves the model; with one, the model's own
    // list must contain it.
    const isServed = served && (operation === undefined || served.operations.includes(operation))
    return isServed ? { ...model, provider: target } : model
  }

  /** Animation without a named model used to run on Meshy, so it gets the connection of Meshy's plugin. */
  function migratedModel3DSelection<Model>(model: Model, operation: Model3DOperation): Model | ModelRef {
    // Only `undefined` counts as no model. Any other value that isn't a model reference is
    // returned as it is and gets no default.
    if (model !== undefined) return isModelRef(model) ? reference3D(model, operation) : model
    const meshy = operation === 'animate' && model3D.find(({ source }) => source === 'meshy')
    return meshy && meshy.processing?.operations.includes('animate')
      ? { provider: meshy.target, id: meshy.processing.id }
      : model
  }

  // Returns the node itself unless its model changes. `migratedMediaBoard` relies on that to tell
  // whether the board needs writing.
  function movedNode(node: unknown): unknown {
    const { type, data } = asRecord(node)
    const content = asRecord(data)
    const withData = (changed: object) => ({ ...asRecord(node), data: { ...content, ...changed } })
    if (isOneOf(AUDIO_NODES, type)) {
      // A node type outside `AUDIO_KINDS` has no kind of its own, and its model is then looked up
      // as plain `audio`.
      const kind = isOneOf(AUDIO_KINDS, type) ? type : undefined
      const model = migratedAudioSelection(content.model, kind)
      if (model === content.model) return node
      // An old Seed Audio node gets its instruction when it is read, which stops once the provider is another.
      const place = kind === 'speech' ? 'text' : 'prompt'
      const text = content[place]
      // Without a kind, or with a text that isn't a string, only the model is replaced.
      const isWritten = kind && typeof text === 'string'
      return withData({
        model,
        ...(isWritten && { [place]: legacyAudioPrompt(content.model, kind, text) }),
      })
    }
    const model = migratedNodeModel(type, content)
    return model === content.model ? node : withData({ model })
  }

  // A 3D node without a saved operation counts as `image`. The saved one is cast without a check,
  // but an unknown value is in no list of operations and so leaves the model alone.
  function migratedNodeModel(type: unknown, { model, operation = 'image' }: Record<string, unknown>) {
    if (type === 'animate-3d') return migratedModel3DSelection(model, 'animate')
    if (type === 'model-3d') return migratedModel3DSelection(model, operation as Model3DOperation)
    return (type === 'image' || type === 'video') && isModelRef(model)
      ? migratedMediaModel(model, type)
      : model
  }

  /** What a stored job of a built-in vendor shows in place of its error. It can't be taken up again. */
  function retiredMediaRetry({ toolId, model, ...job }: StoredJob): string | undefined {
    const input = asRecord(asRecord(job).input) // jobs of older histories still have one
    // A model in the old `input` goes before the job's own, and image jobs keep theirs under
    // `imageModel`.
    const named = toolId === 'generate-image' ? (input.imageModel ?? model) : (input.model ?? model)
    const vendor = vendorOf(String(asRecord(named).provider))
    return vendor && MESSAGES[vendor].tools.includes(toolId) ? MESSAGES[vendor].retry : undefined
  }

  return {
    migratedMediaModel,
    migratedAudioSelection,
    migratedModel3DSelection,

    migratedMediaBoard<Board>(board: Board): Board {
      if (!isRecord(board) || !Array.isArray(board.nodes)) return board
      const before: unknown[] = board.nodes
      const nodes = before.map(movedNode)
      // One changed node makes a new board, in which the untouched nodes are still the same
      // objects.
      return nodes.every((node, index) => node === before[index]) ? board : { ...board, nodes }
    },

    mediaJobNotice<Job extends StoredJob>(job: Job): Job {
      const notice =
        job.status === 'failed' || job.status === 'cancelled' ? retiredMediaRetry(job) : undefined
      // The copy's `error` is replaced, not extended; the stored job that was passed in keeps its
      // own.
      return notice ? { ...job, error: notice } : job
    },

    /** The refusal of a built-in provider that has moved. */
    retired: (provider: string): string | undefined => {
      // All 3D vendors share one message, while the others each have their own. A provider that
      // hasn't moved gives `undefined`.
      if (model3D.some(({ source }) => source === provider)) return MODEL3D_RETIRED_PROVIDER
      const vendor = vendorOf(provider)
      return vendor && MESSAGES[vendor].provider
    },
  }
}
