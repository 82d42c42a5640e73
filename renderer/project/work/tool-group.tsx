/*
 * Shows a run of tool calls as one collapsible line with a row per call inside, and the strip of
 * produced media below, outside the collapsible part. The line speaks for the running call if
 * there is one, for the agent's thinking if nothing runs, and otherwise sums up the finished
 * calls. Rows are built through a function that LazyDetails calls.
 */
import { memo } from 'react'
import { t } from '../../i18n/translate.ts'
import { useTimelineScope } from '../timeline/timeline-context.ts'
import { isOpenCall, type ToolCall } from '../timeline/turn-display.ts'
import { ActivityText } from './activity-text.tsx'
import { LazyDetails } from './lazy-details.tsx'
import { ToolActivityRow } from './tool-activity-row.tsx'
import { distinctArtifacts, ToolArtifactStrip } from './tool-artifacts.tsx'
import { toolGroupSummary } from './tool-group-summary.ts'
import { toolGroupIcon, ToolPresentationIcon } from './tool-icon.tsx'
import { isQueuedToolCall, runningToolPresentation, toolGroupLabel } from './tool-labels.ts'
import { isGeneration } from './tool-names.ts'
import './texts.ts'

interface ToolGroupProps {
  tools: readonly ToolCall[]
  /** The agent thinks after the last call. */
  thinking: boolean
  /** The person stopped the turn during the last of the calls. */
  stopped?: boolean
}

/** Consecutive tool calls: one collapsible line, with the media that they made below it. */
export const ToolGroup = memo(function ToolGroup({ tools, thinking, stopped }: ToolGroupProps) {
  const { plugins } = useTimelineScope()
  const busy = tools.some(({ status }) => status === 'inProgress')
  // A call in progress wins over one that is being prepared, even if the latter came later. Within
  // a state the latest call is taken.
  const running =
    tools.findLast(({ status }) => status === 'inProgress') ??
    tools.findLast(({ status }) => status === 'preparing')
  // Thinking gives way to a running call. When it does show, it replaces the summary and hides the
  // icon.
  const thinkingOnly = thinking && !running
  const look = running
    ? runningToolPresentation(running, plugins)
    : { icon: toolGroupIcon(tools), label: toolGroupSummary(tools, plugins, stopped) }
  const label = running ? toolGroupLabel(running, look.label, plugins) : look.label
  const text = thinkingOnly ? t('timeline.thinking') : label
  // Open generation calls have no artifact to show yet, so their number becomes the number of
  // spinners in the strip.
  const pending = tools.filter((item) => isGeneration(item) && isOpenCall(item))
  return (
    <div className="tool-group">
      <LazyDetails
        className={running || thinkingOnly ? 'is-active' : undefined}
        summary={
          <>
            {!thinkingOnly && <ToolPresentationIcon look={look} />}
            <ActivityText
              className="work-label"
              text={text}
              title={text}
              active={running !== undefined || thinkingOnly}
            />
          </>
        }
      >
        {() =>
          tools.map((item) => (
            <ToolActivityRow
              key={item.id}
              item={item}
              finished={item.status === 'completed' || item.status === 'failed'}
              queued={busy && isQueuedToolCall(item)}
            />
          ))
        }
      </LazyDetails>
      <ToolArtifactStrip artifacts={distinctArtifacts(tools)} pending={pending.length} />
    </div>
  )
}, isSameGroup)

/** Grouping makes new arrays, but the calls in them keep their identity. */
function isSameGroup(before: ToolGroupProps, after: ToolGroupProps) {
  // The calls are compared by identity, so a changed call has to arrive as a new object; one
  // changed in place would leave the group as it was. The plugins aren't compared because they
  // come from context, which redraws the group past this check.
  return (
    before.thinking === after.thinking &&
    before.stopped === after.stopped &&
    before.tools.length === after.tools.length &&
    before.tools.every((tool, at) => tool === after.tools[at])
  )
}
