import { useState, type SyntheticEvent } from 'react'
import {
  ACCOUNT_NAME_MAX_LENGTH,
  ACCOUNT_RENAMES_PER_DAY,
  accountNameProblem,
  normalizeAccountName,
} from '#shared/core/account-names.ts'
import { ApiError, errorText } from '../../client/api-error.ts'
import { useAction } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { Field, TextInput } from '../../ui/kit/fields.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { FormFooter } from '../../ui/overlays/form-footer.tsx'
import './texts.ts'

const ACCOUNT_NAME_MESSAGES = {
  long: 'settings.account.nameLong',
  characters: 'settings.account.nameCharacters',
  reserved: 'settings.account.nameReserved',
}

interface RenameAccountDialogProps {
  name: string
  onRename: (name: string) => Promise<void>
  onClose: () => void
}

export function RenameAccountDialog({ name, onRename, onClose }: RenameAccountDialogProps) {
  const [entered, setEntered] = useState(name)
  const saving = useAction(renameErrorText)
  const wanted = normalizeAccountName(entered)
  const problem = accountNameProblem(wanted)
  const error =
    problem && problem !== 'empty'
      ? t(ACCOUNT_NAME_MESSAGES[problem], { max: ACCOUNT_NAME_MAX_LENGTH })
      : saving.error

  const close = () => {
    if (!saving.busy) onClose()
  }
  const submit = async (event: SyntheticEvent) => {
    event.preventDefault()
    if (problem || saving.busy) return
    if (wanted === name || (await saving.run(() => onRename(wanted)))) onClose()
  }
  return (
    <Dialog
      open
      size="sm"
      title={t('settings.account.changeName')}
      onClose={close}
      footer={
        <FormFooter
          form="rename-account"
          busy={saving.busy}
          disabled={problem !== undefined}
          onCancel={close}
        >
          {t('common.save')}
        </FormFooter>
      }
    >
      <form id="rename-account" onSubmit={submit}>
        <Field label={t('settings.account.name')} hint={t('settings.account.nameHint')} error={error}>
          {(control) => (
            <TextInput
              {...control}
              data-modal-initial-focus
              autoComplete="nickname"
              maxLength={64}
              value={entered}
              onChange={(event) => {
                setEntered(event.target.value)
                saving.clearError()
              }}
            />
          )}
        </Field>
      </form>
    </Dialog>
  )
}

function renameErrorText(failure: unknown) {
  if (!(failure instanceof ApiError) || failure.code !== 'rate_limited') return errorText(failure)
  return t('settings.account.nameRateLimited', { times: ACCOUNT_RENAMES_PER_DAY })
}
