/*
 * Draws the page of a built-in provider: its chat connection, models, images and, for OpenAI, the
 * advanced settings. One `editor` state says which form is open, and `locked` holds back the other
 * controls meanwhile. When a credential or address has been saved, `finish` closes the form, shows
 * a notice and raises `revision`, which makes the model sections load again. Chat and images are
 * tracked separately, since OpenAI may have either one without the other.
 */
import { useReducer, useState } from 'react'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import type { SignInMethod } from '#shared/models/sign-in.ts'
import { notifyModelsChanged } from '../../../client/models-changed.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { SettingsError, SettingsGroup, SettingsNote } from '../../parts/settings-layout.tsx'
import { EditButton, FormError, submitWith, ValueRow } from '../form-parts.tsx'
import { ImageModelsSection } from '../models/media-model-sections.tsx'
import { ProviderModelList } from '../models/provider-model-list.tsx'
import { BaseUrlField, useOpenAIEndpoint } from '../openai-endpoint.tsx'
import { OpenAIImageModels } from '../openai-images/openai-image-models.tsx'
import { ProviderCredentialEntry } from '../provider-credential-entry.tsx'
import { ProviderAdvancedSection, ResponsesTransportSelect } from './advanced-section.tsx'
import { ConnectMethodList, signInName } from './connect-method-list.tsx'
import {
  ProviderDetailHeader,
  ProviderEnableToggle,
  useProviderDeletion,
  type ProviderPageProps,
} from './provider-header.tsx'
import './texts.ts'
import '../texts.ts'

type Editor = SignInMethod | 'endpoint'

/** A connected provider of the model runtime, and OpenAI in any state: its chat and its images connect separately. */
export function BuiltInProviderPage({ provider, onBack }: ProviderPageProps) {
  const { id } = provider
  const isOpenAI = id === 'openai'
  const deletion = useProviderDeletion(provider, onBack)
  /** How the chat is connected; `undefined` while it isn't. */
  const [credential, setCredential] = useState(
    (provider.languageConfigured ?? provider.configured) ? (provider.credentialType ?? 'api_key') : undefined,
  )
  // Kept up to date by the image section, which reports after each save or removal.
  const [hasImages, setHasImages] = useState(provider.imageConfigured ?? false)
  const [editor, setEditor] = useState<Editor>()
  const [outcome, setOutcome] = useState<{ error?: string; notice?: string }>({})
  // A counter rather than a flag, so that every raise gives a new value: it is part of the keys
  // below, and "models 0" becomes "models 1".
  const [revision, raiseRevision] = useReducer((count: number) => count + 1, 0)

  // The header counts the provider as configured if either the chat or the images are connected,
  // by the state of this page and not by the older props.
  const shown = { ...provider, configured: credential !== undefined || hasImages, credentialType: credential }
  const locked = editor !== undefined || deletion.busy
  // The way to connect that is not in use: with 'api_key' in use and 'oauth' also offered, it is
  // 'oauth'. It is falsy, and the button is absent, without a credential or with a single method.
  const otherMethod =
    credential &&
    provider.methods.length > 1 &&
    provider.methods.find(({ type }) => type !== credential)?.type
  // Opening or closing a form replaces the last outcome; without a second argument the old error
  // or notice disappears.
  const edit = (next: Editor | undefined, result: typeof outcome = {}) => {
    setEditor(next)
    setOutcome(result)
  }
  const finish = (notice: string) => {
    edit(undefined, { notice })
    raiseRevision()
  }
  // The address has a form of its own further down, so 'endpoint' gives no entry here.
  // `configured` is narrowed to the chat: connected images alone must not make the chat look
  // connected.
  const entry = editor && editor !== 'endpoint' && (
    <div className="settings-fields">
      <ProviderCredentialEntry
        provider={{ ...provider, configured: credential !== undefined }}
        method={editor}
        onBack={() => edit(undefined)}
        onFailed={(error) => edit(undefined, { error })}
        onCompleted={() => {
          // The credential changes only once the entry reports completion. Backing out or failing
          // leaves the previous one in place.
          setCredential(editor)
          finish(t(editor === 'oauth' ? 'providers.notice.oauth' : 'providers.notice.apiKey'))
        }}
      />
    </div>
  )
  const messages = (
    <>
      <SettingsError error={outcome.error} />
      {outcome.notice && (
        <SettingsNote tone="success" role="status">
          {outcome.notice}
        </SettingsNote>
      )}
    </>
  )
  // `ProviderModelList` and `ImageModelsSection` have the revision in their key and are mounted
  // anew when it rises. `OpenAIImageModels` gets it as a prop instead, so it stays mounted and
  // keeps its own edit state. The models and the advanced block need a chat credential, and the
  // address needs an API key in particular.
  return (
    <>
      <ProviderDetailHeader provider={shown} onBack={onBack} deletion={deletion} deleteDisabled={locked}>
        {shown.configured && (
          <ProviderEnableToggle provider={provider} disabled={deletion.busy} onChanged={raiseRevision} />
        )}
      </ProviderDetailHeader>
      {credential ? (
        <SettingsGroup
          title={t('providers.connection.title')}
          actions={
            otherMethod && (
              <Button size="sm" variant="ghost" disabled={locked} onClick={() => edit(otherMethod)}>
                {t(otherMethod === 'oauth' ? 'providers.useBrowserSignIn' : 'providers.useApiKey')}
              </Button>
            )
          }
        >
          <CredentialRow
            provider={provider}
            credential={credential}
            editor={editor}
            locked={locked}
            onEdit={() => edit(credential)}
          />
          {entry}
          {messages}
        </SettingsGroup>
      ) : (
        <SettingsGroup title={t('openAIImages.chatTitle')} description={t('openAIImages.chatHint')}>
          {entry || <ConnectMethodList provider={provider} disabled={locked} onChoose={edit} />}
          {messages}
        </SettingsGroup>
      )}
      {credential && <ProviderModelList key={`models ${revision}`} providerId={id} />}
      {isOpenAI ? (
        <OpenAIImageModels revision={revision} disabled={locked} onChanged={setHasImages} />
      ) : (
        provider.capabilities.includes('image') && (
          <ImageModelsSection key={`images ${revision}`} providerId={id} />
        )
      )}
      {isOpenAI && credential && (
        <ProviderAdvancedSection>
          {credential === 'api_key' && (
            <BaseUrlSetting
              editing={editor === 'endpoint'}
              locked={locked}
              onEdit={() => edit('endpoint')}
              onCancel={() => edit(undefined)}
              onSaved={() => finish(t('providers.notice.baseUrl'))}
            />
          )}
          <ResponsesTransportSelect providerId={id} disabled={locked} />
        </ProviderAdvancedSection>
      )}
    </>
  )
}

