import { useEffect, type KeyboardEvent } from 'react'
import { isComposingKey } from './key-presses.ts'

export interface ArrowKeys {
  /** Which pair of arrows moves through the list. Vertical by default. */
  axis?: 'vertical' | 'horizontal' | 'both'
  /** Goes on at the other end. Without it the ends stop. */
  wrap?: boolean
  /** Home and End jump to the ends: not for a list whose keys come from a text field. */
  homeAndEnd?: boolean
  isDisabled?: (index: number) => boolean
}

const STEPS: Record<NonNullable<ArrowKeys['axis']>, Record<string, number>> = {
  vertical: { ArrowDown: 1, ArrowUp: -1 },
  horizontal: { ArrowRight: 1, ArrowLeft: -1 },
  both: { ArrowDown: 1, ArrowUp: -1, ArrowRight: 1, ArrowLeft: -1 },
}

/**
 * The index that a key moves to in a list of `count` items, from `current` (-1 for none). Prevents the key's default
 * action. Returns `undefined` for any other key, and `current` where there is nowhere to go.
 */
export function indexAfterKey(
  event: KeyboardEvent | globalThis.KeyboardEvent,
  current: number,
  count: number,
  { axis = 'vertical', wrap = false, homeAndEnd = false, isDisabled }: ArrowKeys = {},
): number | undefined {
  const step = STEPS[axis][event.key]
  const jumps = homeAndEnd && (event.key === 'Home' || event.key === 'End')
  if ((!step && !jumps) || isComposingKey(event)) return undefined
  event.preventDefault()

  const enabled = Array.from({ length: count }, (_, index) => index).filter((index) => !isDisabled?.(index))
  const [first = current, last = current] = [enabled[0], enabled.at(-1)]
  if (jumps) return event.key === 'Home' ? first : last
  if (step === 1) return enabled.find((index) => index > current) ?? (wrap ? first : current)
  return enabled.findLast((index) => index < current) ?? (wrap ? last : current < 0 ? first : current)
}

/** Moves the focus among these elements by arrow key. Returns the index that has it, or `undefined` for any other key. */
export function moveFocusByKey(event: KeyboardEvent, elements: Iterable<HTMLElement>, keys?: ArrowKeys) {
  const items = [...elements]
  const focused = items.findIndex((item) => item === document.activeElement)
  const next = indexAfterKey(event, focused, items.length, keys)
  if (next !== undefined) items[next]?.focus()
  return next
}

/** Scrolls the active option into view, in a list whose focus stays in a field. Options have the id `${listId}-${index}`. */
export function useActiveOptionInView(listId: string, active: number) {
  useEffect(() => {
    const option = document.getElementById(`${listId}-${active}`)
    // Scrolling the option under the pointer would move it away from the pointer.
    if (!option?.matches(':hover')) option?.scrollIntoView({ block: 'nearest' })
  }, [listId, active])
}
