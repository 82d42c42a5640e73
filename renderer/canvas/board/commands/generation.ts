import {
  canvasDownstream,
  canvasNodeSourceIds,
  canvasTextKey,
  canvasUpstreamKeys,
} from '#shared/canvas/canvas-chains.ts'
import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { ResumeQuery, TextRequest } from '#shared/canvas/text-api.ts'
import { ownEntry } from '#shared/core/record.ts'
import type { StartedJob } from '#shared/media/media-job.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { ApiError } from '../../../client/api-error.ts'
import { rewriteKey } from '../../../client/rewrite-keys.ts'
import { t } from '../../../i18n/translate.ts'
import { readStored, writeStored } from '../../../local-storage.ts'
import { generateCanvasText } from '../../client/canvas-requests.ts'
import { replacedBy, type Replaced } from '../../documents/generation-states.ts'
import type { TextEffort } from '../../model/editor-node.ts'
import { nodesById } from '../../model/node-tree.ts'
import type { MediaSource } from '../../model/node-views.ts'
import { asShown, toEditorNode } from '../../rules/board-form.ts'
import { batchCopiesForAssets } from '../../transfer/node-copies.ts'
import type { BoardSession } from '../state/board-session.ts'
import '../texts.ts'
import { importLibraryAsset } from './imports.ts'
import { addNodes, hasRoomFor } from './selection.ts'

const WRITTEN_TEXTS = 'canvas-written-texts'
/** Some 150 bytes each. One that is forgotten counts as the person's own. */
const MAX_WRITTEN_TEXTS = 1000

/**
 * Starts the node's generation, or gives the job that already runs; with `reuse` also the one whose output still fits.
 * A failure also shows on the node.
 */
export async function generateNode(
  session: BoardSession,
  id: string,
  { signal, reuse }: { signal?: AbortSignal; reuse?: boolean } = {},
): Promise<StartedJob> {
  const latest = session.state.jobs.get(id)
  if (latest?.status === 'running') return latest
  return whileRequesting(session, id, { signal }, async () => {
    await saveAsShown(session, [id])
    signal?.throwIfAborted()
    return showJob(session, id, await session.storage.generate(id, { reuse }))
  })
}

interface TextChoice {
  model: ModelRef
  effort: TextEffort
}

/** Lets a language model write a text node. A failure also shows on the node. */
export function writeText(
  session: BoardSession,
  id: string,
  { model, effort }: TextChoice,
  signal?: AbortSignal,
): Promise<void> {
  const { boardId } = session
  const stop = new AbortController()
  return whileRequesting(session, id, { signal, stop }, async () => {
    const node = session.node(id)
    const instruction = node?.type === 'text' ? node.data.instruction.trim() : ''
    if (!instruction) throw new Error(t('assetCanvas.instructionRequired'))

    await session.flush()
    await session.state.flushContent()
    signal?.throwIfAborted()
    stop.signal.throwIfAborted()
    const request = { instruction, model, ...effort, referenceSource: { boardId, nodeId: id } }
    const order = { request, text: textOf(session, id), inputs: textInputs(session, id) }
    await showText(session, id, orderText(session, id, order, { stop }))
  })
}

/**
 * Whether a model wrote the node's text, and from something else than the node reads now. A text that the person wrote
 * or corrected never is.
 */
export function isTextOutdated(session: BoardSession, id: string): boolean {
  const writtenFrom = inputsOf(textOf(session, id) ?? '')
  return writtenFrom.length > 0 && !writtenFrom.includes(textInputs(session, id))
}

/** The same for a copy of the node, on whichever board. */
function textInputs(session: BoardSession, id: string) {
  const { nodes } = session.board()
  const node = nodesById(nodes).get(id) as AssetCanvasNode<'text'>
  const markdown = (documentId: string) => nodesById(session.state.listedDocuments).get(documentId)?.markdown
  const given = canvasUpstreamKeys(nodes, node, markdown)
  const sources = canvasNodeSourceIds(node).map((source) => ownEntry(given, source))
  return canvasTextKey(JSON.stringify([node.data.instruction.trim(), sources]))
}

/** What models wrote each text from, the newest last. It is kept by the text, so that it also holds for copies. */
function writtenTexts() {
  return JSON.parse(readStored(WRITTEN_TEXTS) ?? '{}') as Record<string, string[]>
}

function inputsOf(text: string) {
  return ownEntry(writtenTexts(), canvasTextKey(text)) ?? []
}

