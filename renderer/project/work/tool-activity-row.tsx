/*
 * Draws the row of one tool call. The timeline scope supplies the plugins, the finished flag picks
 * between the done and the running wording, and a call whose arguments are still on their way gets
 * a label of its own. The same line then becomes either the summary of a collapsible block or a
 * plain div, as isToolExpandable decides. The details are passed as a function, so ToolDetails is
 * built when LazyDetails calls for it.
 */
import { memo } from 'react'
import { t } from '../../i18n/translate.ts'
import { CloseIcon } from '../../ui/icons/icon-set.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { LineChangeCounts } from '../changes/line-change-counts.tsx'
import { useTimelineScope } from '../timeline/timeline-context.ts'
import type { ToolCall } from '../timeline/turn-display.ts'
import { ActivityText } from './activity-text.tsx'
import { LazyDetails } from './lazy-details.tsx'
import { argumentText } from './tool-arguments.ts'
import { ToolDetails } from './tool-details.tsx'
import { ToolPresentationIcon } from './tool-icon.tsx'
import { finishedToolPresentation, preparingToolLabel, runningToolPresentation } from './tool-labels.ts'
import { toolDisplayName } from './tool-names.ts'
import './texts.ts'
import './tool-texts.ts'

interface ToolActivityRowProps {
  item: ToolCall
  finished: boolean
  /** Another call of the group runs first. */
  queued: boolean
}

/** One tool call in one line. It opens to show the arguments and the result. */
export const ToolActivityRow = memo(function ToolActivityRow({
  item,
  finished,
  queued,
}: ToolActivityRowProps) {
  const { plugins } = useTimelineScope()
  const look = finished ? finishedToolPresentation(item, plugins) : runningToolPresentation(item, plugins)
  // The preparing label replaces that of the look, but the icon still comes from the look. An MCP
  // call keeps its usual label in this state.
  const isPreparing = item.type === 'dynamicToolCall' && item.status === 'preparing'
  const label = !isPreparing
    ? look.label
    : queued
      ? t('timeline.queued', { tool: toolDisplayName(item.tool, plugins) })
      : preparingToolLabel(item.tool, plugins)

  // Line counts belong to the two file tools, and show once the call has completed and carries
  // them.
  const isFileChange = item.type === 'dynamicToolCall' && (item.tool === 'edit' || item.tool === 'write')
  const line = (
    <>
      <ToolPresentationIcon look={look} />
      <ActivityText className="work-label" text={label} title={label} active={item.status === 'inProgress'} />
      {isFileChange && item.status === 'completed' && item.lineChanges && (
        <LineChangeCounts lines={item.lineChanges} />
      )}
      {item.status === 'failed' && (
        <span className="tool-result" role="img" aria-label={t('timeline.status.failed')}>
          <CloseIcon size="xs" />
        </span>
      )}
    </>
  )
  const className = classes('tool-row', `tool-${item.status}`)
  return isToolExpandable(item) ? (
    <LazyDetails className={className} summary={line}>
      {() => <ToolDetails item={item} />}
    </LazyDetails>
  ) : (
    <div className={classes('work-line', className)}>{line}</div>
  )
})

/**
 * Tells whether opening the row would reveal more than the line itself. A completed read without
 * output or images stays a plain line, while a bash call opens for its command alone.
 */
export function isToolExpandable(item: ToolCall): boolean {
  const { status, truncated, output, images, fileDiff, isResultOmitted } = item
  const hasResult = Boolean(output) || Boolean(images?.length)
  // These come before the look at the result: a failed call can have no output and still has an
  // error text to show, and an omitted result has to be fetched by opening.
  if (status === 'failed' || truncated || isResultOmitted) return true
  if (item.type === 'mcpToolCall') return item.arguments !== undefined || hasResult
  switch (item.tool) {
    case 'bash':
      return argumentText(item, 'command') !== undefined || Boolean(output)
    case 'edit':
    case 'write':
      return Boolean(output) || fileDiff !== undefined
    case 'read':
    case 'grep':
    case 'find':
    case 'ls':
      return hasResult
    default:
      return item.arguments !== undefined || hasResult
  }
}
