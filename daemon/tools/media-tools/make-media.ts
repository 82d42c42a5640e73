/*
 * Runs one generation for a media tool and turns what came out into the tool's answer.
 * generationContext binds a project to its services and hands out makeMedia, which wraps the
 * caller's settings callback in a check against the kinds of media that are off. The order then
 * goes to makeOnCanvas if the project has a canvas and to makeFile if not, and both return a Made
 * that madeResult words for the agent. The callback gets a function that turns a workspace path
 * into a reference, so one tool body serves both routes.
 */
import { basename } from 'node:path'
import Type from 'typebox'
import type { CanvasFileNode, CanvasReference } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { ownEntry } from '#shared/core/record.ts'
import { runOutput, type ToolRun, type ToolRunFile } from '#shared/media/tool-run.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { readProjectAssets, registerProjectAsset } from '../../projects/asset-registry/index.ts'
import { getWorkspaceMedia } from '../../projects/workspace/resolve.ts'
import { mediaRequest, nodeRecipe, saveGeneratedMedia } from '../runner/media-generation.ts'
import { textResult } from '../tool-definition.ts'
import type { AgentMediaModels } from './agent-media-models.ts'
import {
  runCanvasNode,
  type GenerationCanvas,
  type GenerationNodeType,
  type NodeSettings,
  type Placement,
} from './canvas-run.ts'
import type { MediaToolServices } from './index.ts'

/**
 * Begins with a space, like the next text, because tools append both straight to the end of their
 * description.
 */
const ON_BOARD =
  ' The result goes on the canvas as a node: a new one beside the others, or a new version of nodeId. The result says where.'
const SOURCES_FIRST =
  ' For a game asset, call asset_search first unless you already searched for it in this conversation: the asset sources the person turned on may already have a suitable one, and asset_use adds it.'

/** The arguments that every generation tool ends with. */
export const placement = {
  boardId: Type.Optional(
    Type.String({
      minLength: 1,
      maxLength: 100,
      description: 'The board to put the result on; defaults to the first.',
    }),
  ),
  nodeId: Type.Optional(
    Type.String({
      minLength: 1,
      maxLength: 120,
      description:
        "A node of this kind on that board to generate a new version of, such as one made by an earlier call. Settings left out keep the node's.",
    }),
  ),
  title: Type.Optional(
    Type.String({
      minLength: 1,
      maxLength: 200,
      description: 'A short label for the node, such as Hero idle.',
    }),
  ),
}

export function mediaModelParameter(description = 'Override the project or global default generation model') {
  return Type.Object(
    {
      provider: Type.String({ description: 'Model provider ID' }),
      id: Type.String({ description: 'Provider model ID' }),
    },
    { description },
  )
}

/** Whether a redone node keeps its provider. Another one refuses its options, and doesn't have its voices. */
export function keepsProvider(node: { model?: ModelRef } | undefined, model: ModelRef | undefined): boolean {
  // A call without a node, or a node without a stored model, counts as keeping the provider. A
  // node that has a model, compared with an undefined one, doesn't.
  return !node?.model || node.model.provider === model?.provider
}

interface Made {
  run: ToolRun
  output: ToolRunFile
  /** The saved file's path in the workspace. */
  path: string
  /**
   * The file's id in the project's asset registry, set on both routes.
   */
  assetId: string
  /**
   * Set only by makeOnCanvas. Without it madeResult leaves out every sentence about nodes.
   */
  canvas?: { boardId: string; nodeId: string }
}

/**
 * One request as makeMedia passes it on. Its settings are already the checked ones, so neither
 * route has to ask again whether the kind is on.
 */
interface Order<Type extends GenerationNodeType> {
  type: Type
  target: Placement
  settings: NodeSettings<Type>
  signal: AbortSignal | undefined
}

export type GenerationContext = ReturnType<typeof generationContext>

/** What the generation tools of one project share. */
export function generationContext(
  project: ProjectRecord,
  services: MediaToolServices,
  hasAssetSearch: boolean,
) {
  const { runner, models } = services
  // A plugin project is treated as having no canvas even when the services carry one, which sends
  // its orders to makeFile.
  const canvas = project.type === 'plugin' ? undefined : services.canvas

  async function makeMedia<Type extends GenerationNodeType>(
    type: Type,
    target: Placement,
    given: NodeSettings<Type>,
    signal: AbortSignal | undefined,
  ): Promise<Made> {
    signal?.throwIfAborted()
    // The check sits inside the callback because what it looks at, such as an audio node's kind or
    // an image node's backgroundRemoval, is only known once the input is merged with the node
    // being redone. A refusal rejects the callback, so in makeFile it comes before the runner is
    // asked for anything.
    const settings: NodeSettings<Type> = async (reference, current) => {
      const data = await given(reference, current)
      await assertNodeOn(models, transientNode(type, data))
      return data
    }
    const order = { type, target, settings, signal }
    return canvas ? makeOnCanvas(project, canvas, order) : makeFile(project, services, order)
  }

  return {
    project,
    runner,
    models,
    canvas,
    makeMedia,
    onBoard: canvas ? ON_BOARD : '',
    sourcesFirst: hasAssetSearch ? SOURCES_FIRST : '',
  }
}

