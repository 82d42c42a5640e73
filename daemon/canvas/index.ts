import { setImmediate as nextTurn } from 'node:timers/promises'
import { boardContentValidator, boardFileValidator } from '#shared/canvas/canvas-validators.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { EventStreams } from '../core/http/event-stream.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { refusedAs } from '../core/http/refused-as.ts'
import type { ModelServices } from '../models/index.ts'
import type { ProjectManager } from '../projects/project-manager/index.ts'
import { canvasTextRoutes } from '../text/canvas-text-routes.ts'
import type { TextModels } from '../text/text-models/index.ts'
import { canvasFileProblem } from './agent-tools/canvas-check.ts'
import { createCanvasTools } from './agent-tools/index.ts'
import { resolveCanvasTextReferences } from './canvas-text-references.ts'
import { createCanvasWatches } from './canvas-watch.ts'
import { removeCanvasAssetReferences, renameCanvasDocumentLinks } from './canvas-workspace/asset-links.ts'
import { CanvasStore } from './canvas-workspace/index.ts'
import { keepMessageFiles } from './canvas-workspace/message-files.ts'
import type { MediaMigrations } from './canvas-workspace/opening.ts'
import { gameDesignMetadata, gameDesignReference } from './game-design-context.ts'
import { canvasPluginRunner, type NativeCanvasNodes } from './generation/canvas-plugin-runner.ts'
import { CanvasGeneration, type CanvasGenerationNeeds, type JobMigrations } from './generation/index.ts'
import type { MediaOperationServices } from './generation/media-operations.ts'
import { registerCanvasRoutes } from './routes/index.ts'

interface Needs
  extends
    Pick<CanvasGenerationNeeds, 'tools' | 'writes' | 'warn'>,
    Pick<MediaOperationServices, 'mediaTools' | 'audio'> {
  projects: ProjectManager
  streams: EventStreams
  models: Pick<ModelServices, 'agentSettings' | 'providerEnabled'>
  textModels: TextModels
  mediaMigrations: MediaMigrations & JobMigrations
  nativePlugins: NativeCanvasNodes
}

/** Boards, documents and tables: their store, routes and event stream, and what agents and other subsystems get of them. */
export function createCanvasServices(needs: Needs) {
  const { projects, streams, models, textModels, mediaMigrations } = needs
  const { tools, writes, warn, mediaTools, audio, nativePlugins: native } = needs
  const store = new CanvasStore(projects, mediaMigrations)
  const plugins = canvasPluginRunner({ native, projects })
  const generation = new CanvasGeneration({ store, projects, tools, writes, warn, plugins, mediaMigrations })
  const watch = createCanvasWatches()

  return {
    store,
    generation,

    /** For the project registry, when it deletes or renames recorded media, and when a project is copied or removed. */
    references: {
      removeAssets: (project: ProjectRecord, assetIds: string[]) =>
        store.withCanvasLock(project.workspacePath, () => removeCanvasAssetReferences(project, assetIds)),
      renameDocumentLinks: ({ workspacePath }: ProjectRecord, from: string, to: string) =>
        store.withCanvasLock(workspacePath, () => renameCanvasDocumentLinks(workspacePath, from, to)),
      keepMessageFiles: (project: ProjectRecord) =>
        store.withCanvasLock(project.workspacePath, () => keepMessageFiles(project)),
    },

    fileProblem: canvasFileProblem,
    agentTools: (project: ProjectRecord) => createCanvasTools(project, { store, generation }),
    designContext: gameDesignMetadata,
    designDocuments: {
      async snapshot(project: ProjectRecord, documentId?: string) {
        const detail = await store.read(project.id, documentId).catch(refusedAs(400))
        return detail && { id: detail.document.id, context: gameDesignReference(detail) }
      },
    },

    /** Compiling the board checkers blocks the event loop; otherwise the first board to open would wait for it. */
    async warmUp() {
      for (const validator of [boardFileValidator, boardContentValidator]) {
        await nextTurn()
        validator.check(undefined)
      }
    },

    routes(server: HttpServer) {
      registerCanvasRoutes(server, {
        store,
        generation,
        projects,
        streams,
        watch,
        writes,
        mediaTools,
        audio,
      })
      canvasTextRoutes(server, {
        projects,
        textModels,
        providerEnabled: models.providerEnabled,
        defaultReasoningLevel: (folder) => models.agentSettings.defaultReasoningLevel(folder),
        canvas: {
          read: (projectId, documentId) => store.read(projectId, documentId),
          table: (projectId, tableId) => store.table(projectId, tableId),
          references: resolveCanvasTextReferences,
        },
      })
    },
  }
}
