import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { SettingsError, SettingsNote } from './settings-layout.tsx'

interface FormFooterProps {
  error: string | undefined
  /** What to say after a successful save. */
  success?: string
  saving: boolean
  disabled: boolean
}

/** The end of a `settings-form`: how the last action went, and the Save button. */
export function FormFooter({ error, success, saving, disabled }: FormFooterProps) {
  return (
    <div className="settings-form-footer">
      <SettingsError error={error} />
      {success && !error && (
        <SettingsNote tone="success" role="status">
          {success}
        </SettingsNote>
      )}
      <Button type="submit" variant="primary" disabled={disabled || saving}>
        {t(saving ? 'common.saving' : 'common.save')}
      </Button>
    </div>
  )
}