/** Refuses a node whose kind of media the person turned off for the agent. Removing a background is never off. */
export async function assertNodeOn(models: AgentMediaModels, node: CanvasFileNode) {
  // Audio is asked about by kind and model, since speech can be off while music is on. The other
  // kinds have one switch each.
  if (node.type === 'audio') await models.assertAudioOn({ kind: node.data.kind, model: node.data.model })
  if (node.type === 'video') models.assertOn('video')
  if (node.type === 'model-3d' || node.type === 'animate-3d') models.assertOn('3d')
  // Removing a background is also an image node, so the type alone would refuse it when images are
  // off.
  if (node.type === 'image' && !node.data.backgroundRemoval) models.assertOn('image')
}

/** A generation tool's answer. `ignored` names the options that the model doesn't take. */
export function madeResult(
  { run, path, output, assetId, canvas }: Made,
  type: 'image' | 'video' | 'audio' | 'model',
  text: string,
  ignored: string[] = [],
) {
  const ignoredNote = ignored.length > 0 ? `\nNot applied by the selected model: ${ignored.join(', ')}.` : ''
  // Only a project with a canvas has a node to pass again, so the advice is left out elsewhere.
  const sameNode = canvas
    ? '\nTo add what is missing, pass its nodeId and the same settings: a new node is a new order.'
    : ''
  const missingNote = run.missing ? `\n${run.missing}${sameNode}` : ''
  const placedNote = canvas
    ? `\nOn the canvas: board ${canvas.boardId}, node ${canvas.nodeId}, asset ${assetId}.`
    : ''
  return textResult(text + missingNote + ignoredNote + placedNote, {
    artifact: { type, path, mediaType: output.mediaType },
    ...(canvas && { canvas: { ...canvas, assetId } }),
    ...(ignored.length > 0 && { ignored }),
  })
}

async function makeOnCanvas<Type extends GenerationNodeType>(
  project: ProjectRecord,
  canvas: GenerationCanvas,
  { type, target, settings, signal }: Order<Type>,
): Promise<Made> {
  const { boardId, nodeId, reads } = await canvas.placeGeneration(project.id, target, type, settings)
  // Added to an error only for a node that this call created. A caller that passed nodeId already
  // knows where to try again.
  const failed =
    target.nodeId === undefined
      ? `The node stays on the canvas: board ${boardId}, node ${nodeId}. Pass that nodeId to try again on it: a new node is a new order.`
      : undefined
  const { job } = await runCanvasNode(
    canvas,
    { projectId: project.id, boardId, nodeId },
    { reads, failed },
    signal,
  )

  const { run } = job
  const output = run && runOutput(run)
  // Read after the run has ended, because the new file's path is looked up by the asset id that
  // the run's output carries.
  const { assets } = await readProjectAssets(project.workspacePath)
  const asset = output?.assetId && ownEntry(assets, output.assetId)
  if (!run || !output?.assetId || !asset) throw new Error('Generation saved no file')
  return { run, output, path: asset.path, assetId: output.assetId, canvas: { boardId, nodeId } }
}

async function makeFile<Type extends GenerationNodeType>(
  project: ProjectRecord,
  { runner, projects }: MediaToolServices,
  { type, target, settings, signal }: Order<Type>,
): Promise<Made> {
  // Refused before the settings run, so no asset is registered for an order that can't be placed.
  if (target.boardId !== undefined || target.nodeId !== undefined)
    throw new Error('This project has no canvas; leave out boardId and nodeId')
  const { workspacePath } = project
  // Keyed by the reference object itself, not by its content. The recipe has to ask with the very
  // objects that the settings returned, since an equal copy would find no path.
  const paths = new Map<CanvasReference, string>()
  const data = await settings(async (file) => {
    const { relativePath: path } = await getWorkspaceMedia(workspacePath, file)
    const { id } = await registerProjectAsset(workspacePath, { name: basename(path), path })
    const reference = { type: 'library', assetId: id } as const
    paths.set(reference, path)
    return reference
  }, undefined)
  await readProjectAssets(workspacePath) // without a readable registry the paid result couldn't be saved

  const recipe = nodeRecipe(
    transientNode(type, data),
    (reference) => paths.get(reference)!,
    () => undefined,
  )
  const { toolId, request } = await mediaRequest(workspacePath, recipe)
  const run = await runner.run(toolId, request, signal, project.id)
  // Saving comes before the run is removed. If it throws, removeRun isn't reached and the stored
  // run stays.
  const saved = await saveGeneratedMedia(
    project,
    { projects, tools: runner },
    { run, prompt: request.prompt },
    signal,
  )
  await runner.removeRun(run.id).catch(() => {}) // the file is in the project; a leftover run only takes up space
  return { run, output: saved.output, path: saved.path, assetId: saved.id }
}

/**
 * Gives a node's shape to data that has no stored node, so that the check and the recipe can take
 * it. The cast is needed because TypeScript can't match a generic type to its own data within the
 * union.
 */
function transientNode<Type extends GenerationNodeType>(
  type: Type,
  data: Awaited<ReturnType<NodeSettings<Type>>>,
) {
  return { id: '', type, data } as CanvasFileNode
}
