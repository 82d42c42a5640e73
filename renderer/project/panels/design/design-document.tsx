/*
 * Lays out a design document as a readable page, as Markdown source, or as both side by side.
 * Edits leave through `onChange`, and the page follows the document with a deferred copy. After
 * each render of that copy the headings are collected from the page's own elements, and scrolling
 * then marks the last one reached in the outline. Releasing the mouse over a selection places a
 * button beside it that hands the text to `onQuote`.
 */
import { useDeferredValue, useEffect, useLayoutEffect, useRef, useState, type MouseEvent } from 'react'
import type { CanvasDocument } from '#shared/canvas/schemas/canvas-document-schema.ts'
import { DocumentMarkdownView } from '../../../canvas/documents/document-markdown-view.tsx'
import { MarkdownSource } from '../../../canvas/documents/markdown-source.tsx'
import { useSamePassage } from '../../../canvas/documents/use-same-passage.ts'
import { clamp } from '../../../canvas/model/board-layout.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import '../../../canvas/documents/texts.ts'
import '../../timeline/texts.ts'
import './texts.ts'

/** A heading counts as reached this far below the top of the page. */
const HEADING_REACH = 24
/** What the quote button needs above or below a selection, and to each side of its middle. */
const BUTTON_ROOM = { vertical: 40, side: 80 }

export type DesignView = 'read' | 'edit' | 'split'

interface DesignDocumentProps {
  projectId: string
  document: CanvasDocument
  view: DesignView
  onChange: (markdown: string) => void
  onHistory: (direction: 'undo' | 'redo') => void
  onQuote: (text: string) => void
}

export function DesignDocument(props: DesignDocumentProps) {
  const { projectId, document, view, onChange, onHistory, onQuote } = props
  const panes = useRef<HTMLDivElement>(null)
  const page = useRef<HTMLDivElement>(null)
  const outline = useRef<HTMLElement>(null)
  // The source gets `document` and the page gets `rendered`, which may lag behind by some
  // keystrokes. Whatever measures the page must therefore depend on `rendered`, not on `document`.
  const rendered = useDeferredValue(document) // typing doesn't wait for the page beside it
  // Holds live elements of the page, so they are valid only for the markdown and view they were
  // collected from. The effect below replaces them when either changes.
  const [headings, setHeadings] = useState<{ element: HTMLElement; text: string }[]>([])
  // Index into `headings`, or -1 while the page is still above the first one.
  const [current, setCurrent] = useState(-1)
  const [picked, setPicked] = useState<Picked>()

  // A layout effect, so the outline is in place before the browser paints and doesn't appear a
  // frame late. In 'read' the page is mounted, which is what the `!` relies on; in 'edit'
  // `page.current` is null and the empty list keeps lastReached from measuring.
  useLayoutEffect(() => {
    // Only the reader has an outline: beside the source, each key would lay out the whole page to find the place in it.
    const elements = view === 'read' ? [...page.current!.querySelectorAll<HTMLElement>('h2, h3')] : []
    setHeadings(elements.map((element) => ({ element, text: element.textContent })))
    setCurrent(lastReached(page.current, elements))
    // The button's position was measured on the old layout, so it goes when the content or the
    // view changes.
    setPicked(undefined)
  }, [rendered.markdown, view])

  const noteScroll = useSamePassage(
    panes,
    view,
    rendered.markdown,
    `design-place:${projectId}:${document.id}`,
  )
  // Scrolling sets `current` constantly, but the effect runs only when the number changes, so the
  // outline moves just when another heading is reached.
  useEffect(() => {
    outline.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' })
  }, [current])

  // A click without a selection yields undefined here, which removes the button. The button stops
  // its own mouse-up from reaching this handler, since that would measure again before its click
  // has run.
  const pickSelection = (event: MouseEvent) => {
    const selected = selectedText(page.current!)
    setPicked(selected)
    if (selected) event.stopPropagation()
  }
  return (
    <div className={`design-doc is-${view}`}>
      {view === 'read' && headings.length > 0 && (
        <nav ref={outline} className="design-doc-outline" aria-label={t('designDoc.outline')}>
          {headings.map(({ element, text }, at) => (
            <button
              key={at}
              type="button"
              data-level={element.tagName.slice(1)}
              title={text}
              aria-current={at === current ? 'location' : undefined}
              onClick={() => element.scrollIntoView()} // at once: on a smooth way there, the page's height changes
            >
              {text}
            </button>
          ))}
        </nav>
      )}
      <div ref={panes} className="canvas-document-panes">
        {view !== 'read' && (
          <MarkdownSource
            aria-label={t('canvasDoc.markdown')}
            value={document.markdown}
            onChange={onChange}
            onHistory={onHistory}
            onScroll={noteScroll}
          />
        )}
        {view !== 'edit' && (
          <div
            ref={page}
            className="canvas-document-page design-doc-page"
            role="presentation"
            onScroll={(event) => {
              noteScroll(event)
              // In the split view `headings` is empty, so this measures nothing and `current`
              // stays at -1.
              const elements = headings.map(({ element }) => element)
              setCurrent(lastReached(page.current, elements))
            }}
            onMouseUp={pickSelection}
          >
            <DocumentMarkdownView projectId={projectId} document={rendered} />
            {picked && (
              <Button
                size="sm"
                className={classes('design-doc-pick', picked.isBelow && 'is-below')}
                style={{ top: picked.top, left: picked.left }}
                onMouseUp={(event) => event.stopPropagation()}
                onClick={() => {
                  // Uses the text stored at mouse-up, so it doesn't matter whether the click has
                  // changed the selection. Afterwards both the button and the highlight are
                  // cleared.
                  onQuote(picked.text)
                  setPicked(undefined)
                  getSelection()?.removeAllRanges()
                }}
              >
                {t('designDoc.addToChat')}
              </Button>
            )}
          </div>
        )}
      </div>
    </div>
  )
}

