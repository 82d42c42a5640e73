/*
 * Offers one form for connecting a custom provider or editing it, in two frames: a section inside
 * a page and a modal dialog. Both take the form, its buttons and the provider state from
 * `useCustomProviderForm`, so they differ only in heading, frame and how they close. The first
 * step connects and gets a list of models, and the second picks from it and saves. The state
 * itself lives in `useCustomProvider`, while focus, validation and double clicks are handled here.
 */
import { useEffect, useEffectEvent, useId, useRef, type FormEvent } from 'react'
import { usesModel3DPresets } from '#shared/media/model3d/model3d-presets.ts'
import { t } from '../../../i18n/translate.ts'
import { isComposingKey } from '../../../ui/behavior/key-presses.ts'
import { SpinnerIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Announcement } from '../../../ui/overlays/announcement.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import { ConnectionFields } from './connection-fields.tsx'
import './custom-provider-dialog.css'
import { ModelChoiceList } from './model-choice-list.tsx'
import { useCustomProvider, type CustomProvider, type CustomProviderOptions } from './use-custom-provider.ts'
import './texts.ts'

/**
 * These are the `name` attributes of the inputs, by which the form finds the one to focus.
 */
export type ConnectionField = 'name' | 'baseUrl' | 'api' | 'apiKey'

interface CustomProviderDialogProps extends CustomProviderOptions {
  initialFocus?: ConnectionField
  onClose: () => void
}

/** Connects a service of the person's own, or changes how one is reached. It stands inside a page with a heading. */
export function CustomProviderDialog(props: CustomProviderDialogProps) {
  const { provider, form, buttons } = useCustomProviderForm(props)
  // An effect event sees the props of the latest render, so the listener below can be added once
  // and still call the current `onClose`.
  const closeOnEscape = useEffectEvent((event: KeyboardEvent) => {
    // During text composition, Escape belongs to the input method and must not close the form.
    if (event.key !== 'Escape' || isComposingKey(event)) return
    // Read from the ref at the moment of the key press, so a save that has just begun already
    // blocks closing.
    if (!provider.isSaving.current) props.onClose()
  })
  useEffect(() => {
    const handle = (event: KeyboardEvent) => closeOnEscape(event)
    // On the document, as dialogs listen: an open list has taken its Escape before.
    document.addEventListener('keydown', handle)
    return () => document.removeEventListener('keydown', handle)
  }, [])

  return (
    <section className="custom-provider-dialog" aria-label={t('onboarding.customProvider')}>
      {provider.step === 'models' && <p>{listingText(provider)}</p>}
      {form}
      <footer>{buttons}</footer>
    </section>
  )
}

/** The same as a modal dialog. */
export function CustomProviderModal(props: CustomProviderDialogProps) {
  const { provider, form, buttons } = useCustomProviderForm(props)
  return (
    <Dialog
      open
      {...modalHeading(provider, props)}
      closeDisabled={provider.saving}
      onClose={props.onClose}
      footer={buttons}
    >
      <div className="custom-provider-dialog">{form}</div>
    </Dialog>
  )
}

