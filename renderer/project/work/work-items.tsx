import { useState } from 'react'
import { terminalAgentItemId, type AgentMessageItem, type PromptImage } from '#shared/agent/turns.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import type { WorkEntry } from '../timeline/turn-display.ts'
import { ThinkingIndicator } from './activity-text.tsx'
import { MessageItem } from './message-item.tsx'
import { RetryRow } from './retry-row.tsx'
import { ToolGroup } from './tool-group.tsx'
import './texts.ts'

interface WorkItemsProps {
  items: readonly WorkEntry[]
  /** The images of the person's message. */
  images?: PromptImage[]
  /** The turn's outcome, when it adds an error at the end. */
  failed?: boolean
  /** The person ended the turn. */
  stopped?: boolean
  running?: boolean
  activeRetryId?: string
}

/** A long run has thousands of steps, so only the newest page is shown at first. */
const PAGE = 100

export function WorkItems(props: WorkItemsProps) {
  const { items, images, failed = false, stopped = false, running = false, activeRetryId } = props
  const error = failed || running ? closingError(items, running) : undefined
  const [limit, setLimit] = useState(PAGE)
  const first = Math.max(0, items.length - limit)
  return (
    <>
      {first > 0 && (
        <Button size="sm" variant="ghost" className="work-earlier" onClick={() => setLimit(limit + PAGE)}>
          {t('timeline.earlierSteps', { count: first })}
        </Button>
      )}
      {items.slice(first).map((entry) => {
        if (entry.kind === 'tool-group') {
          const isLast = entry === items.at(-1)
          return (
            <ToolGroup
              key={entry.id}
              tools={entry.tools}
              thinking={entry.thinking}
              stopped={stopped && isLast}
            />
          )
        }
        if (entry.kind === 'thinking') return <ThinkingIndicator key={entry.id} />
        const { item } = entry
        if (item.type === 'retry') {
          return <RetryRow key={item.id} error={item.error} retry={item} active={item.id === activeRetryId} />
        }
        return (
          <MessageItem
            key={item.id}
            item={item}
            images={item.type === 'imageRead' ? images : undefined}
            hideError={item.type === 'agentMessage' && item.error !== undefined}
          />
        )
      })}
      {error && <RetryRow error={error} />}
    </>
  )
}

/** Messages in the work hide their errors; the last one shows once, below. A failed connection shows its own. */
function closingError(entries: readonly WorkEntry[], running: boolean) {
  const items = entries.flatMap((entry) => (entry.kind === 'item' ? [entry.item] : []))
  if (items.some((item) => item.type === 'retry' && item.status === 'failed')) return undefined
  return items.findLast(
    (item): item is AgentMessageItem =>
      item.type === 'agentMessage' &&
      item.error !== undefined &&
      (!running || item.id === terminalAgentItemId(item.turnId)),
  )?.error
}
