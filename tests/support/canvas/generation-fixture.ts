/*
 * Wires the tool runner, the canvas generation and the agents' media models to one temporary
 * project, with generators that return fixed bytes. `startGeneration` makes the store and the
 * mocks first, puts two media files into the workspace, loads the runner and only then builds the
 * generation on top of it. The runner, the generation inputs and the model listing share the same
 * audio and 3D objects, so a mock that a test changes is changed for all of them. The result hands
 * out these shared objects, and the generation closes when the test finishes.
 */
import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import type { MediaModelUsage } from '#shared/core/contracts.ts'
import type { AudioCatalogModel } from '#shared/media/audio/audio-catalog.ts'
import { MODEL_3D_MODELS } from '#shared/media/generation-config.ts'
import { imageModelsForProvider } from '#shared/media/image-models.ts'
import { tripoActions } from '#shared/media/model3d/model3d-operations.ts'
import type { ProjectType } from '#shared/projects/project-record.ts'
import {
  canvasPluginRunner,
  type NativeCanvasNodes,
} from '../../../daemon/canvas/generation/canvas-plugin-runner.ts'
import { CanvasGeneration } from '../../../daemon/canvas/generation/index.ts'
import type { RunNeeds } from '../../../daemon/canvas/generation/runs.ts'
import { ProviderAudio, type AudioAdapter } from '../../../daemon/media/audio/audio-generation.ts'
import { projectToolMedia } from '../../../daemon/media/files/project-media.ts'
import { generationInputs } from '../../../daemon/media/generation-inputs.ts'
import { MediaRequests } from '../../../daemon/media/media-requests.ts'
import { createMediaMigrations, NOTHING_MOVED } from '../../../daemon/media/migration/moved-selections.ts'
import type { ProviderModels3D } from '../../../daemon/media/model3d/provider-models3d.ts'
import { AgentMediaModels } from '../../../daemon/tools/media-tools/agent-media-models.ts'
import type { ImageGenerator } from '../../../daemon/tools/runner/image-kinds.ts'
import { ToolRunner, type ToolRunnerNeeds } from '../../../daemon/tools/runner/index.ts'
import type { VideoGenerator } from '../../../daemon/tools/runner/video-kind.ts'
import { makeGlb } from '../media/glb.ts'
import { testPicture } from '../media/media-providers.ts'
import { temporaryFolder } from '../temporary-folder.ts'
import { startCanvasStore } from './canvas-store.ts'

const STUDIO = { provider: 'studio', providerName: 'Studio' }
/**
 * The ids passed in run from `gpt-image-20` to `gpt-image-49` (20 + 29). The `map` then turns the
 * aspect ratio off for `gpt-image-49` and on for the others, so tests have a model of either kind.
 */
const IMAGE_MODELS = imageModelsForProvider(
  'studio',
  'Studio',
  Array.from({ length: 30 }, (_, at) => `gpt-image-${20 + at}`),
).map((model) => ({ ...model, supportsAspectRatio: model.id !== 'gpt-image-49' }))
const VIDEO_MODEL = {
  ...STUDIO,
  id: 'director',
  name: 'Director',
  durations: [4],
  resolutions: ['720p'],
  aspectRatios: ['16:9'],
  maxImageReferences: 2,
}
const AUDIO_MODEL: AudioCatalogModel = {
  ...STUDIO,
  id: 'singer',
  name: 'Singer',
  protocol: 'plugin',
  capabilities: { produces: ['speech', 'music'], formats: ['wav'] },
}

interface Options extends Partial<
  Pick<ToolRunnerNeeds, 'imageHook' | 'mediaMigrations' | 'model3DRecovery'>
> {
  type?: ProjectType
  native?: NativeCanvasNodes
}

