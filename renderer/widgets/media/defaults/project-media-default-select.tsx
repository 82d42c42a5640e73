/*
 * Renders one row in which a kind of media gets its model. The select works on strings: an empty
 * value for following the default, the off marker, or a model's key, and `pick` turns the chosen
 * string back into a `MediaChoice`. The options begin with what would apply without a choice,
 * which `inheritedModel` works out from the catalog and the global settings. When there is nothing
 * to choose from, a button leads to the provider settings instead. The row keeps no state, so a
 * choice shows only once the parent passes it back.
 */
import type { MediaModelUsage } from '#shared/core/contracts.ts'
import { isAudioUsage } from '#shared/media/audio/audio-kinds.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { t } from '../../../i18n/translate.ts'
import { providerSettingsRoute } from '../../../navigation/hash-routes.ts'
import { runAfterPendingSave } from '../../../navigation/pending-save.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { ModelProviderMark } from '../../providers/provider-mark.tsx'
import { ChipSelect, type ChipOption } from '../choices/chip-select.tsx'
import { mediaUsageLabel, MEDIA_USAGE_OFF, modelKey } from '../media-choices.ts'
import './media-defaults.css'
import './texts.ts'
import type { MediaCatalog, MediaModel } from './use-media-default-catalogs.ts'

/** A model, off, or `undefined` to inherit. */
export type MediaChoice = MediaModel | typeof MEDIA_USAGE_OFF | undefined

interface ProjectMediaDefaultSelectProps {
  usage: MediaModelUsage
  catalog: MediaCatalog | undefined
  /** The project's own model. */
  selected: ModelRef | undefined
  /**
   * Takes precedence over `selected` in the value that the select shows.
   */
  off: boolean
  globalOff: boolean
  /** Without a choice of its own, the project follows the default of all projects. */
  inherit: boolean
  loading: boolean
  disabled: boolean
  onChange: (choice: MediaChoice) => void
}

/** One kind of media, and the model that makes it in a project. */
export function ProjectMediaDefaultSelect(props: ProjectMediaDefaultSelectProps) {
  const { usage, catalog, selected, off, inherit, disabled, onChange } = props
  const label = mediaUsageLabel(usage)
  // A catalog that hasn't arrived isn't empty: the comparison yields false, and the select is
  // shown disabled. A stored model or an explicit off also keeps the select, so that it can still
  // be changed.
  const isEmpty = catalog?.models.length === 0 && !selected && !off
  const pick = (value: string) => {
    // The empty value equals no model's key, so the search gives `undefined`, which means to
    // inherit.
    if (value === MEDIA_USAGE_OFF) onChange(value)
    else onChange(catalog?.models.find((model) => modelKey(model) === value))
  }
  return (
    <div className="media-default-row">
      <span>{label}</span>
      {isEmpty ? (
        <Button
          size="sm"
          aria-label={t('mediaDefaults.connectFor', { usage: label })}
          onClick={() => runAfterPendingSave(() => openProviders(usage))}
        >
          {t('mediaDefaults.connect')}
        </Button>
      ) : (
        <ChipSelect
          wide
          label={t(inherit ? 'mediaDefaults.projectModel' : 'mediaDefaults.globalModel', { usage: label })}
          value={off ? MEDIA_USAGE_OFF : selected ? modelKey(selected) : ''}
          options={modelOptions(props)}
          disabled={disabled || !catalog}
          onChange={pick}
        />
      )}
    </div>
  )
}

function openProviders(usage: MediaModelUsage) {
  // The audio usages share one settings page, while other usages have their own.
  window.location.hash = providerSettingsRoute(isAudioUsage(usage) ? 'audio' : usage)
}

function modelOptions(props: ProjectMediaDefaultSelectProps): ChipOption[] {
  const { catalog, selected, globalOff, inherit } = props
  const models = catalog?.models ?? []
  // A stored model that left the catalog gets an option of its own below, else the select's value
  // would match none. Its label uses the id, since a `ModelRef` carries no display name here.
  const missing = selected && !models.some((model) => modelKey(model) === modelKey(selected))
  const { model, text } = inheritedModel(props)
  const followKey = inherit ? 'mediaDefaults.useGlobal' : 'mediaDefaults.automatic'
  // The order matters to the reader: the default first, then off, then the models.
  return [
    {
      value: '',
      label: catalog ? t(followKey, { label: text }) : text,
      shortLabel: text,
      mark: model && !globalOff ? <ModelProviderMark model={model} /> : undefined,
    },
    { value: MEDIA_USAGE_OFF, label: t('mediaDefaults.off') },
    ...(missing
      ? [
          {
            value: modelKey(selected),
            label: t('mediaDefaults.modelUnavailable', { id: selected.id }),
            group: selected.provider,
          },
        ]
      : []),
    ...models.map((each) => ({
      value: modelKey(each),
      label: each.name,
      group: each.providerName,
      mark: <ModelProviderMark model={each} />,
    })),
  ]
}

/** What is in force while the project has no choice of its own. */
function inheritedModel({ catalog, globalOff, inherit, loading }: ProjectMediaDefaultSelectProps) {
  if (!catalog) return { text: t(loading ? 'mediaDefaults.loading' : 'mediaDefaults.unavailable') }
  // Only a row that inherits looks at the catalog's default. Otherwise, or when there is none, the
  // first model is taken.
  const wanted = (inherit ? catalog.defaultModel : undefined) ?? catalog.models[0]
  // The default is only a reference, so it is looked up for its name. It may also name a model
  // that is no longer offered, and then the text says that it is unavailable.
  const model = wanted && catalog.models.find((each) => modelKey(each) === modelKey(wanted))
  // Off for all projects outranks any default, whose mark the option then leaves out.
  if (globalOff) return { model, text: t('mediaDefaults.off') }
  if (model) return { model, text: model.name }
  return {
    text: wanted ? t('mediaDefaults.modelUnavailable', { id: wanted.id }) : t('mediaDefaults.noModel'),
  }
}
