/*
 * Renders the prompt box of a project's chat with its menu, buttons, waiting messages and notices.
 * The draft comes from `useChatDraft`, and the window's state through selectors, among them the
 * plain functions at the end. `useComposerActions` gets both, and the box, the menu and the
 * waiting lists call the actions it returns or run commands on the window directly. `ChatComposer`
 * works out whether the chat is ready, running, stopping or offline and hands the same answers to
 * the hooks and to `WaitingMessages`, so that they agree on what can be used.
 */
import { use, useEffect, useRef, useState, type ReactNode } from 'react'
import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { errorText } from '../../client/api-error.ts'
import { knownErrorText } from '../../client/known-errors.ts'
import { t } from '../../i18n/translate.ts'
import { InfoIcon, SendIcon, StopIcon, WarningIcon } from '../../ui/icons/icon-set.tsx'
import { toAttachmentDrafts } from '../../widgets/composer/attachments/attachment-drafts.ts'
import { AttachmentList } from '../../widgets/composer/attachments/attachment-list.tsx'
import { PromptBox } from '../../widgets/composer/box/prompt-box.tsx'
import { hasContent } from '../../widgets/composer/drafts/composer-draft.ts'
import { PlanModeChip } from '../../widgets/composer/menu/plan-mode-chip.tsx'
import { useComposerCommandMenu } from '../../widgets/composer/menu/use-composer-command-menu.tsx'
import { isCompactCommand } from '../../widgets/composer/prompts/prompt-commands.ts'
import { ModelSelector } from '../../widgets/models/model-selector.tsx'
import { availablePanels } from '../../widgets/panel-layout/panels.ts'
import {
  commandsForSlot,
  composerSlashCommands,
  PluginCommandsContext,
} from '../../widgets/plugins/plugin-commands.ts'
import { cancelTask, removeQueued, removeScheduled, steerQueued, stopTurn } from '../commands/answers.ts'
import { skipResume } from '../commands/limit-resume.ts'
import {
  changeFastMode,
  changeModel,
  changeNativeReasoningLevel,
  changeReasoningLevel,
} from '../commands/model-settings.ts'
import '../texts.ts'
import { type WindowState } from '../window/project-window.ts'
import { useProjectWindow, useWindowState, useWindowStates } from '../window/use-project-window.ts'
import { isBusy, isConnected, isRunning, runningPlan, waitingMessages } from '../window/window-values.ts'
import './chat-composer.css'
import { ComposerContexts } from './composer-contexts.tsx'
import { ComposerStatus } from './status/composer-status.tsx'
import { shownPercent } from './status/context-usage.ts'
import { PlanStatus } from './status/plan-status.tsx'
import './texts.ts'
import { useContextUsage } from './status/use-context-usage.ts'
import { useChatDraft, useFocusRequests, type ChatDraftOptions } from './use-chat-draft.ts'
import { useComposerActions } from './use-composer-actions.ts'
import { useConversationModel } from './use-conversation-model.ts'
import { MessageQueueList } from './waiting/message-queue-list.tsx'
import { NativeTaskList } from './waiting/native-task-list.tsx'
import { ScheduledMessageList } from './waiting/scheduled-message-list.tsx'
import { useInterruptedMessages, useSendingMessages } from './waiting/sending-messages.ts'
import '../../widgets/composer/texts.ts'

/** The chat, and what surrounds the game. */
const ATTACHING_AREA = '.agent-pane, [data-active-tab="preview"]'

interface ChatComposerProps extends ChatDraftOptions {
  /** Overrides the empty box's hint, for a page that hosts the window. */
  placeholder?: string
  /** Shown above the box while newer messages are out of sight. */
  jumpToLatest?: ReactNode
}