/** The form and its two buttons, which each frame puts in a footer of its own. */
function useCustomProviderForm({ initialFocus = 'name', onClose, ...options }: CustomProviderDialogProps) {
  const { settings, initialProvider } = options
  const provider = useCustomProvider(options)
  const { step, saving, connecting, formError } = provider
  // The submit button stands in a footer outside the form element and is tied to it by this id.
  const formId = useId()
  const element = useRef<HTMLFormElement>(null)
  // Handed to the model list, so it is only filled during the second step.
  const idField = useRef<HTMLInputElement>(null)

  useEffect(() => {
    // Effects run after the form has been mounted, so the element is there.
    const field = (name: string) => element.current!.querySelector<HTMLElement>(`[name=${name}]`)
    const first = field(initialFocus) ?? field('authentication') // without authentication there is no key field
    first?.focus()
  }, [initialFocus, step]) // also after "Back", which becomes "Cancel"

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    if (step === 'models') {
      // A false result means that nothing was submitted, and the person is led back to the field
      // for a model's id.
      if (!(await provider.submitModels())) idField.current!.focus()
    } else if (element.current!.reportValidity()) await provider.connect()
  }
  const form = (
    <form ref={element} id={formId} noValidate onSubmit={(event) => void submit(event)}>
      {step === 'connect' ? (
        <ConnectionFields provider={provider} hasKey={settings?.authentication === 'api_key'} />
      ) : (
        <ModelChoiceList provider={provider} idField={idField} />
      )}
      <Announcement>{step === 'models' && listingText(provider)}</Announcement>
      {formError && (
        <p className="custom-provider-error" role="alert">
          {formError}
        </p>
      )}
    </form>
  )
  // While connecting, only the submit button is disabled, so the person can still cancel. While
  // saving, both are.
  const buttons = (
    <>
      <Button
        disabled={saving}
        onClick={(event) => {
          // The same button goes back one step or leaves the form. After "Back" it becomes
          // "Cancel" under the pointer, so only a first click, or a key press with `detail` 0, may
          // close.
          if (step === 'models') provider.back()
          else if (event.detail <= 1) onClose() // the second click of a double click on "Back" stays here
        }}
      >
        {t(step === 'models' ? 'common.back' : 'common.cancel')}
      </Button>
      <Button
        type="submit"
        form={formId}
        variant="primary"
        disabled={saving || connecting}
        icon={(saving || connecting) && <SpinnerIcon />}
        // A local server answers between the clicks of a double click, and the second would save no models.
        onClick={(event) => event.detail > 1 && event.preventDefault()}
      >
        {primaryText(provider, settings !== undefined, initialProvider !== undefined)}
      </Button>
    </>
  )
  return { provider, form, buttons }
}

function modalHeading(provider: CustomProvider, { settings, initialProvider }: CustomProviderOptions) {
  // Checked first, so an existing provider keeps the edit title in whichever step the form is.
  if (settings) return { title: t('customProvider.edit') }
  if (provider.step === 'models') {
    const name = provider.connection.name.trim()
    return { title: t('customProvider.chooseModels', { name }), description: listingText(provider) }
  }
  // A preset puts its own name in the title, while a blank form gets the general one with a hint.
  if (initialProvider) return { title: t('customProvider.connect', { name: initialProvider.name }) }
  return { title: t('providers.add'), description: t('customProvider.addHint') }
}

function listingText({ listing }: CustomProvider) {
  // No listing and a listing without models read the same to the person.
  const count = listing?.models.length ?? 0
  if (count === 0) return t('customProvider.nothingListed')
  return t(listing?.source === 'presets' ? 'customProvider.presetsListed' : 'customProvider.modelsListed', {
    count,
  })
}

function primaryText(provider: CustomProvider, isEdited: boolean, isNamed: boolean) {
  const { step, saving, connecting, connection, rows, typedId } = provider
  // The order decides which text wins: a running save comes first, then editing, and only then the
  // step.
  if (saving) return t('common.saving')
  if (isEdited) return t('common.saveChanges')
  if (step === 'models') {
    const chosen = rows.filter(({ enabled }) => enabled)
    const typed = typedId.trim()
    // An id that is typed but not yet added counts as well, unless an enabled row already has it.
    // With rows `a` and `b` enabled, typing `c` gives 3 and typing `a` still gives 2. A disabled
    // row with the same id does not prevent the count.
    const addsOne = typed !== '' && !chosen.some(({ model }) => model.id === typed)
    const count = chosen.length + (addsOne ? 1 : 0)
    if (count > 0) return t('customProvider.addModels', { count })
    return t(isNamed ? 'providers.action.connect' : 'providers.add')
  }
  // For these services the models come from presets, so the button speaks of loading them and not
  // of connecting.
  const hasPresets = usesModel3DPresets(connection.baseUrl, connection.preset)
  if (connecting) return t(hasPresets ? 'common.loading' : 'customProvider.connecting')
  return t(hasPresets ? 'customProvider.loadPresets' : 'providers.action.connect')
}
