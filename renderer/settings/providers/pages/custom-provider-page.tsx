/*
 * Shows and edits a provider the person has set up: its connection, the balances of its 3D models,
 * its model list and its transport option. The settings are read once for the page, and the edit
 * dialog and the model list put what they saved back into that same data, so the sections stay in
 * step. An edit begins with a fresh read and opens the dialog on its result. Deleting, reading for
 * an edit and an open dialog lock the controls that could interfere.
 */
import { useState } from 'react'
import type { CustomProviderSettings } from '#shared/models/custom-provider.ts'
import { getImageModelCatalog } from '../../../client/requests/media-models.ts'
import { getCustomProvider } from '../../../client/requests/providers.ts'
import { useAction } from '../../../client/use-action.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import {
  SettingsError,
  SettingsGroup,
  SettingsLoading,
  SettingsReadError,
} from '../../parts/settings-layout.tsx'
import { CustomProviderModal, type ConnectionField } from '../custom-provider/custom-provider-dialog.tsx'
import { MODEL_API_LABELS } from '../custom-provider/model-rows.ts'
import { EditButton, ValueRow } from '../form-parts.tsx'
import { CustomProviderModelList } from '../models/custom-provider-model-list.tsx'
import { ProviderAdvancedSection, ResponsesTransportSelect } from './advanced-section.tsx'
import { ModelBalanceSection } from './model-balance-section.tsx'
import {
  ProviderDetailHeader,
  ProviderEnableToggle,
  useProviderDeletion,
  type ProviderPageProps,
} from './provider-header.tsx'
import './texts.ts'
import '../texts.ts'

export function CustomProviderPage({ provider, onBack }: ProviderPageProps) {
  const { id } = provider
  const { data: settings, error, set } = useRead(['custom-provider', id], () => readConverted(id))
  const deletion = useProviderDeletion(provider, onBack)
  const reload = useAction()
  // Holds the settings as they were when the edit began, together with the field to focus.
  // Undefined means that the dialog is closed.
  const [edit, setEdit] = useState<{ settings: CustomProviderSettings; field: ConnectionField }>()
  // The edit buttons do not use this lock but only the deletion's, for the reason given at the
  // button.
  const locked = deletion.busy || reload.busy || edit !== undefined

  // Reads the settings again so that the dialog does not start from old values, and updates the
  // page with them too. If the read fails, the dialog stays closed and the error appears below the
  // rows.
  const startEdit = async (field: ConnectionField) => {
    const current = await getCustomProvider(id)
    set(current)
    setEdit({ settings: current, field })
  }
  const row = (field: ConnectionField, label: string, value: string | undefined) => (
    <ValueRow label={label} value={value}>
      {/* Not disabled by its own dialog, which gives the focus back to it. */}
      <EditButton
        label={t('providers.edit', { label })}
        disabled={deletion.busy}
        onClick={() => void reload.run(() => startEdit(field))}
      />
    </ValueRow>
  )
  // The name may have been changed in the dialog since the page was opened, so the settings' name
  // wins over the one in the record passed in.
  const shown = { ...provider, name: settings?.name ?? provider.name }
  // Empty until the settings are there and the provider is configured. With a single balance the
  // section keeps its default title; with several, each title names its model.
  const balances = settings && provider.configured ? balanceModels(settings) : []
  return (
    <>
      <ProviderDetailHeader provider={shown} onBack={onBack} deletion={deletion} deleteDisabled={locked}>
        <ProviderEnableToggle provider={shown} disabled={deletion.busy} />
      </ProviderDetailHeader>
      {settings && (
        <SettingsGroup title={t('providers.connection.title')}>
          {row(
            'apiKey',
            t('providers.apiKey'),
            settings.authentication === 'none' ? t('providers.notRequired') : undefined,
          )}
          {row('baseUrl', t('providers.baseUrl'), settings.baseUrl)}
          {row('api', t('providers.api'), MODEL_API_LABELS[settings.api] ?? settings.api)}
        </SettingsGroup>
      )}
      {!settings && !error && <SettingsLoading label={t('providers.loadingConfiguration')} />}
      <SettingsError error={reload.error} />
      <SettingsReadError error={error} />
      {balances.map((model) => (
        <ModelBalanceSection
          key={model.id}
          model={{ provider: id, id: model.id }}
          label={balances.length > 1 ? t('providers.apiBalance', { model: model.name }) : undefined}
        />
      ))}
      {settings && <CustomProviderModelList settings={settings} disabled={locked} onSaved={set} />}
      {edit && (
        <CustomProviderModal
          settings={edit.settings}
          initialFocus={edit.field}
          onClose={() => setEdit(undefined)}
          onSaved={(saved) => {
            // The saved settings become the page's data and the dialog closes, so the rows show
            // the new values.
            set(saved)
            setEdit(undefined)
          }}
        />
      )}
      {settings && [settings, ...settings.models].some(({ api }) => api === 'openai-responses') && (
        <ProviderAdvancedSection>
          <ResponsesTransportSelect providerId={id} disabled={locked} />
        </ProviderAdvancedSection>
      )}
    </>
  )
}

/** The service converts an older provider's image models while it builds the image catalog. */
async function readConverted(providerId: string) {
  const settings = await getCustomProvider(providerId)
  // Version 2 needs no conversion, so the catalog is not asked for and one request is enough.
  if (settings.modelConfigurationVersion === 2) return settings
  await getImageModelCatalog().catch(() => {}) // the provider's language models are still worth showing
  // A second read is needed because the first result predates the conversion. If the catalog
  // failed, this returns whatever the service has now.
  return getCustomProvider(providerId)
}

/** The first model of each 3D endpoint: models that share one share its balance. */
function balanceModels({ models, baseUrl }: CustomProviderSettings) {
  // Groups keep the order in which their first model appears in the settings, so the balances
  // follow the model order.
  const byEndpoint = Map.groupBy(
    models.filter(({ usages }) => usages?.['3d']),
    ({ usages }) => {
      // The filter above lets through only models with a 3D usage, which is what the two
      // assertions rely on.
      const use = usages!['3d']!
      // A usage without a base URL of its own takes the provider's. Trailing slashes are cut, so
      // base URLs ending in `/v1` and `/v1//` give the same key and one balance, while another
      // protocol at the same URL gives a second one.
      return `${use.protocol} ${(use.baseUrl ?? baseUrl).replace(/\/+$/, '')}`
    },
  )
  // A group exists only because a model was put in it, so there is a first element.
  return [...byEndpoint.values()].map(([first]) => first!)
}
