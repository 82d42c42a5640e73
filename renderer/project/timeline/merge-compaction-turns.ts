import type { ShownTurn } from '../conversation/conversation-state.ts'

/** Cached, so that the same two turns give the same object and React skips re-rendering it. */
const merged = new WeakMap<ShownTurn, WeakMap<ShownTurn, ShownTurn>>()

/** Context that was compacted between two turns shows at the end of the first, not as a turn of its own. */
export function mergeCompactionTurns(turns: readonly ShownTurn[]): readonly ShownTurn[] {
  if (!turns.some(isOnlyCompaction)) return turns
  const output: ShownTurn[] = []
  for (const turn of turns) {
    const target = isOnlyCompaction(turn)
      ? output.findLastIndex(
          (earlier) =>
            earlier.conversationId === turn.conversationId &&
            !earlier.steering &&
            earlier.items.some(({ type }) => type !== 'contextCompaction' && type !== 'modelChange'),
        )
      : -1
    if (target === -1) output.push(turn)
    else output[target] = mergeInto(output[target]!, turn)
  }
  return output
}

function isOnlyCompaction({ status, items }: ShownTurn) {
  return (
    status === 'completed' &&
    items.length > 0 &&
    items.every((item) => item.type === 'contextCompaction' && item.status === 'completed')
  )
}

function mergeInto(target: ShownTurn, compaction: ShownTurn): ShownTurn {
  const known = merged.get(target) ?? new WeakMap<ShownTurn, ShownTurn>()
  merged.set(target, known)
  const before = known.get(compaction)
  if (before) return before
  const items = [...target.items, ...compaction.items.map((item) => ({ ...item, turnId: target.id }))]
  const turn = { ...target, items }
  known.set(compaction, turn)
  return turn
}
