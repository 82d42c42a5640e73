import { useEffect, useId, useRef, useState, type KeyboardEvent, type SubmitEvent } from 'react'
import {
  GAME_NAME_MAX_LENGTH,
  GAME_NAME_PATTERN,
  gameShareUrl,
  normalizeGameName,
  readableUrl,
  type PageRename,
  type PublicationRecord,
} from '#shared/publish/publish-v1.ts'
import { ApiError, errorText } from '../../client/api-error.ts'
import { checkCommunityGameName, setCommunityGameName } from '../../client/requests/community.ts'
import { useAction } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { isComposingKey } from '../../ui/behavior/key-presses.ts'
import { CheckIcon, CloseIcon, SpinnerIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { TextInput } from '../../ui/kit/fields.tsx'
import './texts.ts'

interface GamePageNameEditorProps {
  publication: PublicationRecord
  signedIn: boolean
  requestAccessToken: () => Promise<string | undefined>
  onCancel: () => void
  onRenamed: (rename: PageRename) => void
}

const CHECK_DELAY = 400

/** A name that the check refuses can't be saved. A check that is running or failed blocks nothing. */
const STATES = {
  unchecked: { text: 'publish.nameHint', isError: false, blocks: false },
  checking: { text: 'publish.nameChecking', isError: false, blocks: false },
  available: { text: 'publish.nameAvailable', isError: false, blocks: false },
  error: { text: 'publish.nameCheckFailed', isError: true, blocks: false },
  taken: { text: 'publish.nameTaken', isError: true, blocks: true },
  reserved: { text: 'publish.nameReserved', isError: true, blocks: true },
  invalid: { text: 'publish.nameRules', isError: true, blocks: true },
} as const

export function GamePageNameEditor({
  publication,
  signedIn,
  requestAccessToken,
  onCancel,
  onRenamed,
}: GamePageNameEditorProps) {
  const { gameId, name = '' } = publication
  const id = useId()
  const [value, setValue] = useState(name)
  const saving = useAction(nameErrorText)
  const candidate = normalizeGameName(value)
  const isValid = GAME_NAME_PATTERN.test(candidate)
  const isChecked = isValid && candidate !== name && signedIn
  const check = useRead(
    ['game-name', gameId, candidate],
    async (): Promise<keyof typeof STATES> => {
      const token = await requestAccessToken()
      if (!token) return 'checking'
      const { available, reason = 'taken' } = await checkCommunityGameName(candidate, gameId, token)
      return available ? 'available' : reason
    },
    { enabled: isChecked, delay: CHECK_DELAY },
  )
  const checked = check.error ? 'error' : (check.data ?? 'checking')
  const unchecked = value !== '' && !isValid ? 'invalid' : 'unchecked'
  const state = STATES[isChecked ? checked : unchecked]
  const isError = saving.error !== undefined || state.isError

  const field = useRef<HTMLInputElement>(null)
  // Also after a failed save, during which the disabled field lost the focus.
  useEffect(() => {
    if (saving.busy) return
    field.current?.focus()
    field.current?.select()
  }, [saving.busy])

  const save = (event: SubmitEvent) => {
    event.preventDefault()
    if (candidate === name) return onCancel()
    void saving.run(async () => {
      const token = await requestAccessToken()
      if (token) onRenamed({ gameId, ...(await setCommunityGameName(gameId, token, candidate)) })
    })
  }
  const cancelOnEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || isComposingKey(event)) return
    event.stopPropagation() // the dialog stays open
    onCancel()
  }
  const pageUrl = readableUrl(gameShareUrl(publication))
  return (
    <form className="publish-section" onSubmit={save}>
      <label className="ui-field-label" htmlFor={id}>
        {t('publish.pageName')}
      </label>
      <div className="publish-link">
        <TextInput
          ref={field}
          id={id}
          className="publish-page-name"
          prefix={pageUrl.slice(0, pageUrl.length - name.length)}
          value={value}
          maxLength={GAME_NAME_MAX_LENGTH}
          autoComplete="off"
          spellCheck={false}
          disabled={saving.busy}
          aria-invalid={isError || undefined}
          aria-describedby={`${id}-message`}
          onKeyDown={cancelOnEscape}
          onChange={({ target }) => {
            setValue(target.value)
            saving.clearError()
          }}
        />
        <IconButton label={t('common.cancel')} disabled={saving.busy} onClick={onCancel}>
          <CloseIcon />
        </IconButton>
        <IconButton
          type="submit"
          label={t('publish.saveName')}
          disabled={saving.busy || !isValid || state.blocks}
        >
          {saving.busy ? <SpinnerIcon /> : <CheckIcon />}
        </IconButton>
      </div>
      <p
        id={`${id}-message`}
        className={classes('publish-status', isError && 'is-error')}
        role={isError ? 'alert' : 'status'}
      >
        {saving.error ?? t(state.text)}
      </p>
    </form>
  )
}

export function nameErrorText(failure: unknown): string {
  const code = failure instanceof ApiError && failure.code
  if (code === 'name_taken') return t('publish.nameTaken')
  if (code === 'name_reserved') return t('publish.nameReserved')
  if (code === 'name_invalid') return t('publish.nameRules')
  return errorText(failure)
}