/** The chat's prompt box, with the plan, the queued messages and the notices above it. */
export function ChatComposer(props: ChatComposerProps) {
  const { projectId, conversationId, placeholder = t('composer.placeholder.change'), jumpToLatest } = props
  const projectWindow = useProjectWindow()
  // Not the opposite of `isOffline`: a conversation that hasn't loaded makes this false, yet only
  // a reconnecting window disables the prompt box. Text can therefore be typed before the model
  // selector becomes usable.
  const ready = useWindowState(isReady)
  const isOffline = useWindowState(({ conversation }) => conversation.connection === 'reconnecting')
  const running = useWindowState(isRunning)
  const stopping = useWindowState(isStopping)
  const canPublish = useWindowState(isFinishedGame)
  const hasDesign = useWindowState(hasDesignDocuments)
  // The state holds the pending change itself, which `sendTurn` waits for. Here its presence alone
  // matters: it locks the model selector, so a second change can't be started there before the
  // first has ended.
  const isChangingSettings = useWindowState((state) => state.changingSettings !== undefined)
  const capabilities = useWindowState((state) => state.capabilities)
  const { catalog, model, settings, accountProfileId } = useConversationModel()

  const text = useChatDraft(props)
  // The whole `text` object also goes to `useComposerActions`, so typing, menu choices and actions
  // work on one and the same draft.
  const { session, input, draft, cursor, setCursor, change, mention, recall } = text
  const { prompt, planning } = draft
  // Also decides whether the menu gets `onCompact`, and whether a typed compact command is a
  // reason to fetch the usage.
  const canTogglePlanning = ready && !running && !stopping
  const actions = useComposerActions(text, {
    conversationId,
    ready,
    running,
    stopping,
    blocked: isOffline,
    canPublish,
  })
  useFocusRequests(session, input, draft.focusRequestId, isOffline)
  useInterruptedMessages(session, input, draft)
  // Spaces alone don't count as a begun message, but an attachment without text does.
  useResumeSkip(prompt.trim() !== '' || draft.attachments.length > 0)

  // The usage is wanted all the time for these models. For others it is wanted only while the
  // prompt is the compact command and no turn is running or stopping.
  const isAgentModel = isAgentRuntimeId(model?.provider)
  // A copy of `menu.open` from the previous render. The usage hook needs it but has to run before
  // the menu hook, which in turn takes the usage as input.
  const [isMenuOpen, setMenuOpen] = useState(false)
  // `condition` is joined into one string so that it compares by value: a new catalog status,
  // another account or the menu opening each give a different string, while an ordinary render
  // gives the same one.
  const usage = useContextUsage({
    projectId,
    conversationId,
    model: `${model?.provider}/${model?.id}`,
    running,
    ready,
    wanted: isAgentModel || (canTogglePlanning && isCompactCommand(prompt)),
    condition: [catalog.status, accountProfileId, isMenuOpen].join(),
  })
  const { commands, when, run } = use(PluginCommandsContext)
  // An action that isn't possible now is passed as undefined, as `onCompact` is during a turn and
  // `onDesignReference` is without a design panel. `contextPercent` is undefined only when the
  // exact percentage is missing, so a real 0 still gets through, and a shown 41.6 becomes 42.
  const menu = useComposerCommandMenu({
    prompt,
    cursor,
    input,
    disabled: isOffline,
    capabilities,
    planning,
    canTogglePlanning,
    onFiles: actions.attach,
    onTogglePlanning: actions.togglePlanning,
    onMention: (suggestion, query) => mention(suggestion, query, capabilities.plugins),
    onChange: change,
    onSelectionChange: setCursor,
    onCompact: canTogglePlanning ? actions.compactNow : undefined,
    onLater: actions.sendLater,
    onPublish: actions.publish,
    onDesignReference: hasDesign ? () => void actions.referenceDesign() : undefined,
    canPublish,
    contextPercent: usage.exact?.percent == null ? undefined : Math.round(shownPercent(usage.exact)),
    usageLimits: isAgentModel ? usage.exact?.limits : undefined,
    pluginCommands: {
      slash: composerSlashCommands(commands, when),
      add: commandsForSlot(commands, 'composer.add', when),
    },
    onPluginCommand: (command) => void run(command),
  })
  // React allows a component to set its own state while rendering and then renders it again at
  // once. The comparison is what ends this: without it, each render would ask for another.
  if (menu.open !== isMenuOpen) setMenuOpen(menu.open)

  // During a turn this chooses the button: an empty draft shows stop, and a draft with content
  // shows send, which then queues the message. Without a running turn the send button stays,
  // disabled while the draft is empty.
  const isEmpty = !hasContent(draft)
  return (
    <div className="composer">
      {jumpToLatest}
      <WaitingMessages
        ready={ready}
        running={running}
        stopping={stopping}
        blocked={isOffline}
        isAgentModel={isAgentModel}
        actions={actions}
      />
      <ComposerNotices error={actions.error} />
      <PromptBox
        variant="project"
        value={prompt}
        onChange={change}
        onSubmit={actions.submit}
        onSelectionChange={setCursor}
        onHistoryPrevious={() => recall('previous')}
        onHistoryNext={() => recall('next')}
        inputRef={input}
        disabled={isOffline}
        placeholder={
          planning
            ? t('creator.planPlaceholder')
            : draft.skillRequest
              ? t('skillRequest.placeholder')
              : running
                ? t('composer.placeholder.followUp')
                : placeholder
        }
        mentions={draft.mentions}
        plugins={capabilities.plugins}
        skills={capabilities.skills.map(({ name }) => name)}
        overlay={menu.overlay}
        suggestions={menu.suggestions}
        onCommandKeyDown={(event) => menu.handleKeyDown(event)}
        onDropFiles={(files) => actions.attach(toAttachmentDrafts(files))}
        dropArea={ATTACHING_AREA}
        onDropError={(error) => actions.showError(t('composer.droppedFolder', { message: errorText(error) }))}
        content={
          <>
            <ComposerContexts draft={draft} session={session} />
            <AttachmentList
              items={draft.attachments}
              uploaded={draft.uploaded}
              onRemove={(id) =>
                session.update(({ attachments, uploaded }) => ({
                  attachments: attachments.filter((each) => each.id !== id),
                  uploaded: uploaded?.filter((each) => each.id !== id),
                }))
              }
            />
          </>
        }
        leading={
          <>
            {menu.button}
            {planning && <PlanModeChip disabled={running || stopping} onExit={actions.togglePlanning} />}
          </>
        }
        actions={
          <>
            <ComposerStatus usage={usage.shown} />
            <ModelSelector
              models={catalog.models}
              status={catalog.status}
              value={model}
              reasoningLevel={settings.reasoningLevel}
              nativeReasoningLevel={settings.nativeReasoningLevel}
              fastMode={settings.fastMode}
              disabled={!ready || running || stopping || isChangingSettings}
              onChange={(next, _level, reasoningLevel, fastMode) =>
                void changeModel(projectWindow, next, { reasoningLevel, fastMode })
              }
              onReasoningChange={(level) => void changeReasoningLevel(projectWindow, level, model)}
              onNativeReasoningChange={(level) =>
                model && void changeNativeReasoningLevel(projectWindow, level, model)
              }
              onFastModeChange={(on) => void changeFastMode(projectWindow, on)}
            />
            {running && isEmpty ? (
              <button
                type="button"
                className="icon-button stop-button"
                title={t('composer.stop')}
                aria-label={t('composer.stop')}
                disabled={stopping}
                onClick={({ detail }) => {
                  // `detail` is the browser's click count: 1 for a single click, 2 for the second
                  // of a double click, and 0 when the button is pressed by key.
                  if (detail > 1) return // a double click on the send button, which was here until now
                  // The button is disabled while the turn is stopping and then gives way to the
                  // send button, so keyboard focus left on it would be lost.
                  if (detail === 0) input.current?.focus() // by key: a turn may take a while to end
                  void stopTurn(projectWindow)
                }}
              >
                <StopIcon size="xs" style={{ fill: 'currentColor' }} />
              </button>
            ) : (
              <SendButton
                running={running}
                disabled={isOffline || isEmpty || stopping || (planning && running)}
              />
            )}
          </>
        }
      />
    </div>
  )
}

