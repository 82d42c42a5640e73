/*
 * Keeps the set of selected projects in step with the ones on show, and changes it by click, by
 * range or by keyboard. The state holds ids, and the selected records are derived from the visible
 * list in each render. The range logic is a pure function that takes the old selection and returns
 * a new one.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { isEditableTarget } from '../../ui/behavior/key-presses.ts'
import type { ProjectSelection } from '../../widgets/project-list/project-card.tsx'

interface Selection {
  ids: ReadonlySet<string>
  /** Toggled last: where a range begins. */
  anchor?: string
}

const NOTHING: Selection = { ids: new Set() }

/** Which of the visible projects are selected. While `busy`, nothing changes. */
export function useProjectSelection(visible: readonly ProjectRecord[], busy: boolean) {
  const [selection, setSelection] = useState(NOTHING)
  const selected = visible.filter(({ id }) => selection.ids.has(id))
  // Projects that a search hides are deselected, and stay so when the search is cleared.
  if (selected.length < selection.ids.size) {
    setSelection({ ...selection, ids: new Set(selected.map(({ id }) => id)) })
  }
  const selecting = selected.length > 0
  const select = (projects: readonly ProjectRecord[]) =>
    setSelection({ ids: new Set(projects.map(({ id }) => id)) })

  // An effect event reads the current `visible` and `busy`, so the listener need not be replaced
  // when they change.
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    const { target, key } = event
    const isElsewhere =
      isEditableTarget(target) ||
      (target instanceof Element && target.closest('[role="dialog"], [role="menu"]') !== null)
    if (event.defaultPrevented || busy || isElsewhere) return
    // The default is prevented only for keys handled here. `toLowerCase` lets Ctrl+A work with
    // Caps Lock on.
    if (key === 'Escape') setSelection(NOTHING)
    else if (key.toLowerCase() === 'a' && (event.metaKey || event.ctrlKey)) select(visible)
    else return
    event.preventDefault()
  })
  useEffect(() => {
    // With nothing selected there is no listener, so Ctrl+A keeps its usual meaning in the
    // browser.
    if (!selecting) return
    window.addEventListener('keydown', handleKey)
    return () => window.removeEventListener('keydown', handleKey)
  }, [selecting])

  const selectionOf = ({ id }: ProjectRecord): ProjectSelection => ({
    selecting,
    selected: selection.ids.has(id),
    onToggle: (extend) => !busy && setSelection(toggle(selection, visible, id, extend)),
  })
  return { selected, selecting, select, selectionOf, clear: () => setSelection(NOTHING) }
}

/**
 * Without a usable anchor, flips one project in or out. With `extend`, adds the whole range from
 * the anchor and deselects nothing. The project clicked becomes the next anchor.
 */
export function toggle(
  { ids, anchor }: Selection,
  visible: readonly Pick<ProjectRecord, 'id'>[],
  id: string,
  extend: boolean,
): Selection {
  const order = visible.map((project) => project.id)
  // An anchor that is no longer visible also gives -1 and falls back to a plain toggle.
  const from = extend && anchor !== undefined ? order.indexOf(anchor) : -1
  if (from === -1) return { ids: ids.symmetricDifference(new Set([id])), anchor: id }
  // Sorting lets a range run upwards. In the order a, b, c, d with anchor d, clicking b gives 3
  // and 1, sorted to 1 and 3, and `slice(1, 4)` adds b, c and d.
  const [first, last] = [from, order.indexOf(id)].sort((a, b) => a - b)
  return { ids: ids.union(new Set(order.slice(first, last! + 1))), anchor: id }
}
