import { stat } from 'node:fs/promises'
import type { AssetCanvasNode, CanvasReference } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { getWorkspaceMedia } from '../../projects/workspace/resolve.ts'
import { registerCanvasAsset } from '../canvas-assets.ts'
import { revision } from '../canvas-workspace/files.ts'
import type { CanvasPluginRunner, PluginInput } from './canvas-plugin-runner.ts'
import { jobTitle } from './job-history.ts'
import type { NodeOnBoard } from './media-run.ts'
import { readNodeInputs } from './node-inputs.ts'
import type { NodeRun } from './runs.ts'

type PluginNode = AssetCanvasNode<'plugin'>

export async function preparePluginRun(
  plugins: CanvasPluginRunner,
  { project, nodes, node }: NodeOnBoard<PluginNode>,
): Promise<NodeRun> {
  const { workspacePath } = project
  const { node: kind, params } = node.data
  const described = await plugins.describe(project, kind)
  // An input that an update of the plugin took away isn't read, so what it links to can't stop the run.
  const linked = Object.entries(node.data.inputs).filter(([id]) => described?.inputs.includes(id) ?? true)
  const narrowed = { ...node, data: { ...node.data, inputs: Object.fromEntries(linked) } }
  const sources = await readNodeInputs(workspacePath, nodes, narrowed)

  const inputs: Record<string, PluginInput[]> = {}
  const signature: Record<string, string[]> = {}
  for (const [id, references] of linked) {
    const values = await Promise.all(
      references.map((reference) => inputValue(workspacePath, sources, reference)),
    )
    inputs[id] = values.map(({ value }) => value)
    signature[id] = values.map(({ key }) => key)
  }

  return {
    job: {
      toolId: 'plugin-node',
      inputRevision: revision({ node: kind, params, inputs: signature, package: described?.package }),
      title: jobTitle(node.title?.trim() || kind),
      upstream: sources.upstream,
    },
    isShown: ({ pluginOutput }) => pluginOutput !== undefined && pluginOutput === outputKey(node.data),

    async generate(_job, signal) {
      const result = await plugins.run(project, { node: kind, params, inputs }, signal)
      return async () => {
        const output =
          'text' in result
            ? result
            : { assetId: (await registerCanvasAsset(workspacePath, { relativePath: result.path })).id }
        return {
          job: { pluginOutput: outputKey(output) },
          output: { type: 'plugin', kind, data: output },
        }
      }
    },
  }
}

/** `key` stands for the value in the run's identity. A file that is changed in place keeps its asset id. */
async function inputValue(
  workspace: string,
  sources: Awaited<ReturnType<typeof readNodeInputs>>,
  reference: CanvasReference,
): Promise<{ value: PluginInput; key: string }> {
  const text = sources.text(reference)
  if (text !== undefined) return { value: { type: 'text', text }, key: `text:${revision(text)}` }
  const { assetId, path } = sources.file(reference)
  const { mediaType, absolutePath, contentType } = await getWorkspaceMedia(workspace, path)
  const { size, mtimeMs } = await stat(absolutePath)
  return {
    value: { type: mediaType, path: absolutePath, contentType },
    key: `asset:${assetId}:${size}:${mtimeMs}`,
  }
}

function outputKey({ assetId, text }: Pick<PluginNode['data'], 'assetId' | 'text'>) {
  if (assetId) return `asset:${assetId}`
  return text === undefined ? undefined : `text:${revision(text)}`
}
