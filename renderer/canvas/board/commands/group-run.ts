import { canvasNodeRuns } from '#shared/canvas/canvas-chains.ts'
import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import '../../nodes/media/texts.ts'
import { errorText, retiredProviderMessage } from '../../../client/api-error.ts'
import { t } from '../../../i18n/translate.ts'
import { isWindowClosing } from '../../../shell/window/close-guard.ts'
import { orderByDependencies, type OrderedNode } from '../../model/board-layout.ts'
import type { EditorNode } from '../../model/editor-node.ts'
import { parentsFirst, withDescendants } from '../../model/node-tree.ts'
import { GROUP_RUN_CONCURRENCY } from '../../rules/chain-offers.ts'
import { findModel } from '../../rules/model-choices.ts'
import { composerEffort } from '../../rules/text-effort.ts'
import { nodeTitle } from '../node-view-data.ts'
import type { BoardSession } from '../state/board-session.ts'
import '../texts.ts'
import { generateNode, writeText } from './generation.ts'
import { jobEnd } from './jobs.ts'

/** The nodes in a group, at any depth, that make something. */
export function nodesToRun(session: BoardSession, groupId: string): AssetCanvasNode[] {
  const { nodes } = session.board()
  const inside = withDescendants(nodes, [groupId])
  const { defaultModel } = session.state.catalogs.text
  return parentsFirst(nodes.filter(({ id }) => inside.has(id))).filter((node) =>
    node.type === 'text'
      ? node.data.instruction.trim() !== '' && (node.data.model ?? defaultModel) !== undefined
      : canvasNodeRuns(node),
  )
}

/** Runs a group's nodes, a few at a time and each after those that it reads. The failures are shown together. */
export async function runGroup(session: BoardSession, groupId: string) {
  if (session.state.groupRun || isWindowClosing()) return
  const entries = orderByDependencies(nodesToRun(session, groupId))
  if (!entries) return session.report(t('assetCanvas.groupDependencyCycle'))

  const groupRun = new AbortController()
  session.set({ groupRun, actionError: undefined })
  const failures = await runInOrder(
    entries,
    (node) => runNode(session, node, groupRun.signal),
    groupRun.signal,
  )
  const lines = [...failures].map(([{ id }, error]) => `${nodeTitle(id, session.state)}: ${errorText(error)}`)
  session.set({ groupRun: undefined })
  if (lines.length > 0 && !groupRun.signal.aborted) session.report(lines.join('\n'))
}

/** Gives the failure of each node that failed, or that read one that did. */
export async function runInOrder(
  entries: readonly OrderedNode[],
  run: (node: AssetCanvasNode) => Promise<unknown>,
  signal: AbortSignal,
): Promise<Map<AssetCanvasNode, unknown>> {
  const pending = new Set(entries)
  const running = new Set<Promise<void>>()
  const succeeded = new Map<string, boolean>()
  const failures = new Map<AssetCanvasNode, unknown>()

  async function runEntry({ node, dependencies }: OrderedNode) {
    try {
      if (!dependencies.every((id) => succeeded.get(id)))
        throw new Error(t('assetCanvas.groupDependencyFailed'))
      await run(node)
    } catch (error) {
      failures.set(node, error)
    }
    succeeded.set(node.id, !failures.has(node))
  }

  while (!signal.aborted && pending.size + running.size > 0) {
    for (const entry of pending) {
      if (running.size === GROUP_RUN_CONCURRENCY) break
      if (!entry.dependencies.every((id) => succeeded.has(id))) continue
      pending.delete(entry)
      const started: Promise<void> = runEntry(entry).then(() => void running.delete(started))
      running.add(started)
    }
    await Promise.race(running)
  }
  return failures
}

async function runNode(session: BoardSession, { id, type }: AssetCanvasNode, signal: AbortSignal) {
  const node = session.node(id)
  if (node?.type !== type) throw new Error(t('assetCanvas.groupNodeUnavailable'))
  if (node.type === 'text') return writeText(session, id, textChoice(session, node), signal)

  await generateNode(session, id, signal)
  const job = await jobEnd(session, id, signal)
  if (job?.status !== 'succeeded')
    throw new Error(retiredProviderMessage(job?.error ?? t('assetCanvas.groupGenerationFailed')))
  await session.sync.refresh() // brings its output in before the nodes that read it are saved
}

function textChoice(session: BoardSession, { data }: EditorNode<'text'>) {
  const { text } = session.state.catalogs
  const model = data.textModel ?? text.defaultModel
  if (!model) throw new Error(t('assetCanvas.selectModel'))
  const own = { reasoningLevel: data.reasoningLevel, nativeReasoningLevel: data.nativeReasoningLevel }
  const entry = findModel(text.models, model)
  return { model, effort: entry ? composerEffort(entry, own, text) : own }
}
