import { t } from '../../i18n/translate.ts'
import { conversationDisplayTitle } from '../../shell/sidebar/conversation-title.ts'
import { ErrorBoundary } from '../../ui/behavior/error-boundary.tsx'
import { DockLayout } from '../../ui/dock/dock-layout.tsx'
import { DockMount } from '../../ui/dock/dock-mount.tsx'
import { findPanelArea } from '../../ui/dock/panel-layout.ts'
import { Button } from '../../ui/kit/button.tsx'
import { EmptyState } from '../../ui/kit/messages.tsx'
import { LoadingState } from '../../ui/kit/waiting.tsx'
import { chatOnlyLayout } from '../../widgets/panel-layout/layout-presets.ts'
import { ChatTimeline } from '../chat/chat-timeline.tsx'
import { focusComposer } from '../commands/next-message.ts'
import { FloatingChat } from '../composer/floating-chat.tsx'
import { RunningCommandList } from '../composer/waiting/running-command-list.tsx'
import { useProjectWindow, useWindowState } from '../window/use-project-window.ts'
import { isRunning, isWaitingForInput, pendingQuestion } from '../window/window-values.ts'
import { describePanel } from './describe-panel.ts'
import type { PanelNodes } from './panel-nodes.ts'
import type { PanelLayoutControls } from './use-panel-layout.ts'
import '../../widgets/panel-layout/texts.ts'
import '../../ui/dock/texts.ts'
import '../texts.ts'

interface PanelDockProps {
  /** Absent while the project is loading. */
  layout: PanelLayoutControls | undefined
  nodes: PanelNodes
  chatInput: HTMLElement
}

/** The panels of the project, in the dock. */
export function PanelDock({ layout, nodes, chatInput }: PanelDockProps) {
  const title = useWindowState(({ conversation }) => conversation.conversation?.title)
  const heading = title && conversationDisplayTitle({ title })
  const panels = (layout?.listed ?? ['chat']).map((id) => {
    const { PanelIcon, ...names } = describePanel(id, layout?.pluginPanels)
    return {
      id,
      ...names,
      heading: id === 'chat' ? heading : undefined,
      icon: <PanelIcon size={14} />,
      content: <DockMount nodes={nodes.of(id)} />,
    }
  })
  const chatArea = layout?.visible.has('chat') ? findPanelArea(layout.layout, 'chat') : 'center'
  const reset = layout && (() => layout.applyPreset('default'))
  return (
    <DockLayout
      layout={layout?.layout ?? chatOnlyLayout()}
      panels={panels}
      onChange={(next) => layout?.apply(next)}
      onReset={reset}
      overlay={
        layout && !layout.visible.has('chat') ? (
          <HiddenChat chatInput={chatInput} onExpand={() => layout.show('chat')} />
        ) : undefined
      }
      maximizedFooter={(area) => area !== chatArea && <RunningCommandList />}
      empty={
        reset ? (
          <EmptyState
            fill
            title={t('panels.empty')}
            action={<Button onClick={reset}>{t('panels.reset')}</Button>}
          />
        ) : (
          <LoadingState />
        )
      }
    />
  )
}

function HiddenChat({ chatInput, onExpand }: { chatInput: HTMLElement; onExpand: () => void }) {
  const projectWindow = useProjectWindow()
  const conversationId = useWindowState(({ conversation }) => conversation.conversation?.id)
  const turnCount = useWindowState(({ conversation }) => conversation.turns.length)
  const running = useWindowState((state) => isRunning(state) || state.runningCommands.length > 0)
  const waiting = useWindowState(
    (state) =>
      isWaitingForInput(state) ||
      pendingQuestion(state) !== undefined ||
      Boolean(state.conversation.nativeActivity?.approvals.length),
  )
  if (!conversationId) return null
  return (
    <FloatingChat
      key={conversationId}
      turnCount={turnCount}
      renderTimeline={(start) => (
        <ErrorBoundary label={t('errorBoundary.label.conversation')}>
          <ChatTimeline start={start} />
        </ErrorBoundary>
      )}
      running={running}
      waiting={waiting}
      onExpand={() => {
        onExpand()
        focusComposer(projectWindow)
      }}
      chatInput={chatInput}
    />
  )
}
