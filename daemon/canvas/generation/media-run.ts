import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { ToolRun } from '#shared/media/tool-run.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { MediaProjects } from '../../media/files/project-media.ts'
import type { GenerationNodeType } from '../../tools/media-tools/canvas-run.ts'
import type { ToolRunner } from '../../tools/runner/index.ts'
import { mediaRequest, nodeRecipe, saveGeneratedMedia } from '../../tools/runner/media-generation.ts'
import { selectedModel } from '../../tools/runner/tool-request.ts'
import { revision } from '../canvas-workspace/files.ts'
import { jobAssetId, jobTitle } from './job-history.ts'
import { readNodeInputs } from './node-inputs.ts'
import type { NodeRun } from './runs.ts'

export interface MediaRunNeeds {
  projects: MediaProjects
  tools: Pick<ToolRunner, 'prepare' | 'runPrepared' | 'locate' | 'keptSentence' | 'keptFailure' | 'removeRun'>
}

/** A node of a board, with the nodes that it may read. */
export interface NodeOnBoard<Node extends AssetCanvasNode> {
  project: ProjectRecord
  nodes: readonly AssetCanvasNode[]
  node: Node
}

export async function prepareMediaRun(
  needs: MediaRunNeeds,
  { project, nodes, node }: NodeOnBoard<AssetCanvasNode<GenerationNodeType>>,
  by: 'agent' | undefined,
): Promise<NodeRun> {
  const { tools } = needs
  const { upstream, file, text } = await readNodeInputs(project.workspacePath, nodes, node)
  const recipe = nodeRecipe(node, (reference) => file(reference).path, text)
  const { toolId, request: asked } = await mediaRequest(project.workspacePath, recipe)
  const request = await tools.prepare(toolId, asked, project.id)
  const { prompt } = request
  let waiting: ToolRun | undefined

  return {
    job: {
      toolId,
      inputRevision: revision(request),
      title: jobTitle(prompt ?? 'Model 3D'),
      upstream,
      model: selectedModel(toolId, request),
      by,
    },
    isShown: (job) => node.data.assetId !== undefined && jobAssetId(job) === node.data.assetId,
    unsavedNote: () => waiting && tools.keptSentence(waiting),

    async generate(recoveryId, signal) {
      const run = await tools.runPrepared(toolId, request, signal, { recoveryId, projectId: project.id })
      waiting = run
      return async () => {
        waiting = undefined // a save that fails names the file itself
        const { id: assetId } = await saveGeneratedMedia(project, needs, { run, prompt })
        await tools.removeRun(run.id).catch(() => {}) // the file is in the project; a leftover run only takes up space
        return {
          job: { run },
          show: (now) =>
            now.type === node.type
              ? ({ ...now, data: { ...now.data, assetId } } as AssetCanvasNode)
              : undefined,
        }
      }
    },
  }
}
