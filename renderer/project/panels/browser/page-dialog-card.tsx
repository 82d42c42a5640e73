/*
 * Shows one dialog of a web page as a form over that page and reports a single kind of answer:
 * accepted or not, with the prompt's text. Submitting accepts, while Escape and the cancel button
 * decline. The component doesn't close itself; it stays until its parent stops rendering it.
 */
import { useEffect, useId, useRef, useState } from 'react'
import type { PageDialog } from '#shared/desktop/browser-screen.ts'
import { t } from '../../../i18n/translate.ts'
import { isComposingKey } from '../../../ui/behavior/key-presses.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { TextInput } from '../../../ui/kit/fields.tsx'
import { hostOf } from './addresses.ts'
import './texts.ts'

interface PageDialogCardProps {
  dialog: PageDialog
  onAnswer: (answer: { accept: boolean; promptText?: string }) => void
}

/** A page's `alert`, `confirm` or `prompt`. It covers only the page, so that no site can lock the application. */
export function PageDialogCard({
  dialog: { type, url, message, defaultPrompt = '' },
  onAnswer,
}: PageDialogCardProps) {
  const id = useId()
  const form = useRef<HTMLFormElement>(null)
  // The default is read on mount only. The parent gives each different dialog its own `key`, so a
  // new one starts with its own text.
  const [promptText, setPromptText] = useState(defaultPrompt)
  // A page's wish to keep the person from leaving gets the application's own title and text, and
  // the page's `message` is not shown.
  const isLeaving = type === 'beforeunload'
  useEffect(() => {
    // Not while the person types elsewhere, in the chat for one.
    if (document.activeElement?.matches('body, .browser-screen-keys'))
      form.current!.querySelector<HTMLElement>('input, [type="submit"]')!.focus()
  }, [])

  return (
    <div className="browser-dialog-scrim">
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Escape for the controls inside */}
      <form
        ref={form}
        className="browser-dialog"
        role="alertdialog"
        aria-labelledby={`${id}-title`}
        aria-describedby={id}
        onKeyDown={(event) => event.key === 'Escape' && !isComposingKey(event) && onAnswer({ accept: false })}
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load a new document in this
          // window.
          event.preventDefault()
          // The text goes along for each type; outside a prompt it is just the unedited default.
          onAnswer({ accept: true, promptText })
        }}
      >
        <strong id={`${id}-title`}>
          {isLeaving
            ? t('browser.dialog.leaveTitle')
            : t('browser.dialog.title', { host: hostOf(url) || t('browser.page') })}
        </strong>
        <p id={id}>{isLeaving ? t('browser.dialog.leaveMessage') : message}</p>
        {type === 'prompt' && (
          <TextInput
            aria-labelledby={id}
            value={promptText}
            onFocus={({ target }) => target.select()}
            onChange={({ target }) => setPromptText(target.value)}
          />
        )}
        <footer>
          {type !== 'alert' && (
            <Button onClick={() => onAnswer({ accept: false })}>{t('common.cancel')}</Button>
          )}
          <Button type="submit" variant="primary">
            {isLeaving ? t('browser.dialog.leave') : t('browser.dialog.ok')}
          </Button>
        </footer>
      </form>
    </div>
  )
}