/**
 * Has no click handler, because `type="submit"` leads to the same `onSubmit` as the prompt box.
 * The caller disables it when offline, when the draft is empty, while stopping, and for a plan
 * mode draft during a running turn, since such a draft can't be queued.
 */
function SendButton({ running, disabled }: { running: boolean; disabled: boolean }) {
  const label = t(running ? 'composer.queue' : 'composer.send')
  return (
    <button
      type="submit"
      className="icon-button send-button"
      title={label}
      aria-label={label}
      disabled={disabled}
    >
      <SendIcon />
    </button>
  )
}

/**
 * `blocked` stands for the reconnecting state alone, whereas `ready` also requires a loaded
 * conversation. The two are passed separately because the scheduled list uses one for the list as
 * a whole and the other for editing.
 */
interface WaitingMessagesProps {
  ready: boolean
  running: boolean
  stopping: boolean
  blocked: boolean
  isAgentModel: boolean
  actions: ReturnType<typeof useComposerActions>
}

/** The running turn's plan, background tasks, and queued and scheduled messages. */
function WaitingMessages(props: WaitingMessagesProps) {
  const { ready, running, stopping, blocked, isAgentModel, actions } = props
  const projectWindow = useProjectWindow()
  const plan = useWindowState(runningPlan)
  const tasks = useWindowState(({ conversation }) => conversation.nativeActivity?.tasks)
  const queued = useWindowState(({ conversation }) => conversation.pendingPrompts)
  const sending = useSendingMessages()
  const scheduled = useWindowStates(waitingMessages)
  // Queued messages belong to a turn, so their list is disabled when none is running or when it is
  // being stopped, and messages still being sent appear there only during a turn. Scheduled
  // messages wait for a time instead, so their list depends on `ready` and not on a turn.
  return (
    <>
      <PlanStatus plan={plan} />
      {tasks && (
        <NativeTaskList
          tasks={tasks}
          running={running}
          disabled={!ready}
          onCancel={(id) => cancelTask(projectWindow, id)}
        />
      )}
      <MessageQueueList
        items={queued}
        sending={running ? sending : []}
        disabled={!running || stopping}
        prioritizeOnly={isAgentModel}
        onEdit={(message) => void actions.editQueued(message)}
        onSteer={(turnId) => void steerQueued(projectWindow, turnId)}
        onRemove={(turnId) => void removeQueued(projectWindow, turnId)}
      />
      <ScheduledMessageList
        items={scheduled}
        disabled={!ready}
        editDisabled={blocked}
        onEdit={(message) => void actions.editScheduled(message)}
        onRemove={(id) => void removeScheduled(projectWindow, id)}
      />
    </>
  )
}