function rememberInputs(text: string, inputs: string) {
  const key = canvasTextKey(text)
  const { [key]: earlier = [], ...others } = writtenTexts()
  const texts = [...Object.entries(others), [key, [...new Set([...earlier, inputs])]]]
  writeStored(WRITTEN_TEXTS, JSON.stringify(Object.fromEntries(texts.slice(-MAX_WRITTEN_TEXTS))))
}

/**
 * After a reload, asks again for the texts that were being written. The service has gone on with them. Those that were
 * written before can be undone again.
 */
export function resumeTexts(session: BoardSession) {
  const { canUndo, canRedo } = session.history
  for (const { id, type } of session.board().nodes) {
    if (type !== 'text') continue
    if (!canUndo && !canRedo) recallReplaced(session, id)
    const key = writingKey(session, id)
    const stored = readStored(key)
    if (stored === undefined || session.state.requesting.has(id)) continue
    const order = JSON.parse(stored) as TextOrder
    if (order.text !== textOf(session, id)) writeStored(key, undefined)
    else {
      const known = unreceivedTexts.get(textKey(session, id)) // from before the project was left
      takeUpText(session, id, known ?? orderText(session, id, order, { resume: 'true' }))
    }
  }
}

interface TextOrder {
  request: TextRequest
  /** What the node had when the text was ordered. Only that is replaced. */
  text: string | undefined
  /** What it is written from; absent in an order of an older version. */
  inputs?: string
}

interface OrderedText {
  order: TextOrder
  stop: AbortController
  answer: ReturnType<typeof generateCanvasText>
}

/** Texts that no node has received yet, by project and node. One that was deleted or cut gets its own when it returns. */
const unreceivedTexts = new Map<string, OrderedText>()

const textKey = ({ projectId }: BoardSession, id: string) => `${projectId} ${id}`

function orderText(
  session: BoardSession,
  id: string,
  order: TextOrder,
  { stop = new AbortController(), resume }: ResumeQuery & { stop?: AbortController },
): OrderedText {
  const answer = generateCanvasText(session.projectId, order.request, { signal: stop.signal, resume })
  const text = { order, stop, answer }
  unreceivedTexts.set(textKey(session, id), text)
  return text
}

/** Gives the nodes that have come to the board, by an undo or a paste, what was written for them meanwhile. */
export function takeUpTexts(session: BoardSession, before: BoardSession['state']['nodes']) {
  if (unreceivedTexts.size === 0) return
  const known = nodesById(before)
  for (const { id, type, data } of session.state.nodes) {
    const text = known.has(id) ? undefined : unreceivedTexts.get(textKey(session, id))
    if (!text || type !== 'text' || session.state.requesting.has(id)) continue
    const { order } = text
    const isAskedFor = data.instruction.trim() === order.request.instruction && data.text === order.text
    if (isAskedFor) takeUpText(session, id, text)
  }
}

function takeUpText(session: BoardSession, id: string, text: OrderedText) {
  whileRequesting(session, id, text, () => showText(session, id, text)).catch(() => {}) // it shows on the node
}

async function showText(session: BoardSession, id: string, text: OrderedText) {
  const { order } = text
  const { history } = session
  const key = writingKey(session, id)
  writeStored(key, JSON.stringify(order))
  const answer = await text.answer.catch((error: unknown) => {
    unreceivedTexts.delete(textKey(session, id))
    // Without an answer, which is how a reload ends the request, the service goes on.
    if (error instanceof ApiError || text.stop.signal.aborted) writeStored(key, undefined)
    throw error
  })
  writeStored(key, undefined)
  if (!session.node(id)) return
  unreceivedTexts.delete(textKey(session, id))
  // Another window may have received it first.
  if (![order.text, answer.text].includes(textOf(session, id)))
    return session.setNodeError(id, t('assetCanvas.textChanged'))

  if (order.text) keepReplaced(session, id, { before: order.text, after: answer.text })
  if (order.inputs) rememberInputs(answer.text, order.inputs)
  const { reasoningLevel, nativeReasoningLevel } = order.request
  history.commit()
  session.patchData(id, {
    text: answer.text,
    textModel: answer.model,
    reasoningLevel,
    nativeReasoningLevel,
  })
  history.commit()
}

function keepReplaced(session: BoardSession, id: string, replaced: Replaced<string>) {
  const key = replacedKey(session, id)
  const earlier = JSON.parse(readStored(key) ?? '{}') as { replaced?: Replaced<string> }
  writeStored(key, JSON.stringify({ replaced: replacedBy(earlier, replaced) }))
}

