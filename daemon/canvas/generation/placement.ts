import { randomUUID } from 'node:crypto'
import { boardFileValidator } from '#shared/canvas/canvas-validators.ts'
import { fitCanvasLayout } from '#shared/canvas/canvas-workspace.ts'
import { resolveAssetCanvasAssetId } from '#shared/canvas/generation-nodes.ts'
import type {
  AssetCanvasNode,
  CanvasBoard,
  CanvasNodeData,
  CanvasReference,
} from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { definedOnly } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { modelRef } from '#shared/models/model-ref.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { unlessDiskFull } from '../../core/files/unless-disk-full.ts'
import { CanvasError } from '../../projects/canvas-files.ts'
import type { GenerationNodeType, NodeSettings, Placement } from '../../tools/media-tools/canvas-run.ts'
import { projectMedia } from '../../tools/runner/media-generation.ts'
import { registerCanvasAsset } from '../canvas-assets.ts'
import type { BoardInspection } from '../canvas-workspace/board-loader.ts'
import { ensureCanvasContract } from '../canvas-workspace/contract.ts'
import { ensureCanvasIndex } from '../canvas-workspace/creation.ts'
import type { CanvasStore } from '../canvas-workspace/index.ts'
import { retryIfBoardChanged, writeCanvasBoard } from '../canvas-workspace/writes.ts'
import type { JobHistory } from './job-history.ts'
import { nodeReads } from './node-inputs.ts'
import { alreadyGenerating, type CanvasRuns } from './runs.ts'

interface Needs {
  store: CanvasStore
  runs: CanvasRuns
  projects: { touch(projectId: string): Promise<void> }
}

interface Target extends Placement {
  type: GenerationNodeType
}

/** The board, and the node that is redone. */
interface Opened {
  stored: BoardInspection
  board: CanvasBoard
  existing: AssetCanvasNode<GenerationNodeType> | undefined
}

/**
 * Puts the node of an agent's media tool on a board. Its settings ask providers' catalogs, so they are built outside
 * the lock, and built again when what they were made from has changed meanwhile.
 */
export async function placeGeneration<Type extends GenerationNodeType>(
  needs: Needs,
  projectId: string,
  target: Target & { type: Type },
  settings: NodeSettings<Type>,
): Promise<{ boardId: string; nodeId: string; reads: string | undefined }> {
  const { store, runs, projects } = needs
  const seen = await runs.withHistory(projectId, (history, project) => open(store, project, history, target))
  const references: CanvasReference[] = []
  const data = await settings(
    async (path) => {
      const reference = await referenceTo(store.project(projectId), path, seen)
      references.push(reference)
      return reference
    },
    seen.existing?.data as CanvasNodeData<Type> | undefined,
  )
  const basis = ({ board, existing }: Opened) => [
    existing?.data ?? null,
    references.map((reference) => resolveAssetCanvasAssetId(board.nodes, reference) ?? null),
  ]

  const boardId = seen.board.id
  const place = async (history: JobHistory, project: ProjectRecord) => {
    const now = await open(store, project, history, { ...target, boardId })
    if (!sameJson(basis(now), basis(seen))) return undefined
    const node = placedNode(target, data as CanvasNodeData<GenerationNodeType>, now.existing)
    checkNode(now.board, node)
    const { board } = await writeCanvasBoard(project.workspacePath, withNode(now, node), now.stored)
    await projects.touch(projectId).catch(unlessDiskFull)
    return { boardId, nodeId: node.id, reads: nodeReads(board.nodes, node.id) }
  }
  const placed = await retryIfBoardChanged(() => runs.withHistory(projectId, place))
  return placed ?? placeGeneration(needs, projectId, target, settings)
}

async function open(
  store: CanvasStore,
  project: ProjectRecord,
  history: JobHistory,
  target: Target,
): Promise<Opened> {
  const { nodeId, type } = target
  const index = await ensureCanvasIndex(project.workspacePath)
  await ensureCanvasContract(project.workspacePath)
  const boardId = target.boardId ?? index.boards[0]?.id
  if (boardId === undefined) throw new CanvasError('The canvas has no board. Create one first.', 409)
  const stored = await store.openBoard(project, boardId)
  const { board } = stored.detail
  if (nodeId === undefined) return { stored, board, existing: undefined }

  const existing = board.nodes.find(({ id }) => id === nodeId)
  if (!existing) throw new CanvasError(`Node ${nodeId} is not on board ${boardId}`, 404)
  if (existing.type !== type)
    throw new CanvasError(`Node ${nodeId} is a ${existing.type} node; this tool makes ${type} nodes`, 409)
  if (history.runningOn({ projectId: project.id, boardId, nodeId })) throw alreadyGenerating()
  return { stored, board, existing: existing as Opened['existing'] }
}

/** The node that shows the file, so that the board draws the link. A node can't read itself or a plugin's node. */
async function referenceTo(
  { workspacePath }: ProjectRecord,
  path: string,
  { board, existing }: Opened,
): Promise<CanvasReference> {
  const { id: assetId } = await registerCanvasAsset(workspacePath, await projectMedia(workspacePath, path))
  const source = board.nodes.find(
    (node) =>
      node !== existing && node.type !== 'plugin' && 'assetId' in node.data && node.data.assetId === assetId,
  )
  return source ? { type: 'node', nodeId: source.id } : { type: 'library', assetId }
}

/** A node that is redone shows its current output until it has generated again. */
function placedNode(
  { type, title }: Target,
  data: CanvasNodeData<GenerationNodeType>,
  existing: Opened['existing'],
) {
  const { data: current, ...envelope } = existing ?? {
    id: randomUUID(),
    type,
    position: { x: 0, y: 0 },
    data,
  }
  return {
    ...envelope,
    ...(title?.trim() && { title: title.trim() }),
    data: definedOnly({
      ...data,
      model: data.model && modelRef(data.model),
      assetId: current.assetId ?? data.assetId,
    }),
  } as AssetCanvasNode
}

/** A tool accepts more than a node holds, such as any dialect. The board's own refusal wouldn't say which setting. */
function checkNode({ id, version, viewport }: CanvasBoard, node: AssetCanvasNode) {
  const [issue] = boardFileValidator.issues({ id, version, viewport, nodes: [node], edges: [] })
  if (issue)
    throw new CanvasError(`Invalid canvas board: ${issue.pointer.replace('/nodes/0', '')} ${issue.message}`)
}

function withNode({ board, existing }: Opened, node: AssetCanvasNode): CanvasBoard {
  const nodes = existing
    ? board.nodes.map((each) => (each === existing ? node : each))
    : [...board.nodes, node]
  return { ...board, nodes, editorLayout: fitCanvasLayout(nodes, board.editorLayout) }
}
