import type { ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { Button } from '../kit/button.tsx'

interface FormFooterProps {
  /** The id of the dialog's form. */
  form: string
  /** What the submit button says. */
  children: ReactNode
  onCancel: () => void
  busy?: boolean
  /** Whether the form can't be sent as it is. */
  disabled?: boolean
  danger?: boolean
}

/** The buttons of a dialog that is a form. */
export function FormFooter({ form, children, onCancel, busy, disabled, danger }: FormFooterProps) {
  return (
    <>
      <Button disabled={busy} onClick={onCancel}>
        {t('common.cancel')}
      </Button>
      <Button type="submit" form={form} variant={danger ? 'danger' : 'primary'} disabled={busy || disabled}>
        {children}
      </Button>
    </>
  )
}