interface CredentialRowProps {
  provider: ProviderSummary
  credential: SignInMethod
  editor: Editor | undefined
  locked: boolean
  onEdit: () => void
}

function CredentialRow({ provider, credential, editor, locked, onEdit }: CredentialRowProps) {
  // May be missing if the provider doesn't offer the method in use; the row then stays but has no
  // button to edit or reconnect.
  const method = provider.methods.find(({ type }) => type === credential)
  if (credential === 'api_key') {
    return (
      <ValueRow label={t('providers.apiKey')}>
        {method && (
          <EditButton
            label={t('providers.editApiKey')}
            aria-expanded={editor === 'api_key'}
            disabled={locked}
            onClick={onEdit}
          />
        )}
      </ValueRow>
    )
  }
  // The name is used only while the sign-in holds: an ended one is reported first, and without a
  // method the text does without a name.
  const name = method && signInName(method.label)
  return (
    <ValueRow
      label={t('providers.signIn')}
      value={
        provider.signInEnded
          ? t('providers.connection.signInEnded')
          : name
            ? t('providers.connection.signedInWith', { name })
            : t('providers.connection.signedIn')
      }
    >
      {method && (
        <Button size="sm" disabled={locked} onClick={onEdit}>
          {t('providers.connection.reconnect')}
        </Button>
      )}
    </ValueRow>
  )
}

interface BaseUrlSettingProps {
  editing: boolean
  locked: boolean
  onEdit: () => void
  onCancel: () => void
  onSaved: () => void
}

function BaseUrlSetting({ editing, locked, onEdit, onCancel, onSaved }: BaseUrlSettingProps) {
  // The hook lives outside the form, since the row needs the saved address even while the form is
  // closed.
  const endpoint = useOpenAIEndpoint('openai')
  const { run, busy: saving, error, clearError } = useAction()
  // The steps depend on each other: if the endpoint's save rejects, no one is told of new models
  // and the form stays open with the typed text, while `run` supplies the error shown in it.
  // `onSaved` comes last because it closes the form.
  const save = async () => {
    await endpoint.save()
    notifyModelsChanged()
    onSaved()
  }
  // The typed text and the error outlive the form, as both are held here, so they must be cleared
  // or they would be back at the next opening.
  const cancel = () => {
    endpoint.reset()
    clearError()
    onCancel()
  }
  // Save needs an address that isn't blank and differs from the saved one after trimming. A failed
  // read or save of the address has two places: `endpoint.error` stands below the card's row, and
  // the action's error inside the form.
  return (
    <section className="settings-card" aria-label={t('providers.baseUrlSettings')}>
      <ValueRow
        label={t('providers.baseUrl')}
        value={endpoint.savedBaseUrl || t(endpoint.busy ? 'common.loading' : 'providers.unavailable')}
      >
        <EditButton
          label={t('providers.editBaseUrl')}
          aria-expanded={editing}
          disabled={locked || endpoint.busy}
          onClick={onEdit}
        />
      </ValueRow>
      {editing && (
        <form className="settings-fields" onSubmit={submitWith(() => run(save))}>
          <BaseUrlField endpoint={endpoint} />
          <FormError error={error} />
          <div className="provider-form-footer">
            <Button variant="ghost" disabled={saving} onClick={cancel}>
              {t('common.cancel')}
            </Button>
            <Button
              type="submit"
              variant="primary"
              disabled={endpoint.busy || !endpoint.baseUrl.trim() || !endpoint.dirty}
            >
              {t(saving ? 'common.saving' : 'common.save')}
            </Button>
          </div>
        </form>
      )}
      <SettingsError error={endpoint.error} />
    </section>
  )
}
