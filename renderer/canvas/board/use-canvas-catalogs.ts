import { useMemo } from 'react'
import { definedOnly } from '#shared/core/record.ts'
import { AUDIO_KINDS } from '#shared/media/audio/audio-kinds.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { onModelsChanged } from '../../client/models-changed.ts'
import { onPluginsChanged } from '../../client/plugin-changes.ts'
import {
  getAudioModelCatalog,
  getImageModelCatalog,
  getModel3DCatalog,
  getVideoModelCatalog,
  listModel3DOperations,
} from '../../client/requests/media-models.ts'
import { listPluginCanvasNodes } from '../../client/requests/plugin-pages.ts'
import { useRead } from '../../client/use-read.ts'
import { useOptionalAuth } from '../../shell/account/auth-context.ts'
import { useWindowClosing } from '../../shell/window/close-guard.ts'
import { useTextModelCatalog } from '../../widgets/models/use-model-catalog.ts'
import type { CanvasCatalogs } from '../model/catalogs.ts'

/** The quota of a cloud provider changes as it is used, from any computer. */
const CLOUD_QUOTA_INTERVAL = 30_000

const NO_MODELS = { models: [], providers: [] }
const NONE: never[] = []

/**
 * The models that a project's nodes can use; a catalog that fails counts as empty. `settled` is false until those
 * have answered that nodes are fitted to.
 */
export function useCanvasCatalogs(project: ProjectRecord): { catalogs: CanvasCatalogs; settled: boolean } {
  const enabled = !useWindowClosing()
  const follow = { enabled, reloadOn: onModelsChanged }
  const image = useRead(['canvas-catalog', 'image'], getImageModelCatalog, follow)
  const video = useRead(['canvas-catalog', 'video'], getVideoModelCatalog, follow)
  const audio = useRead(['canvas-catalog', 'audio'], getAudioModelCatalog, follow)
  const operations = useRead(['canvas-catalog', '3d-operations'], listModel3DOperations, follow)
  const model3D = useRead(['canvas-catalog', '3d'], getModel3DCatalog, follow)
  const hasQuota = model3D.data?.providers.some(
    ({ cloud }) => cloud && cloud.availability !== 'sign_in_required',
  )
  useRead(['canvas-catalog', '3d'], getModel3DCatalog, {
    enabled: enabled && hasQuota === true,
    interval: CLOUD_QUOTA_INTERVAL,
  })
  const plugins = useRead(
    ['plugin-canvas', project.id],
    async () => (await listPluginCanvasNodes(project.id)).nodes,
    { enabled, reloadOn: onPluginsChanged },
  )
  const text = useTextModelCatalog()
  const hasAccounts = useOptionalAuth()?.available === true

  // The project's record is replaced on every change of its preview; its choices mostly stay the same.
  const choices = JSON.stringify(project.mediaModelDefaults ?? {})
  const media = useMemo(() => {
    const chosen = JSON.parse(choices) as NonNullable<ProjectRecord['mediaModelDefaults']>
    const audioDefaults = AUDIO_KINDS.map(
      (kind) => [kind, chosen[kind] ?? audio.data?.defaultModels?.[kind]] as const,
    )
    return {
      image: { ...(image.data ?? NO_MODELS), defaultModel: chosen.image ?? image.data?.defaultModel },
      video: { ...(video.data ?? NO_MODELS), defaultModel: chosen.video ?? video.data?.defaultModel },
      model3D: {
        ...(model3D.data ?? NO_MODELS),
        // Nobody can sign in to the free cloud without an account service.
        providers: (model3D.data ?? NO_MODELS).providers.filter(({ cloud }) => !cloud || hasAccounts),
        defaultModel: chosen['3d'] ?? model3D.data?.defaultModel,
      },
      audio: { ...(audio.data ?? NO_MODELS), defaultModels: definedOnly(Object.fromEntries(audioDefaults)) },
      model3DOperations: operations.data ?? NONE,
    }
  }, [choices, image.data, video.data, model3D.data, audio.data, operations.data, hasAccounts])

  return {
    catalogs: useMemo(
      () => ({ ...media, text, pluginNodes: plugins.data ?? NONE }),
      [media, text, plugins.data],
    ),
    settled: [image, video, model3D, operations].every(
      ({ data, error }) => data !== undefined || error !== undefined,
    ),
  }
}