/** Bisects, because the browser lays out a part of the page that is out of sight for each heading that is measured there. */
function lastReached(page: HTMLElement | null, headings: readonly HTMLElement[]) {
  // Headings are measured in viewport coordinates, so the page's own top is added: a page starting
  // at 100 gives a limit of 124.
  const limit = (page?.getBoundingClientRect().top ?? 0) + HEADING_REACH
  // Everything up to `reached` is at or above the limit and everything from `next` on is below it,
  // which needs headings in page order. For tops -300, 110 and 500 with limit 124, the middle 1 is
  // reached, then 2 is not, and the result is 1. Without headings the loop never runs and -1 is
  // returned.
  let [reached, next] = [-1, headings.length]
  while (next - reached > 1) {
    const middle = (reached + next) >> 1
    if (headings[middle]!.getBoundingClientRect().top <= limit) reached = middle
    else next = middle
  }
  return reached
}

interface Picked {
  text: string
  isBelow: boolean
  /** Within the scrolled page. */
  top: number
  left: number
}

/**
 * Finds where the quote button goes for the present selection, or gives undefined if that has no
 * text besides whitespace.
 */
function selectedText(page: HTMLElement): Picked | undefined {
  const selection = getSelection()
  const text = selection?.toString().trim()
  if (!text || !selection?.rangeCount) return undefined
  const [box, around] = [selection.getRangeAt(0).getBoundingClientRect(), page.getBoundingClientRect()]
  const { vertical, side } = BUTTON_ROOM
  // Too little room above puts the button under the selection. With the page's top at 100 and a
  // selection from 130 to 150, 30 is less than 40, so `top` is measured from the lower edge and
  // becomes 50.
  const isBelow = box.top - around.top < vertical
  const top = isBelow
    ? clamp(box.bottom - around.top, 0, around.height - vertical)
    : clamp(box.top - around.top, vertical, around.height)
  // Centred on the selection but kept 80 from either side: a middle that lies 20 from the left
  // edge is moved to 80.
  const left = clamp(box.left + box.width / 2 - around.left, side, around.width - side)
  // The clamping was done within the visible part of the page. Adding scrollTop turns that into a
  // place in the scrolled content, so 50 on a page scrolled by 600 becomes 650 and the button
  // moves along with the text.
  return { text, isBelow, top: top + page.scrollTop, left }
}
