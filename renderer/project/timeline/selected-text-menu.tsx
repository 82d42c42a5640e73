/*
 * Shows a floating button above text selected within one answer and hands that text to
 * `onAddToChat`. Releasing the mouse over the timeline reads the selection into state, which holds
 * both text and position. The position is in window coordinates and isn't updated, so scrolling,
 * resizing or pressing elsewhere hides the menu.
 */
import { useEffect, useRef, useState, type RefObject } from 'react'
import { createPortal } from 'react-dom'
import { t } from '../../i18n/translate.ts'
import { listenForPresses } from '../../ui/behavior/pointer-presses.ts'
import { Button } from '../../ui/kit/button.tsx'
import { scrollContainerOf } from './scroll-container.ts'
import './texts.ts'

interface SelectedTextMenuProps {
  root: RefObject<HTMLElement | null>
  onAddToChat: (text: string) => void
}

interface Selected {
  text: string
  top: number
  left: number
}

/**
 * Longer selections get no menu at all; they aren't cut short.
 */
const MAX_LENGTH = 12_000
const DISTANCE = 34
const MARGIN = { top: 6, side: 56 }

/** Offers to take text that is selected in an answer into the next message. */
export function SelectedTextMenu({ root, onAddToChat }: SelectedTextMenuProps) {
  const menu = useRef<HTMLDivElement>(null)
  const [selected, setSelected] = useState<Selected>()

  useEffect(() => {
    const timeline = root.current
    if (!timeline) return
    const controller = new AbortController()
    const { signal } = controller
    const hide = () => setSelected(undefined)
    // An unusable selection leaves the state alone; hiding is left to the other listeners.
    const read = () => {
      const next = selectedAnswer(timeline)
      if (next) setSelected(next)
    }
    timeline.addEventListener('mouseup', read, { signal })
    // Presses inside the menu must not hide it, or the button could be gone before its click
    // arrives.
    listenForPresses((target) => menu.current?.contains(target as Node) || hide(), signal)
    scrollContainerOf(timeline)?.addEventListener('scroll', hide, { signal, passive: true })
    window.addEventListener('resize', hide, { signal })
    return () => controller.abort()
  }, [root])

  if (!selected) return null
  const { text, top, left } = selected
  return createPortal(
    <div
      ref={menu}
      className="selected-text-menu"
      role="toolbar"
      aria-label={t('composer.selectedTextActions')}
      data-native-preview-overlay
      style={{ top, left }}
    >
      <Button
        size="sm"
        variant="ghost"
        onClick={() => {
          onAddToChat(text)
          setSelected(undefined)
        }}
      >
        {t('designDoc.addToChat')}
      </Button>
    </div>,
    document.body,
  )
}

/**
 * Both ends must lie in the same answer of this timeline, so a selection that runs across two
 * answers gives undefined.
 */
function selectedAnswer(timeline: HTMLElement): Selected | undefined {
  const selection = document.getSelection()
  if (!selection || selection.isCollapsed || selection.rangeCount === 0) return undefined
  const range = selection.getRangeAt(0)
  const answer = answerOf(range.startContainer)
  if (!answer || !timeline.contains(answer) || answerOf(range.endContainer) !== answer) return undefined
  const text = selection.toString().trim()
  const box = range.getBoundingClientRect()
  if (!text || text.length > MAX_LENGTH || (!box.width && !box.height)) return undefined
  // A selection at top 20 would put the menu at -14, so it is held at 6. In a window 800 wide,
  // `left` stays between 56 and 744.
  return {
    text,
    top: Math.max(MARGIN.top, box.top - DISTANCE),
    left: Math.min(Math.max(MARGIN.side, box.left + box.width / 2), window.innerWidth - MARGIN.side),
  }
}

function answerOf(node: Node) {
  return (node instanceof Element ? node : node.parentElement)?.closest('.assistant-message')
}
