/*
 * Shows the page of the built-in agent, where the default chat model is chosen. The row reads the
 * model catalog and gives each option a `modelKey`, by which a chosen value is traced back to its
 * model. A choice is saved through `makeDefaultModel` inside `changingModels`, and the row itself
 * shows that the save is running or has failed. Managing the models is left to the parent through
 * `onManageModels`.
 */
import { findAgentModel } from '#shared/agent/agent-models.ts'
import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { changingModels } from '../../client/requests/models.ts'
import { useAction } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { BrandLogoIcon } from '../../shell/sidebar/brand-logo.tsx'
import { Button } from '../../ui/kit/button.tsx'
import type { Option } from '../../ui/kit/choices.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { Select } from '../../ui/kit/select.tsx'
import '../../widgets/media/defaults/media-defaults.css'
import '../../widgets/media/defaults/texts.ts'
import { modelKey } from '../../widgets/media/media-choices.ts'
import { makeDefaultModel } from '../../widgets/models/make-default-model.ts'
import type { ModelCatalogSnapshot } from '../../widgets/models/model-catalog-store.ts'
import { useModelCatalog } from '../../widgets/models/use-model-catalog.ts'
import { ProviderMark } from '../../widgets/providers/provider-mark.tsx'
import { SettingsDetailHeader, SettingsError, SettingsGroup, SettingsRow } from '../parts/settings-layout.tsx'
import './texts.ts'

type Model = ModelCatalogSnapshot['models'][number]

export function BuiltInAgentPage({
  onBack,
  onManageModels,
}: {
  onBack: () => void
  onManageModels: () => void
}) {
  return (
    <>
      <SettingsDetailHeader
        mark={<BrandLogoIcon size={28} />}
        title="Brivalto"
        description={t('settings.agents.brivaltoDescription')}
        backLabel={t('settings.agents.back')}
        onBack={onBack}
      />
      <SettingsGroup
        title={t('settings.agents.models')}
        description={t('settings.agents.modelsHint')}
        actions={
          <Button size="sm" variant="ghost" onClick={onManageModels}>
            {t('agents.manageModels')}
          </Button>
        }
      >
        <ChatModelRow title={t('settings.agents.chatModel')} />
      </SettingsGroup>
    </>
  )
}

function ChatModelRow({ title }: { title: string }) {
  const catalog = useModelCatalog({ agentRuntimes: true })
  const saving = useAction()
  // When no current model is found, the automatic entry is put in front of the options, so the
  // select has something to show for that state.
  const current = findAgentModel(catalog.models, catalog.defaultModel)
  const builtIn = catalog.models.filter(({ provider }) => !isAgentRuntimeId(provider))
  // A default that belongs to an agent runtime is added in front, because the select's value would
  // otherwise match no option. With such a default and two built-in models there are three
  // entries. Once a built-in model has become the default, the runtime's model is no longer
  // offered.
  const offered = current && isAgentRuntimeId(current.provider) ? [current, ...builtIn] : builtIn
  // Decides whether there is a select at all, and lends its name and icon to the automatic entry.
  const [first] = offered
  const error = saving.error ?? catalog.error

  const choose = (value: string) => {
    const model = offered.find((each) => modelKey(each) === value)
    // Choosing the model that is already current sends no request, and neither does a value
    // without a matching model.
    if (model && model !== current) void saving.run(() => changingModels(makeDefaultModel(catalog, model)))
  }
  // With nothing to offer, a short text takes the place of the select: one while the catalog
  // loads, another once it has stopped loading. The hint under the title gives way to an error,
  // whether it comes from the save or from the catalog.
  return (
    <>
      <SettingsRow
        className="is-compact"
        title={title}
        description={first && !error && t('settings.agents.chatModelHint')}
      >
        {first ? (
          <div className={classes(saving.busy && 'settings-select-busy')} aria-busy={saving.busy}>
            <Select
              size="sm"
              label={title}
              value={current ? modelKey(current) : ''}
              options={[...(current ? [] : [automaticOption(first)]), ...offered.map(modelOption)]}
              onChange={choose}
            />
          </div>
        ) : (
          <span className="settings-muted">
            {t(catalog.status === 'loading' ? 'common.loading' : 'mediaDefaults.connectFirst')}
          </span>
        )}
      </SettingsRow>
      <SettingsError error={error} />
    </>
  )
}

function modelOption(model: Model): Option {
  return {
    value: modelKey(model),
    label: model.name,
    description: model.providerName,
    icon: <ProviderMark provider={model.provider} name={model.providerName} />,
  }
}

/**
 * Used only while no current model is found. The label wraps the name of the first offered model,
 * so the person sees a concrete model behind the word.
 */
function automaticOption(model: Model): Option {
  return {
    value: '',
    label: t('mediaDefaults.automatic', { label: model.name }),
    icon: modelOption(model).icon,
  }
}
