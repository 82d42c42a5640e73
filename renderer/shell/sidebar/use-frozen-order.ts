import { useState } from 'react'

/** The items in the order that they had when it was frozen. New ones come last. */
export function useFrozenOrder<Item extends { id: string }>(items: readonly Item[], frozen: boolean): Item[] {
  const [order, setOrder] = useState<readonly string[]>()
  const ids = items.map(({ id }) => id)
  if (!frozen) {
    if (order) setOrder(undefined)
    return [...items]
  }
  const kept = order ?? ids
  const next = [...kept, ...ids.filter((id) => !kept.includes(id))]
  if (next.length !== order?.length) setOrder(next)
  return next.flatMap((id) => items.find((item) => item.id === id) ?? [])
}