/** `error` is the composer's own, and takes precedence over the window's notice. */
function ComposerNotices({ error }: { error: string | undefined }) {
  const status = useWindowState((state) => state.composerStatus)
  // The lost connection comes first and hides any other notice of the window until the connection
  // is back.
  const notice = useWindowState(({ conversation: { connection, notice, project } }) => {
    if (connection === 'reconnecting') return t('projectShell.reconnecting')
    // The game panel tells why the game didn't start, with its output and what to do.
    const { error = '', knownError } = project?.preview ?? {}
    // The comparison is by text: a notice is dropped only if it reads exactly like the preview's
    // own error, and any other notice stays visible even when the preview has failed.
    return notice === knownErrorText(knownError, error) ? undefined : notice
  })
  // Only an undefined `error` falls back to the notice. The status is independent of both, so an
  // information line and an error line can appear together.
  const message = error ?? notice
  return (
    <>
      {status && (
        <p className="composer-notice composer-info" role="status">
          <InfoIcon size="sm" />
          <span title={status}>{status}</span>
        </p>
      )}
      {message && (
        <p className="composer-notice composer-error" role="alert">
          <WarningIcon size="sm" />
          <span title={message}>{message}</span>
        </p>
      )}
    </>
  )
}

/** Starting a new message cancels the automatic continuation after a usage limit. */
function useResumeSkip(hasBegun: boolean) {
  const projectWindow = useProjectWindow()
  // Starts with the first render's value, so a draft that already has content when the composer
  // mounts isn't taken for a new message.
  const hadBegun = useRef(hasBegun)
  useEffect(() => {
    const isNew = hasBegun && !hadBegun.current
    // Updated on each run, so clearing the box and typing again counts as another beginning: false
    // to true skips, true to true does nothing.
    hadBegun.current = hasBegun
    // The state is read when the message begins and isn't a dependency of the effect. A
    // continuation that is armed while a draft already has content is therefore left alone until
    // the box has been emptied and filled again.
    if (isNew && projectWindow.state.limitResume?.state === 'armed') void skipResume(projectWindow)
  }, [projectWindow, hasBegun])
}

/**
 * Both parts are needed: a conversation can still be in the state after the connection has gone.
 */
function isReady(state: WindowState) {
  return state.conversation.conversation !== undefined && isConnected(state)
}

/**
 * Sending the initial prompt counts as well, so that the stop button, the send button and the
 * model selector are locked during it just as they are while a turn is being cancelled.
 */
function isStopping({ sendingInitialPrompt, conversation }: WindowState) {
  return sendingInitialPrompt || conversation.agent.status === 'cancelling'
}

/**
 * False until the project has loaded, so the design reference isn't offered before its panels are
 * known.
 */
function hasDesignDocuments({ conversation: { project } }: WindowState) {
  return project !== undefined && availablePanels(project).includes('design')
}

/**
 * Governs whether publishing is offered. A project that hasn't loaded has no type and gives false,
 * and so does one that is being published or is busy.
 */
function isFinishedGame(state: WindowState) {
  const type = state.conversation.project?.type
  const isGame = type === 'web-game' || type === 'general'
  return isGame && !state.publishing && !isBusy(state)
}