function recallReplaced(session: BoardSession, id: string) {
  const key = replacedKey(session, id)
  const stored = readStored(key)
  if (stored === undefined) return
  const { before, after } = (JSON.parse(stored) as { replaced: Replaced<string> }).replaced
  if (textOf(session, id) !== after) return writeStored(key, undefined)

  const board = session.board()
  const nodes = board.nodes.map((node) =>
    node.id === id && node.type === 'text' ? { ...node, data: { ...node.data, text: before } } : node,
  )
  session.history.record?.({ ...board, nodes }, board)
  session.history.commit()
}

function textOf(session: BoardSession, id: string) {
  const node = session.node(id)
  return node?.type === 'text' ? node.data.text : undefined
}

function writingKey({ projectId, boardId }: BoardSession, id: string) {
  return `${rewriteKey('text-writing', projectId)}:${boardId}:${id}`
}

function replacedKey({ projectId, boardId }: BoardSession, id: string) {
  return `${rewriteKey('text-replaced', projectId)}:${boardId}:${id}`
}

/** The node is busy during the request, and is never asked twice at once. */
async function whileRequesting<Result>(
  session: BoardSession,
  nodeId: string,
  { signal, stop }: { signal?: AbortSignal; stop?: AbortController },
  request: () => Promise<Result>,
) {
  if (session.state.requesting.has(nodeId)) throw new Error(t('assetCanvas.groupNodeUnavailable'))
  session.set({ requesting: new Map(session.state.requesting).set(nodeId, stop) })
  session.setNodeError(nodeId)
  try {
    return await request()
  } catch (error) {
    if (error !== signal?.reason && error !== stop?.signal.reason) session.setNodeError(nodeId, error)
    throw error
  } finally {
    const requesting = new Map(session.state.requesting)
    requesting.delete(nodeId)
    session.set({ requesting })
  }
}

export async function cancelGeneration(session: BoardSession, id: string) {
  // The error is for a group run, which tells what it lacks.
  session.state.requesting.get(id)?.abort(new Error(t('assetCanvas.groupGenerationFailed')))
  const job = session.state.jobs.get(id)
  if (job?.status !== 'running') return
  showJob(session, id, { ...job, status: 'cancelled' })
  try {
    showJob(session, id, await session.storage.cancel(job.id))
  } catch (error) {
    session.setNodeError(id, error)
  }
}

/** Runs the node and those that read it, in order. */
export async function regenerateFrom(session: BoardSession, id: string) {
  session.setNodeError(id)
  try {
    await saveAsShown(session, [id, ...canvasDownstream(session.board().nodes, id).map((node) => node.id)])
    const { job } = await session.storage.regenerate(id)
    showJob(session, job.context?.nodeId ?? id, job)
  } catch (error) {
    session.setNodeError(id, error)
    session.report(error)
  }
}

/** Repeats the chain after the source node for each image, every copy in a group of its own. */
export async function runBatch(session: BoardSession, sourceId: string, images: readonly MediaSource[]) {
  try {
    const assets = await Promise.all(images.map((image) => importLibraryAsset(session, image)))
    const chosen = assets.map(({ id, name }) => ({ assetId: id, name }))
    const { nodes, starts } = batchCopiesForAssets(session.board().nodes, sourceId, chosen)
    if (nodes.length === 0 || !hasRoomFor(session, nodes.length, 'transferError')) return

    session.set({ transferError: undefined })
    addNodes(
      session,
      nodes.map((node) => toEditorNode(node, session.state.catalogs)),
    )
    await Promise.all(starts.map((id) => regenerateFrom(session, id)))
  } catch (error) {
    session.report(error)
  }
}

/** The service generates from the file, so the settings that were only fitted for showing go into it first. */
function saveAsShown(session: BoardSession, ids: string[]) {
  session.set({ nodes: session.state.nodes.map((node) => (ids.includes(node.id) ? asShown(node) : node)) })
  return session.flush()
}

function showJob(session: BoardSession, nodeId: string, job: StartedJob): StartedJob {
  const { jobs } = session.state
  // A quick job may have been listed as finished before the answer that started it arrives.
  const known = jobs.get(nodeId)
  if (known?.id === job.id && job.status === 'running') return known
  session.set({ jobs: new Map(jobs).set(nodeId, job) })
  return job
}
