/*
 * Describes a project's canvas as plain text for an agent, with one line per node. Without a
 * selection it goes through all boards, cutting long ones short, and then lists documents and
 * tables; a selection narrows it to one board or to named nodes with their full JSON. Jobs,
 * assets, titles and document texts are gathered first, because a line also tells what a node
 * made, how its last run went and whether it is out of date. Problems come last and cover the
 * whole canvas, whatever was selected.
 */
import { canvasNodeSourceIds, staleCanvasNodes, type CanvasUpstream } from '#shared/canvas/canvas-chains.ts'
import { canvasDocumentPath } from '#shared/canvas/canvas-document.ts'
import { canvasTablePath } from '#shared/canvas/canvas-table/index.ts'
import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { CanvasIndex } from '#shared/canvas/schemas/canvas-index-schema.ts'
import { ownEntry } from '#shared/core/record.ts'
import { shortened } from '#shared/core/text-start.ts'
import type { CanvasGenerationJob } from '#shared/media/media-job.ts'
import type { ProjectAssets } from '#shared/projects/project-assets.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { readProjectAssets } from '../../projects/asset-registry/index.ts'
import { CanvasError } from '../../projects/canvas-files.ts'
import { readCanvasIndex } from '../canvas-workspace/files.ts'
import type { CanvasStore } from '../canvas-workspace/index.ts'
import { checkCanvasWorkspace } from './canvas-check.ts'

/** Node lines per board when the whole canvas is read. */
const BOARD_LINES = 120
const EXCERPT_LENGTH = 80
/**
 * Failure messages get more room than the texts and prompts above.
 */
const ERROR_EXCERPT_LENGTH = 160

export interface CanvasToolServices {
  store: CanvasStore
  /** Lists the running jobs first, then the finished ones, newest first. */
  generation: { jobs(projectId: string, boardId: string): Promise<CanvasGenerationJob[]> }
}

/**
 * `nodeIds` without a `boardId` are looked for on the first board alone.
 */
interface Selection {
  boardId?: string
  nodeIds?: string[]
}

/** What node lines say beside the node itself. */
interface Surroundings {
  /**
   * The order matters: `nodeLines` takes the first job it meets for a node as its latest.
   */
  jobs: CanvasGenerationJob[]
  registry: ProjectAssets
  /** The titles of documents and tables, by id. */
  titles: Map<string, string>
}

/** The answer of `canvas_read`. */
export async function describeCanvas(
  project: ProjectRecord,
  { store, generation }: CanvasToolServices,
  selection: Selection,
): Promise<string> {
  const { workspacePath } = project
  const index = await readCanvasIndex(workspacePath)
  if (!index)
    return 'This project has no canvas yet. canvas_edit makes one with the first node it adds, as the media tools do.'

  // Throws on an unknown board id before any board is read.
  const chosen = chosenBoard(index, selection)
  const registry = await readProjectAssets(workspacePath)
  const { documents, tables = [] } = index
  // Documents and tables share one map, so a table's title would win over that of a document with
  // the same id.
  const titles = new Map([...documents, ...tables].map(({ id, title }) => [id, title]))

  const sections: string[][] = []
  for (const { id, name } of chosen ? [chosen] : index.boards) {
    const { nodes } = (await store.board(project.id, id)).board
    const around = { jobs: await generation.jobs(project.id, id), registry, titles }
    // Prepared once per board, so the jobs are sorted out and the stale nodes found a single time,
    // not for every line.
    const lineOf = nodeLines(nodes, await shownMarkdown(store, project.id, nodes), around)
    // A chosen board is listed in full, as its limit is its own length; the 120 line limit holds
    // when all boards are shown.
    const listed = selection.nodeIds
      ? namedNodes(nodes, selection.nodeIds, lineOf)
      : firstNodes({ id, nodes }, chosen ? nodes.length : BOARD_LINES, lineOf)
    sections.push([`Board ${id} "${name}": ${nodes.length} nodes`], listed)
  }
  if (!chosen)
    sections.push(
      fileList('Documents', documents, canvasDocumentPath),
      fileList('Tables', tables, canvasTablePath),
    )

  const { ok, issues } = await checkCanvasWorkspace(workspacePath)
  if (!ok) sections.push(['Problems:', ...issues.map(({ file, message }) => `- ${file}: ${message}`)])
  return sections.flat().join('\n')
}

function chosenBoard({ boards }: CanvasIndex, { boardId, nodeIds }: Selection) {
  // Gives `undefined`, meaning all boards, when nothing is selected, and the first board when
  // there are just node ids.
  if (boardId === undefined) return nodeIds && boards[0]
  const board = boards.find(({ id }) => id === boardId)
  if (board) return board
  const ids = boards.map(({ id }) => id).join(', ')
  throw new CanvasError(`The canvas has no board ${boardId}; its boards are ${ids}`, 404)
}

async function shownMarkdown(store: CanvasStore, projectId: string, nodes: AssetCanvasNode[]) {
  const markdown = new Map<string, string>()
  for (const { type, data } of nodes) {
    // Several nodes can show one document; it is read once.
    if (type !== 'document' || markdown.has(data.documentId)) continue
    // A document that can't be found counts as empty text.
    markdown.set(data.documentId, (await store.read(projectId, data.documentId))?.document.markdown ?? '')
  }
  return markdown
}

