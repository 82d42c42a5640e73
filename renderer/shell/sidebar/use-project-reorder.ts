/*
 * Holds the drag in progress and turns drops and key presses into `moveSidebarProject` calls. The
 * caller puts `listProps` on the list and `entryProps` on its entries, whose `data-project-id` is
 * how `dropTarget` finds them. While dragging, only the drop line changes; the order itself
 * changes on the drop.
 */
import { useRef, useState, type DragEvent, type KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'
import { moveSidebarProject } from './sidebar-projects.ts'

interface Drag {
  id: string
  /** Where the drop line stands in the list, while there is one. */
  line?: number
}

/** Lets the person put the projects of a list in order, with the pointer or Alt and the arrow keys. */
export function useProjectReorder(shown: readonly string[]) {
  const list = useRef<HTMLDivElement>(null)
  const [drag, setDrag] = useState<Drag>()

  const follow = (event: DragEvent) => {
    // Drags that didn't start in this list are left alone, since preventing the default is what
    // accepts a drop.
    if (!drag) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'move'
    const target = dropTarget(list.current!, drag.id, event.clientY)
    // This event repeats even while the pointer rests, so the state is set only when the line
    // moves.
    if (target && target.line !== drag.line) setDrag({ id: drag.id, line: target.line })
  }
  const leave = ({ relatedTarget }: DragEvent) => {
    // Leave events also bubble up from the entries; the line goes only when the pointer has left
    // the whole list.
    if (drag && !list.current!.contains(relatedTarget as Node | null)) setDrag({ id: drag.id })
  }
  const drop = (event: DragEvent) => {
    if (!drag) return
    event.preventDefault()
    const target = dropTarget(list.current!, drag.id, event.clientY)
    if (target) moveSidebarProject(shown, drag.id, target.before)
    setDrag(undefined)
  }

  const moveByKey = (event: KeyboardEvent<HTMLElement>, id: string) => {
    if (!event.altKey || (event.key !== 'ArrowUp' && event.key !== 'ArrowDown')) return
    event.preventDefault()
    const at = shown.indexOf(id)
    const isUp = event.key === 'ArrowUp'
    if (at === (isUp ? 0 : shown.length - 1)) return
    const entry = event.currentTarget
    // In `a b c`, moving `a` down passes `c`, two places on; moving `b` down finds nothing there
    // and passes null, the end. The flush updates the DOM before the focus is restored.
    flushSync(() => moveSidebarProject(shown, id, (isUp ? shown[at - 1] : shown[at + 2]) ?? null))
    entry.focus() // moving an element in the DOM blurs it
  }
  return {
    listProps: { ref: list, onDragOver: follow, onDragLeave: leave, onDrop: drop },
    line: drag?.line,
    entryProps: (id: string) => ({
      draggable: true,
      'data-project-id': id,
      'data-dragged': drag?.id === id ? '' : undefined,
      onDragStart: ({ dataTransfer }: DragEvent) => {
        dataTransfer.setData('text/plain', id)
        dataTransfer.effectAllowed = 'move'
        setDrag({ id })
      },
      onDragEnd: () => setDrag(undefined),
      onKeyDown: (event: KeyboardEvent<HTMLElement>) => moveByKey(event, id),
    }),
  }
}

export type ReorderEntryProps = ReturnType<ReturnType<typeof useProjectReorder>['entryProps']>

function dropTarget(list: HTMLElement, dragged: string, pointer: number) {
  const entries = [...list.querySelectorAll<HTMLElement>('[data-project-id]')]
    .filter(({ dataset }) => dataset.projectId !== dragged)
    .map((entry) => ({ id: entry.dataset.projectId!, box: entry.getBoundingClientRect() }))
  // The first entry whose middle lies below the pointer is the target. With boxes 0–20 and 24–44,
  // a pointer at 15 picks the second, and the line stands at 22.
  const at = entries.findIndex(({ box }) => (box.top + box.bottom) / 2 > pointer)
  const target = entries[at]
  const previous = target ? entries[at - 1] : entries.at(-1)
  // The dragged entry is alone in the list, so there is nowhere to move it.
  if (!target && !previous) return undefined

  const edges = [previous?.box.bottom, target?.box.top].filter((edge) => edge !== undefined)
  const middle = edges.reduce((sum, edge) => sum + edge, 0) / edges.length
  return {
    before: target?.id ?? null,
    line: middle - list.getBoundingClientRect().top + list.scrollTop,
  }
}
