import { useId, useRef, useState, type FormEvent, type KeyboardEvent } from 'react'
import { t } from '../../i18n/translate.ts'
import { isComposingKey } from '../../ui/behavior/key-presses.ts'
import { TextInput } from '../../ui/kit/fields.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { FormFooter } from '../../ui/overlays/form-footer.tsx'
import './texts.ts'

interface RenameDialogProps {
  name: string
  title?: string
  onClose: () => void
  /** Given the text as it was typed. */
  onConfirm: (name: string) => void
}

/** The service's limit for projects, files and folders. */
const MAX_NAME_LENGTH = 200

export function RenameDialog({ name, title = t('projects.rename'), onClose, onConfirm }: RenameDialogProps) {
  const formId = useId()
  const [text, setText] = useState(name)
  const composing = useRef(false)
  const confirmed = useRef(false)
  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (composing.current || confirmed.current) return
    confirmed.current = true
    onConfirm(text)
  }
  const keepCandidate = (event: KeyboardEvent) => {
    // This Enter confirms an IME candidate. Some IMEs send it after the composition has ended.
    const isCandidate = composing.current || isComposingKey(event)
    if (event.key === 'Enter' && isCandidate) event.preventDefault()
  }
  return (
    <Dialog
      open
      onClose={onClose}
      size="sm"
      title={title}
      footer={
        <FormFooter form={formId} onCancel={onClose}>
          {t('common.save')}
        </FormFooter>
      }
    >
      <form id={formId} onSubmit={submit}>
        <TextInput
          aria-label={t('common.name')}
          value={text}
          maxLength={MAX_NAME_LENGTH}
          className="rename-input"
          onFocus={({ currentTarget }) => currentTarget.select()}
          onChange={({ currentTarget }) => setText(currentTarget.value)}
          onCompositionStart={() => (composing.current = true)}
          onCompositionEnd={() => (composing.current = false)}
          onKeyDown={keepCandidate}
        />
      </form>
    </Dialog>
  )
}
