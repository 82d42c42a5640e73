import { useLayoutEffect, useRef, useState } from 'react'
import { appWidePluginSuits } from '#shared/projects/project-runtime.ts'
import { errorText } from '../../../client/api-error.ts'
import { waitForService } from '../../../client/api-request.ts'
import { getComposerCapabilities } from '../../../client/requests/plugins.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { DiceIcon, SendIcon, SpinnerIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, PlainButton } from '../../../ui/kit/button.tsx'
import { ModelSelector } from '../../models/model-selector.tsx'
import { projectTypeScope } from '../../project-list/project-types.ts'
import { addAttachments, toAttachmentDrafts, type AttachmentDraft } from '../attachments/attachment-drafts.ts'
import { AttachmentList } from '../attachments/attachment-list.tsx'
import { PromptBox } from '../box/prompt-box.tsx'
import type { PromptEditorHandle } from '../editor/prompt-editor.tsx'
import { NO_CAPABILITIES } from '../mentions/capabilities.ts'
import { presentMentions } from '../mentions/mention-suggestions.ts'
import { PlanModeChip } from '../menu/plan-mode-chip.tsx'
import { useComposerCommandMenu } from '../menu/use-composer-command-menu.tsx'
import { isPlanCommand } from '../prompts/prompt-commands.ts'
import type { HomeComposerBoxProps } from './first-message.ts'
import './home-composer-box.css'
import './texts.ts'
import { useDefaultModel } from './use-default-model.ts'
import { useHomePrompt } from './use-home-prompt.ts'
import { useRandomIdea } from './use-random-idea.ts'
import '../texts.ts'

/** The prompt box of the new-game dialog. Its content becomes the project's first message. */
export function HomeComposerBox({
  draftKey,
  placeholder,
  disabled,
  type,
  typePending,
  autoFocus,
  onConnectModel,
  onSubmit,
}: HomeComposerBoxProps) {
  const input = useRef<PromptEditorHandle>(null)
  const [actionError, setError] = useState<string>()
  const showError = (failure: unknown) => setError(errorText(failure))
  const { data: capabilities = NO_CAPABILITIES, error: readError } = useRead(['composer-capabilities'], () =>
    waitForService().then(getComposerCapabilities),
  )
  const error = actionError ?? readError
  const { session, draft, cursor, setCursor, change, replace, mention, recall } = useHomePrompt(
    draftKey,
    input,
  )
  const { prompt, planning, attachments } = draft
  const { catalog, model, saving, reasoningLevel, nativeReasoningLevel, choose } = useDefaultModel(showError)
  const idea = useRandomIdea({
    type,
    model,
    readText: () => session.getSnapshot().prompt,
    onIdea: (text) => replace(text),
  })
  // In the commit that draws it: a letter that is typed before the next frame belongs here, too.
  useLayoutEffect(() => {
    if (autoFocus) input.current!.focus(session.getSnapshot().prompt.length)
  }, [autoFocus, session])

  const scope = projectTypeScope(type)
  const offered = {
    plugins: capabilities.plugins.filter(({ appliesTo }) => appWidePluginSuits(appliesTo, scope)),
    skills: capabilities.skills,
  }
  const attach = (added: AttachmentDraft[]) => {
    try {
      session.update({ attachments: addAttachments(session.getSnapshot().attachments, added) })
      setError(undefined)
    } catch (failure) {
      showError(failure)
    }
    input.current?.focus()
  }
  const togglePlanning = () => session.update(({ planning: on }) => ({ planning: !on }))
  const menu = useComposerCommandMenu({
    prompt,
    cursor,
    input,
    disabled,
    capabilities: offered,
    planning,
    canTogglePlanning: !disabled,
    onFiles: attach,
    onTogglePlanning: togglePlanning,
    onMention: (suggestion, query) => mention(suggestion, query, capabilities.plugins),
    onChange: change,
    onSelectionChange: setCursor,
  })

  const needsModel = catalog.status === 'ready' && catalog.models.length === 0
  const isEmpty = !prompt.trim() && attachments.length === 0
  const canSend = !isEmpty && !disabled && !typePending && !needsModel
  const send = () => {
    if (isPlanCommand(prompt)) {
      togglePlanning()
      return replace('')
    }
    if (!canSend) return
    const sent = session.getSnapshot()
    const text = sent.prompt.trim()
    const message = {
      prompt: text,
      mentions: presentMentions(text, sent.mentions),
      attachments: [...sent.attachments],
      mode: sent.planning ? ('planning' as const) : ('normal' as const),
      type,
    }
    onSubmit(message, () => session.clearSubmitted(sent))
  }

  return (
    <div className="home-composer">
      <PromptBox
        variant="home"
        value={prompt}
        onChange={change}
        onSubmit={send}
        onSelectionChange={setCursor}
        onHistoryPrevious={() => recall('previous')}
        onHistoryNext={() => recall('next')}
        inputRef={input}
        disabled={disabled}
        placeholder={planning ? t('creator.planPlaceholder') : placeholder}
        mentions={draft.mentions}
        plugins={capabilities.plugins}
        skills={capabilities.skills.map(({ name }) => name)}
        overlay={menu.overlay}
        suggestions={menu.suggestions}
        onCommandKeyDown={(event) => menu.handleKeyDown(event)}
        onDropFiles={(files) => attach(toAttachmentDrafts(files))}
        onDropError={showError}
        content={
          <AttachmentList
            items={attachments}
            onRemove={(id) => session.update({ attachments: attachments.filter((each) => each.id !== id) })}
          />
        }
        leading={
          <>
            {menu.button}
            <PlainButton
              className="icon-button composer-attach-button creator-idea-button"
              title={t('home.randomIdea')}
              aria-label={t('home.randomIdea')}
              aria-busy={idea.thinking || undefined}
              disabled={disabled || idea.thinking}
              onClick={() => {
                setError(undefined)
                void idea.think()
              }}
            >
              {idea.thinking ? <SpinnerIcon /> : <DiceIcon />}
            </PlainButton>
            {planning && (
              <PlanModeChip
                disabled={disabled}
                onExit={() => {
                  togglePlanning()
                  input.current?.focus()
                }}
              />
            )}
          </>
        }
        actions={
          <>
            {!needsModel && (
              <ModelSelector
                models={catalog.models}
                status={catalog.status}
                value={model}
                reasoningLevel={reasoningLevel}
                nativeReasoningLevel={nativeReasoningLevel}
                disabled={disabled || saving}
                placement="below"
                onChange={(next, level, remembered) =>
                  void choose(next, { reasoningLevel: level, nativeReasoningLevel: remembered })
                }
                onReasoningChange={(level) => model && void choose(model, { reasoningLevel: level })}
                onNativeReasoningChange={(level) =>
                  model && void choose(model, { nativeReasoningLevel: level })
                }
              />
            )}
            <PlainButton
              type="submit"
              className="icon-button send-button"
              title={t('creator.create')}
              aria-label={t('creator.create')}
              disabled={!canSend}
            >
              {disabled ? <SpinnerIcon /> : <SendIcon />}
            </PlainButton>
          </>
        }
      />
      {needsModel && (
        <div className="creator-connect-model" role="status">
          <span>{t('newGame.connectModel')}</span>
          <Button variant="primary" size="sm" onClick={onConnectModel}>
            {t('newGame.connectModelAction')}
          </Button>
        </div>
      )}
      {error && (
        <p className="home-notice" role="alert">
          {error}
        </p>
      )}
    </div>
  )
}