type LineOf = (node: AssetCanvasNode) => string

function namedNodes(nodes: AssetCanvasNode[], nodeIds: string[], lineOf: LineOf) {
  // Lines follow the board's order, not that of the request. Ids that match nothing are named in a
  // last line instead of failing the call.
  const named = nodes.filter(({ id }) => nodeIds.includes(id))
  const lines = named.flatMap((node) => [lineOf(node), `  ${JSON.stringify(node)}`])
  const absent = nodeIds.filter((wanted) => !named.some(({ id }) => id === wanted))
  return absent.length > 0 ? [...lines, `Not on this board: ${absent.join(', ')}`] : lines
}

function firstNodes({ id, nodes }: { id: string; nodes: AssetCanvasNode[] }, limit: number, lineOf: LineOf) {
  const lines = nodes.slice(0, limit).map(lineOf)
  // With 150 nodes and a limit of 120 this is 30, and the extra line says how to see them.
  const more = nodes.length - lines.length
  return more > 0 ? [...lines, `- … ${more} more; canvas_read with boardId ${id} lists them all`] : lines
}

function fileList(heading: string, entries: CanvasIndex['documents'], pathOf: (id: string) => string) {
  const items = entries.map(({ id, title }) => `${id} "${title}" (${pathOf(id)})`)
  // No entries give no line at all, not even the heading.
  return items.length > 0 ? [`${heading}: ${items.join('; ')}`] : []
}

function nodeLines(nodes: AssetCanvasNode[], markdown: Map<string, string>, around: Surroundings): LineOf {
  const latest = new Map<string, CanvasGenerationJob>()
  const upstream = new Map<string, CanvasUpstream | undefined>()
  for (const job of around.jobs) {
    const nodeId = job.context?.nodeId
    if (nodeId === undefined) continue
    // Jobs arrive with running ones first and then the newest, so the first one seen is the latest
    // and later ones must not replace it.
    if (!latest.has(nodeId)) latest.set(nodeId, job)
    // Taken from the newest success, whatever ran or failed since. It is stored even when the job
    // has no upstream record, so that an older job's record doesn't step in for it.
    if (job.status === 'succeeded' && !upstream.has(nodeId)) upstream.set(nodeId, job.upstream)
  }
  // Drops those empty records now that they have done their work, as the staleness check takes
  // real ones.
  const records = [...upstream].flatMap(([id, record]) => (record ? [[id, record] as const] : []))
  const stale = staleCanvasNodes(nodes, Object.fromEntries(records), (id) => markdown.get(id))

  // Parts that don't apply are false, undefined or empty and get filtered out. An image node n2 in
  // group g1 that reads n1 may give `- n2 image in g1: default model: a red fox reads n1`.
  return (node) => {
    const { id, type, title, parentId } = node
    const sources = canvasNodeSourceIds(node)
    return [
      `- ${id} ${type}`,
      title && ` "${title}"`,
      parentId && ` in ${parentId}`,
      `: ${gist(node, around.titles)}`,
      output(node, around.registry),
      jobState(latest.get(id)),
      stale.has(id) && ' [out of date]',
      sources.length > 0 && ` reads ${sources.join(', ')}`,
    ]
      .filter(Boolean)
      .join('')
  }
}

/** What a node is about. */
function gist({ type, data }: AssetCanvasNode, titles: Map<string, string>) {
  // Falls back to the bare id when no title is known.
  const titled = (id: string) => (titles.get(id) ? `${id} "${titles.get(id)}"` : id)
  switch (type) {
    case 'text':
      // A text node that has no text yet is described by its instruction.
      return excerpt(data.text || data.instruction)
    case 'group':
      return `group "${data.name}"`
    case 'asset':
      return `${data.mediaType} asset`
    case 'file':
      return data.path
    case 'document':
      return `document ${titled(data.documentId)}`
    case 'table':
      return `table ${titled(data.tableId)}`
    case 'plugin':
      return data.node
    // The generation nodes: their model, and the prompt if there is one. Not all of them have a
    // prompt field, hence the `in` test.
    default: {
      const model = data.model ? `${data.model.provider}/${data.model.id}` : 'default model'
      const prompt = 'prompt' in data && data.prompt ? excerpt(data.prompt) : ''
      return prompt ? `${model}: ${prompt}` : model
    }
  }
}

function output({ data }: AssetCanvasNode, { assets }: ProjectAssets) {
  if (!('assetId' in data) || !data.assetId) return ''
  // An asset that the registry lacks is still shown, by its id, so the line doesn't look as if the
  // node had made nothing.
  return ` → ${ownEntry(assets, data.assetId)?.path ?? `asset ${data.assetId} (not recorded)`}`
}

/**
 * Gets the latest job only, so a failure followed by a success isn't mentioned. Other states, and
 * no job at all, add nothing.
 */
function jobState(job: CanvasGenerationJob | undefined) {
  if (job?.status === 'running') return ' [generating]'
  return job?.status === 'failed'
    ? ` [last run failed: ${excerpt(job.error ?? '', ERROR_EXCERPT_LENGTH)}]`
    : ''
}

function excerpt(text: string, length = EXCERPT_LENGTH) {
  // Line breaks and runs of spaces become single spaces, because a node's description has to stay
  // on one line.
  return shortened(text.replace(/\s+/g, ' ').trim(), length)
}
