/*
 * Shows the removable extras of a message above the prompt text, drawn from two places. The
 * design, picks and panel contexts come from the window through `windowContexts` and are removed
 * with `removeContext`, while the skill request, the selected text and the referenced design
 * belong to the draft and are removed through its session. `ContextChip` and `RemoveButton` only
 * draw and report the click, so each caller decides what removal means.
 */
import type { ReactNode } from 'react'
import type { ContextLabel } from '#shared/agent/turns.ts'
import { t } from '../../i18n/translate.ts'
import { CloseIcon } from '../../ui/icons/icon-set.tsx'
import type { ComposerDraft } from '../../widgets/composer/drafts/composer-draft.ts'
import type { ComposerDraftSession } from '../../widgets/composer/drafts/composer-drafts.ts'
import { removeContext, windowContexts } from '../commands/send-turn.ts'
import { ContextKindIcon } from '../timeline/user-input.tsx'
import { useProjectWindow, useWindowStates } from '../window/use-project-window.ts'
import './composer-contexts.css'
import { skillRequestLabel } from './skill-request.ts'
import './texts.ts'
import '../../widgets/composer/menu/texts.ts'

/**
 * `draft` is read for display and `session` is used for changes; the component doesn't alter the
 * draft object itself.
 */
interface ComposerContextsProps {
  draft: ComposerDraft
  session: ComposerDraftSession
}

/** What goes along with the message besides its text and files. */
export function ComposerContexts({ draft, session }: ComposerContextsProps) {
  const projectWindow = useProjectWindow()
  // These are exactly the fields that `windowContexts` reads. A new source there has to be added
  // here too, or its chips can't appear.
  const sources = useWindowStates(
    ({ designContext, removedDesignKey, picks, panelContexts, removedPanelKeys }) => ({
      designContext,
      removedDesignKey,
      picks,
      panelContexts,
      removedPanelKeys,
    }),
  )
  // Uses the function that `sendTurn` uses, so the chips have the order in which the contexts are
  // sent.
  const gathered = windowContexts(sources)
  // Each of these is cleared by setting its field to undefined, which leaves the text and the
  // other extras in place.
  const { skillRequest, reference, designReference } = draft
  return (
    <>
      {(skillRequest || gathered.length > 0) && (
        <div className="composer-contexts" role="group" aria-label={t('composer.contexts')}>
          {skillRequest && (
            <ContextChip
              kind="skill-request"
              label={skillRequestLabel(skillRequest)}
              title={t('skillRequest.commandHint')}
              onRemove={() => session.update({ skillRequest: undefined })}
            />
          )}
          {gathered.map(({ key, context: { kind, label } }, index) => (
            <ContextChip
              // The board's own key changes at each letter that is typed on it. Replacing the chip would end the browser's
              // undo step there.
              key={index}
              kind={kind}
              label={label}
              onRemove={() => removeContext(projectWindow, key)}
            />
          ))}
        </div>
      )}
      {reference && (
        <blockquote className="composer-reference">
          <strong>{t('composer.selectedText')}</strong>
          <p>{reference.text}</p>
          <RemoveButton
            label={t('composer.removeSelectedText')}
            onClick={() => session.update({ reference: undefined })}
          />
        </blockquote>
      )}
      {designReference && (
        <div className="composer-contexts" role="group" aria-label={t('composer.referencedDesign')}>
          <ContextChip
            kind="design-document"
            label={designReference.context.label}
            removeLabel={t('composer.removeDesign')}
            onRemove={() => session.update({ designReference: undefined })}
          >
            <small>{t('composer.gameDesign')}</small>
          </ContextChip>
        </div>
      )}
    </>
  )
}

/**
 * Without a `removeLabel`, the button's label is built from the chip's `label`, so that a screen
 * reader can tell the buttons of several chips apart.
 */
interface ContextChipProps {
  kind: ContextLabel['kind']
  label: string
  title?: string
  removeLabel?: string
  onRemove: () => void
  children?: ReactNode
}

/**
 * Keeps no state of its own, which is what lets the gathered chips be keyed by position: when the
 * first of three is removed, the remaining elements simply take the next entry's values.
 */
function ContextChip({ kind, label, title = label, removeLabel, onRemove, children }: ContextChipProps) {
  return (
    <span className={`composer-context is-${kind}`} title={title}>
      <ContextKindIcon kind={kind} />
      <span>{label}</span>
      {children}
      <RemoveButton label={removeLabel ?? t('composer.removeContext', { label })} onClick={onRemove} />
    </span>
  )
}

/**
 * `type="button"` matters because this is rendered inside the prompt box, where a button without a
 * type would act as a submit button in a form.
 */
function RemoveButton({ label, onClick }: { label: string; onClick: () => void }) {
  return (
    <button type="button" className="composer-remove" title={label} aria-label={label} onClick={onClick}>
      <CloseIcon size="xs" />
    </button>
  )
}