/** The real tool runner and canvas over one project, without HTTP. Only the generators are mocks. */
export async function startGeneration({ type, native, ...hooks }: Options = {}) {
  const canvas = await startCanvasStore({ type })
  const mediaMigrations = createMediaMigrations(NOTHING_MOVED)
  const { projects, store, id, workspace } = canvas
  const dataDirectory = await temporaryFolder()
  const { images, videos, models3D, singer, picture, glb } = await mockGenerators()
  // Both files lie in the workspace's root, where a test can name them as inputs. They hold the
  // same bytes that the picture and 3D mocks return, so equal bytes alone don't prove that a
  // result came from a generator.
  await Promise.all([
    writeFile(join(workspace, 'hero.png'), picture),
    writeFile(join(workspace, 'hero.glb'), glb),
  ])

  // The real audio class runs over a single fake adapter, so its own logic is part of the test and
  // `singer.generate` is the place to inspect calls.
  const audio = new ProviderAudio(
    async () => [singer],
    () => ({}),
  )
  const requests = new MediaRequests(
    {
      image: async () => ({ models: IMAGE_MODELS, providers: [] }),
      video: async () => ({ models: [VIDEO_MODEL], providers: [] }),
    },
    () => undefined,
  )
  const inputs = generationInputs({ projects, requests, audio, models3D, default3DModel: () => undefined })
  const log = { info: vi.fn(), warn: vi.fn() }
  const media = projectToolMedia(projects)
  const runner = new ToolRunner({
    dataDirectory,
    images,
    videos,
    models3D,
    audio,
    inputs,
    media,
    // Goes by the project manager's answer alone; this callback itself doesn't look at the disk.
    hasFolder: async (projectId) => projects.get(projectId) !== undefined,
    log,
    mediaMigrations,
    // Passes the request on unchanged. The defaults stand before `...hooks`, so a caller's value
    // wins, even one given explicitly as `undefined`.
    imageHook: async (request) => request,
    model3DRecovery: { forTask: async () => undefined },
    cloud: { signedIn: async () => {} },
    ...hooks,
  })
  await runner.load()

  // The test gets this very set. The `off` callback below looks into it at each call, so a usage
  // added in the middle of a test counts from the next check on.
  const off = new Set<MediaModelUsage>()
  const models = new AgentMediaModels({
    projectId: id,
    requests,
    audio,
    models3D,
    runner,
    migrateAudio: mediaMigrations.migratedAudioSelection,
    defaults: () => ({}),
    off: (usage) => off.has(usage),
  })
  // Runs each operation at once, with no queue or lock around it.
  const writes: RunNeeds['writes'] = { write: (_projectId, operation) => operation() }
  // Each call builds another generation over the same store and runner, for tests that need a
  // second one on the same data. Only the one made below is closed at the end of the test; closing
  // others is up to the caller.
  const newGeneration = () =>
    new CanvasGeneration({
      store,
      projects,
      tools: runner,
      writes,
      warn() {},
      plugins: native && canvasPluginRunner({ native, projects }),
      mediaMigrations,
    })
  const generation = newGeneration()
  onTestFinished(() => generation.close())

  return {
    ...canvas,
    dataDirectory,
    images,
    videos,
    models3D,
    singer,
    audio,
    picture,
    log,
    off,
    runner,
    models,
    generation,
    newGeneration,
    writes,
    // Rejects while the folder doesn't exist yet, as `readdir` does, instead of giving an empty
    // list.
    storedRuns: () => readdir(join(dataDirectory, 'tools', 'runs')),
    /** The next picture arrives when `arrive` is called. `asked` resolves once it was requested. */
    holdPicture: () => {
      // The two promises point in opposite directions: the mock resolves `asked` to tell the test
      // that it was called, and the test resolves `arrived` to let the mock answer.
      const [asked, arrived] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
      // Holds one call only. Later calls fall back to the default mock, which answers at once, and
      // holding twice queues two held calls in order.
      images.generate.mockImplementationOnce(async (_input, signal) => {
        asked.resolve()
        // Without this, a cancelled request would wait until `arrive` is called. An abort after
        // `arrive` changes nothing, because a settled promise stays as it is.
        signal?.addEventListener('abort', () => arrived.reject(signal.reason))
        await arrived.promise
        return { bytes: picture, mediaType: 'image/png' }
      })
      return { asked: asked.promise, arrive: arrived.resolve }
    },
  }
}

/**
 * Makes new mocks for each fixture, so recorded calls don't leak from one to the next. The
 * generating methods are `vi.fn`, which a test can count or replace; the lookups are plain
 * functions with fixed answers.
 */
async function mockGenerators() {
  const [picture, glb] = await Promise.all([testPicture(), makeGlb()])
  const model = async () => ({ bytes: glb, mediaType: 'model/gltf-binary' as const })
  // One copy serves the catalog, the operation models and the lookup, so the three agree, and a
  // change to the array leaves the shared constant alone.
  const entries = [...MODEL_3D_MODELS]
  return {
    picture,
    glb,
    images: {
      generate: vi.fn<ImageGenerator['generate']>(async () => ({ bytes: picture, mediaType: 'image/webp' })),
      removeBackground: vi.fn<ImageGenerator['removeBackground']>(async () => ({
        bytes: picture,
        mediaType: 'image/png',
      })),
      backgroundRemovalModels: async () => [],
    },
    videos: {
      generate: vi.fn<VideoGenerator['generate']>(async () => ({
        bytes: Buffer.from('video'),
        mediaType: 'video/mp4',
      })),
    },
    models3D: {
      generate: vi.fn<ProviderModels3D['generate']>(model),
      animate: vi.fn<ProviderModels3D['animate']>(model),
      animations: async () => tripoActions(),
      catalog: async () => ({ models: entries, providers: [] }),
      operationModels: async () => entries,
      // Compares the provider only and takes the first match. Without a reference it looks for
      // `meshy`; an unknown provider gives `undefined`.
      resolveOperationModel: async (ref?: { provider: string }) =>
        entries.find(({ provider }) => provider === (ref?.provider ?? 'meshy')),
    },
    singer: {
      id: 'studio',
      name: 'Studio',
      configured: () => true,
      enabled: () => true,
      models: () => [AUDIO_MODEL],
      generate: vi.fn<AudioAdapter['generate']>(async ({ model }) => ({
        bytes: Buffer.from('sound'),
        mediaType: 'audio/wav',
        model,
      })),
    },
  }
}
