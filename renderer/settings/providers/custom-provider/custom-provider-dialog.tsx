import { useEffect, useEffectEvent, useRef, type FormEvent } from 'react'
import { usesModel3DPresets } from '#shared/media/model3d-presets.ts'
import { t } from '../../../i18n/translate.ts'
import { SpinnerIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { ConnectionFields } from './connection-fields.tsx'
import './custom-provider-dialog.css'
import { ModelChoiceList } from './model-choice-list.tsx'
import { useCustomProvider, type CustomProvider, type CustomProviderOptions } from './use-custom-provider.ts'
import './texts.ts'

interface CustomProviderDialogProps extends CustomProviderOptions {
  initialFocus?: 'name' | 'baseUrl'
  onClose: () => void
}

/** Connects a service of the person's own, or changes how one is reached. It stands inside a page with a heading. */
export function CustomProviderDialog({
  initialFocus = 'name',
  onClose,
  ...options
}: CustomProviderDialogProps) {
  const { settings, initialProvider } = options
  const provider = useCustomProvider(options)
  const { step, saving, connecting, formError, isSaving } = provider
  const form = useRef<HTMLFormElement>(null)
  const idField = useRef<HTMLInputElement>(null)
  const hasKey = settings?.authentication === 'api_key'

  useEffect(() => {
    form.current!.querySelector<HTMLInputElement>(`[name=${initialFocus}]`)?.focus()
  }, [initialFocus])

  const closeOnEscape = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.isComposing) return
    event.preventDefault()
    event.stopPropagation()
    if (!isSaving.current) onClose()
  })
  useEffect(() => {
    const handle = (event: KeyboardEvent) => closeOnEscape(event)
    window.addEventListener('keydown', handle, true)
    return () => window.removeEventListener('keydown', handle, true)
  }, [])

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    if (step === 'models') {
      if (!(await provider.submitModels())) idField.current!.focus()
    } else if (form.current!.reportValidity()) await provider.connect()
  }
  const description = step === 'models' && listingText(provider)
  return (
    <section className="custom-provider-dialog" aria-label={t('onboarding.customProvider')}>
      {description && <p>{description}</p>}
      <form ref={form} noValidate onSubmit={(event) => void submit(event)}>
        {step === 'connect' ? (
          <ConnectionFields provider={provider} hasKey={hasKey} />
        ) : (
          <ModelChoiceList provider={provider} idField={idField} />
        )}
        {formError && (
          <p className="custom-provider-error" role="alert">
            {formError}
          </p>
        )}
        <footer>
          <Button variant="ghost" disabled={saving} onClick={step === 'models' ? provider.back : onClose}>
            {t(step === 'models' ? 'common.back' : 'common.cancel')}
          </Button>
          <Button
            type="submit"
            variant="primary"
            disabled={saving || connecting}
            icon={(saving || connecting) && <SpinnerIcon />}
          >
            {primaryText(provider, settings !== undefined, initialProvider !== undefined)}
          </Button>
        </footer>
      </form>
    </section>
  )
}

function listingText({ listing }: CustomProvider) {
  const count = listing?.models.length ?? 0
  if (count === 0) return t('customProvider.nothingListed')
  return t(listing?.source === 'presets' ? 'customProvider.presetsListed' : 'customProvider.modelsListed', {
    count,
  })
}

function primaryText(provider: CustomProvider, isEdited: boolean, isNamed: boolean) {
  const { step, saving, connecting, connection, rows, typedId } = provider
  if (saving) return t('common.saving')
  if (isEdited) return t('common.saveChanges')
  if (step === 'models') {
    const chosen = rows.filter(({ enabled }) => enabled)
    const typed = typedId.trim()
    const addsOne = typed !== '' && !chosen.some(({ model }) => model.id === typed)
    const count = chosen.length + (addsOne ? 1 : 0)
    if (count > 0) return t('customProvider.addModels', { count })
    return t(isNamed ? 'providers.action.connect' : 'providers.add')
  }
  const hasPresets = usesModel3DPresets(connection.baseUrl, connection.preset)
  if (connecting) return t(hasPresets ? 'common.loading' : 'customProvider.connecting')
  return t(hasPresets ? 'customProvider.loadPresets' : 'providers.action.connect')
}
