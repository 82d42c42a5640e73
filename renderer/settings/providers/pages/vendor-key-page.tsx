/*
 * Builds the settings page for providers that are set up with a key alone, driven by a table from
 * provider id to save function and sections. ProviderPage looks the id up in that table and hands
 * the entry to VendorKeyPage, which puts together the header, the key form and, once configured,
 * the entry's sections. The page owns both the deletion and the saving action, so that each can
 * lock the controls of the other. A successful save or deletion ends in onBack.
 */
import { useState, type ComponentType } from 'react'
import { MODEL3D_CONNECTION_ID } from '#shared/media/model3d/model3d-operations.ts'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import {
  saveDoubaoSpeechKey,
  saveElevenLabsSettings,
  saveMinimaxKey,
  saveSeedanceKey,
} from '../../../client/requests/media-models.ts'
import { saveProviderKey } from '../../../client/requests/providers.ts'
import { useAction, type Action } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Field, TextInput } from '../../../ui/kit/fields.tsx'
import { FormError, submitWith } from '../form-parts.tsx'
import {
  AudioModelsSection,
  ImageModelsSection,
  VideoModelsSection,
} from '../models/media-model-sections.tsx'
import { ProviderModelList } from '../models/provider-model-list.tsx'
import { DoubaoKeyNote, DoubaoSpeechSettings } from './doubao-speech.tsx'
import { ModelBalanceSection } from './model-balance-section.tsx'
import {
  ProviderDetailHeader,
  ProviderEnableToggle,
  useProviderDeletion,
  type ProviderPageProps,
} from './provider-header.tsx'
import '../texts.ts'

interface KeyVendor {
  /**
   * The key comes first and the provider id second. Both are strings, so the compiler will not
   * notice a swap.
   */
  saveKey: (key: string, providerId: string) => Promise<unknown>
  /** Shown under the key once there is one. */
  sections: ComponentType<{ providerId: string; enabled: boolean }>[]
  /**
   * Drawn under the key form whether or not the provider is configured, unlike the sections.
   */
  KeyNote?: ComponentType
}

/**
 * The arrow is needed to turn the arguments round, as the request takes the id first. Passing the
 * request itself would compile and send the key in place of the id.
 */
const seedance: KeyVendor = { saveKey: (key, id) => saveSeedanceKey(id, key), sections: [VideoModelsSection] }
const minimax: KeyVendor = { saveKey: (key, id) => saveMinimaxKey(id, key), sections: [VideoModelsSection] }

/** The built-in media vendors that need nothing but a key. */
export const KEY_VENDORS = new Map<string, KeyVendor>([
  ['volcengine-ark', { ...seedance, sections: [ImageModelsSection, VideoModelsSection] }],
  ['byteplus-modelark', seedance],
  ['minimax-video-cn', minimax],
  ['minimax-video-global', minimax],
  ['elevenlabs', { saveKey: saveElevenLabsSettings, sections: [AudioModelsSection] }],
  ['meshy', { saveKey: (key) => saveProviderKey('meshy', key), sections: [KeyBalance, ProviderModelList] }],
  ['tripo', { saveKey: (key) => saveProviderKey('tripo', key), sections: [KeyBalance, ProviderModelList] }],
  [
    'volcengine-tts',
    {
      saveKey: saveDoubaoSpeechKey,
      sections: [DoubaoSpeechSettings, AudioModelsSection],
      KeyNote: DoubaoKeyNote,
    },
  ],
])

export function VendorKeyPage({
  provider,
  vendor: { saveKey, sections, KeyNote },
  onBack,
}: ProviderPageProps & { vendor: KeyVendor }) {
  const { id, configured } = provider
  // Leaves the page once the credentials are gone. Its busy flag also locks the key form and the
  // switch, while saving.busy locks the trash button, so a save and a deletion cannot be started
  // over each other from here.
  const deletion = useProviderDeletion(provider, onBack)
  const saving = useAction()
  // Lets the sections follow the switch without waiting for a new provider prop. The switch
  // reports saved values only, so a flip that fails never reaches them.
  const [enabled, setEnabled] = useState(provider.enabled)
  return (
    <>
      <ProviderDetailHeader
        provider={provider}
        onBack={onBack}
        deletion={deletion}
        deleteDisabled={saving.busy}
      >
        {configured && (
          <ProviderEnableToggle
            provider={provider}
            disabled={deletion.busy || saving.busy}
            onChanged={setEnabled}
          />
        )}
      </ProviderDetailHeader>
      <VendorKeyForm
        provider={provider}
        saving={saving}
        disabled={deletion.busy}
        onSave={(key) => saveKey(key, id).then(onBack)}
      />
      {KeyNote && <KeyNote />}
      {configured && sections.map((Section, at) => <Section key={at} providerId={id} enabled={enabled} />)}
    </>
  )
}

/**
 * Fits the balance section, which wants a model, to the props of a section by using one fixed
 * model id. KEY_VENDORS names this function above its declaration; that works because function
 * declarations are hoisted, whereas a const would throw on load.
 */
export function KeyBalance({ providerId }: { providerId: string }) {
  return <ModelBalanceSection model={{ provider: providerId, id: MODEL3D_CONNECTION_ID }} />
}

interface VendorKeyFormProps {
  provider: ProviderSummary
  label?: string
  hint?: string
  /** The page's, which locks its header meanwhile. */
  saving: Action
  /**
   * A lock from outside, added to the form's own lock while saving.
   */
  disabled: boolean
  /**
   * Receives the trimmed key. The returned promise decides whether the field is emptied.
   */
  onSave: (key: string) => Promise<unknown>
}

export function VendorKeyForm({
  provider: { name, configured },
  label = t('providers.apiKey'),
  hint,
  saving,
  disabled,
  onSave,
}: VendorKeyFormProps) {
  const [key, setKey] = useState('')
  const locked = disabled || saving.busy
  // Typing " abc " sends "abc". The field is cleared after onSave resolves, so a failed save keeps
  // the typed key for another try. The submit button is locked for a key of blanks, which keeps an
  // empty one from being sent.
  const save = async () => {
    await onSave(key.trim())
    setKey('')
  }
  return (
    <form className="settings-card settings-fields" onSubmit={submitWith(() => saving.run(save))}>
      <Field label={label} hint={hint}>
        {(control) => (
          <div className="provider-inline">
            <TextInput
              {...control}
              type="password"
              autoComplete="new-password"
              spellCheck={false}
              placeholder={
                configured ? t('providers.replaceKeyPlaceholder') : t('providers.keyPlaceholder', { name })
              }
              value={key}
              disabled={locked}
              onChange={(event) => setKey(event.target.value)}
            />
            <Button type="submit" variant="primary" disabled={locked || !key.trim()}>
              {t(saving.busy ? 'common.saving' : 'common.save')}
            </Button>
          </div>
        )}
      </Field>
      <FormError error={saving.error} />
    </form>
  )
}
