/*
 * Lists a provider's models, optionally with those of a second provider, and lets the person show,
 * hide, add, edit and delete them. The store from useProviderModels holds the models, the busy
 * flag and the error; this component holds only what is open, searched or filtered. Outside
 * editing, the list splits into shown rows and a fold of hidden ones; in editing it is a single
 * list with a filter and bulk buttons. Each request goes through the store, whose answer brings
 * the new rows, and forms close only after a request succeeds.
 */
import { useState } from 'react'
import { isNative3DProvider } from '#shared/media/model3d/model3d-presets.ts'
import type { ModelDefinition } from '#shared/models/api.ts'
import { isSameModel } from '#shared/models/model-ref.ts'
import type { ProviderModelEntry, ProviderModelsView } from '#shared/models/provider-views.ts'
import {
  createCustomModel,
  deleteCustomModel,
  deleteModelOverrides,
  saveModelOverrides,
} from '../../../client/requests/providers.ts'
import { t } from '../../../i18n/translate.ts'
import { CheckIcon, EditIcon, ExternalLinkIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { SegmentedControl } from '../../../ui/kit/choices.tsx'
import { Disclosure } from '../../../ui/kit/folding.tsx'
import { isHttpUrl } from '../../parts/external-links.tsx'
import { SettingsError, SettingsGroup, SettingsLoading } from '../../parts/settings-layout.tsx'
import { CountedTitle } from '../counted-title.tsx'
import { EditButton, optionsOf, RefreshMark } from '../form-parts.tsx'
import { AddProviderModelForm } from './model-forms.tsx'
import {
  AddModelButton,
  defaultFirst,
  matchesSearch,
  ModelList,
  ModelSearch,
  useDefaultChatModel,
  usePinnedRows,
} from './model-list.tsx'
import { Native3DModelForm } from './native-3d-model-form.tsx'
import { DeleteModelButton, ProviderModelRow } from './provider-model-row.tsx'
import { useProviderModels, type ProviderModels } from './use-provider-models.ts'
import './texts.ts'
import '../../../widgets/models/texts.ts'

interface ProviderModelListProps {
  providerId: string
  /** A provider whose models are listed first. */
  additionalProviderId?: string
  /** By provider: a tag that tells where its models come from. */
  sourceLabels?: Record<string, string>
}

/** The open form: for a new model, or for the 3D model that is edited. */
type Form = 'add' | ProviderModelEntry
/**
 * Narrows the list only while editing; otherwise the split into shown and hidden rows takes its
 * place.
 */
type Filter = 'all' | 'shown' | 'custom'

/**
 * Two providers can be listed together and may use the same id, so the id alone wouldn't be
 * unique. Provider "a" with model "m" gives "a/m".
 */
const keyOf = ({ provider, id }: ProviderModelEntry) => `${provider}/${id}`

/** Which of a provider's models the pickers offer. Mount it again to start from a new read. */
export function ProviderModelList({
  providerId,
  additionalProviderId,
  sourceLabels = {},
}: ProviderModelListProps) {
  const store = useProviderModels(providerId, additionalProviderId)
  const { list, busy, error } = store
  const defaultModel = useDefaultChatModel()
  // Remembers rows whose switch was used outside editing under the visibility they had before, so
  // that they don't jump to the other group at once.
  const pinned = usePinnedRows()
  const [editing, setEditing] = useState(false)
  const [form, setForm] = useState<Form>()
  const [search, setSearch] = useState('')
  const [filter, setFilter] = useState<Filter>('all')
  const [hiddenOpen, setHiddenOpen] = useState(false)

  const models = list?.models ?? []
  // Counts the true visibility of all models, ignoring search, filter and pins. The title and the
  // bulk bar therefore stay the same while the person searches.
  const visibleCount = models.filter(({ visible }) => visible).length
  const isDefault = (model: ProviderModelEntry) => isSameModel(model, defaultModel)
  const isShown = (model: ProviderModelEntry) => pinned.isShown(keyOf(model), model.visible)
  // A search also matches the source label, so typing a label finds the models of that provider. A
  // provider without a label adds an empty text.
  const matching = models.filter(({ name, id, provider }) =>
    matchesSearch(search, name, id, sourceLabels[provider] ?? ''),
  )
  // Editing keeps the store's order and lists hidden models too; otherwise only shown ones are
  // listed, the default first. With three matches, one of them hidden and none pinned, editing
  // under 'all' lists three rows, while the normal view lists two and puts the third in the fold.
  const listed = editing
    ? matching.filter((model) => filter === 'all' || (filter === 'shown' ? model.visible : model.custom))
    : defaultFirst(matching.filter(isShown), isDefault)

  // The store has one error for the list and its forms, so opening or closing a form clears what
  // an earlier request left there.
  const openForm = (next: Form | undefined) => {
    setForm(next)
    store.clearError()
  }
  // Also runs after a model is added: a search or filter left in place could keep the new row out
  // of sight.
  const showEverything = () => {
    setForm(undefined)
    setSearch('')
    setFilter('all')
  }
  // Both directions start afresh: the form closes, search and filter are emptied, and the pins go,
  // so rows are grouped by their true visibility again.
  const toggleEditing = () => {
    setEditing(!editing)
    showEverything()
    store.clearError()
    pinned.clear()
  }
  const row = (model: ProviderModelEntry) => {
    // Answers from the service replace the entries with new objects, so the open model is matched
    // with isSameModel and not by identity.
    const isEdited = typeof form === 'object' && isSameModel(form, model)
    return (
      <ProviderModelRow
        model={model}
        isDefault={isDefault(model)}
        sourceLabel={sourceLabels[model.provider]}
        busy={busy}
        onVisibleChange={(visible) => {
          // Must come before the request and take the old visibility, which is what holds the row
          // in its present group. Editing needs no pin, since its list isn't split into groups.
          if (!editing) pinned.pin(keyOf(model), model.visible)
          void store.setVisible([model], visible)
        }}
      >
        {editing && model.model3d && (
          <EditButton
            label={t('common.editName', { name: model.name })}
            aria-expanded={isEdited}
            disabled={busy || form === 'add'}
            onClick={() => openForm(isEdited ? undefined : model)}
          />
        )}
        {editing && model.custom && (
          <DeleteModelButton
            name={model.name}
            busy={busy}
            onDelete={async () => {
              // The request goes to the model's own provider, which may be the additional one.
              const deleted = await store.change(model.provider, () =>
                deleteCustomModel(model.provider, model.id),
              )
              // The form closes only if it showed the deleted model. After a failure it stays open
              // with its draft.
              if (deleted && isEdited) setForm(undefined)
            }}
          />
        )}
      </ProviderModelRow>
    )
  }
  // Tells three cases apart: the provider has no models, none of them is shown outside editing, or
  // search and filter leave nothing. While editing, hidden models are listed too, so the second
  // case can't apply.
  const emptyText = () => {
    if (models.length === 0) return t('models.empty.none')
    return t(!editing && visibleCount === 0 ? 'models.empty.noneShown' : 'models.empty.noMatch')
  }
  return (
    <SettingsGroup
      className="model-section"
      label={t('models.title')}
      title={<CountedTitle title={t('models.title')} count={list && visibleCount} />}
      actions={
        list && (
          <>
            <RefreshButton store={store} list={list} disabled={form !== undefined} />
            {list.canAddCustomModel && (
              <AddModelButton
                aria-expanded={form === 'add'}
                disabled={busy || form === 'add'}
                onClick={() => openForm('add')}
              />
            )}
            <Button
              size="sm"
              variant="ghost"
              icon={editing ? <CheckIcon size="sm" /> : <EditIcon size="sm" />}
              aria-label={t(editing ? 'models.doneEditing' : 'models.editModels')}
              aria-pressed={editing}
              disabled={busy}
              onClick={toggleEditing}
            >
              {t(editing ? 'common.done' : 'common.edit')}
            </Button>
          </>
        )
      }
    >
      <SettingsError error={error} />
      {!list && !error && <SettingsLoading label={t('providers.loadingModels')} />}
      {list && (
        <>
          <CatalogInfo list={list} />
          {form && (
            <ModelForm
              {...{ providerId, store, list, form }}
              onAdded={showEverything}
              onClose={() => openForm(undefined)}
            />
          )}
          <ModelSearch value={search} onChange={setSearch}>
            {editing && (
              <SegmentedControl
                size="sm"
                label={t('models.filter.label')}
                value={filter}
                options={optionsOf({
                  all: t('common.all'),
                  shown: t('models.filter.shown'),
                  custom: t('models.filter.custom'),
                })}
                onChange={setFilter}
              />
            )}
          </ModelSearch>
          {editing && (
            <div className="model-list-bar provider-inline">
              <span className="settings-muted">
                {t('models.shownCount', { shown: visibleCount, total: models.length })}
              </span>
              {[true, false].map((visible) => (
                <Button
                  key={String(visible)}
                  size="sm"
                  variant="ghost"
                  disabled={busy || listed.every((model) => model.visible === visible)}
                  onClick={() => void store.setVisible(listed, visible)}
                >
                  {t(visible ? 'models.showAll' : 'models.hideAll')}
                </Button>
              ))}
            </div>
          )}
          <ModelList
            label={t(editing ? 'models.providerModels' : 'models.shownProviderModels')}
            models={listed}
            hidden={
              editing
                ? undefined
                : {
                    models: matching.filter((model) => !isShown(model)),
                    open: hiddenOpen,
                    onOpenChange: setHiddenOpen,
                  }
            }
            keyOf={keyOf}
            row={row}
            empty={emptyText()}
            busy={busy}
          />
        </>
      )}
    </SettingsGroup>
  )
}

/**
 * The list is passed beside the store because store.list may still be undefined; these parts are
 * drawn only once it is loaded.
 */
interface LoadedList {
  store: ProviderModels
  list: ProviderModelsView
}

/** A 3D vendor has no catalog to fetch: its presets are bundled, and only reloaded. */
function RefreshButton({ store, list, disabled }: LoadedList & { disabled: boolean }) {
  const isReload = !list.canRefreshCatalog
  // Without a catalog to refresh and without a 3D protocol there is nothing to load again, so no
  // button is drawn.
  if (isReload && !list.model3DProtocol) return null
  return (
    <Button
      size="sm"
      variant="ghost"
      icon={<RefreshMark spinning={store.refreshing} />}
      title={isReload ? t('models.reloadTitle') : undefined}
      aria-label={isReload ? t('models.reloadLabel') : undefined}
      disabled={disabled || store.busy || store.refreshing}
      onClick={() => void store.refresh()}
    >
      {t(isReload ? 'common.reload' : 'models.refresh')}
    </Button>
  )
}

/**
 * Draws nothing without a notice, even if there is a docs address. The link appears only if the
 * address passes isHttpUrl; otherwise the notice stands alone.
 */
function CatalogInfo({ list: { catalogNotice, catalogDocsUrl } }: { list: ProviderModelsView }) {
  if (!catalogNotice) return null
  return (
    <Disclosure className="model-list-info" summary={t('models.catalogInfo')}>
      <p>
        {catalogNotice}{' '}
        {catalogDocsUrl && isHttpUrl(catalogDocsUrl) && (
          <a href={catalogDocsUrl} target="_blank" rel="noreferrer">
            {t('models.officialVersions')}
            <ExternalLinkIcon size="xs" />
          </a>
        )}
      </p>
    </Disclosure>
  )
}

interface ModelFormProps extends LoadedList {
  providerId: string
  form: Form
  onAdded: () => void
  onClose: () => void
}

/**
 * Chooses between the general add form, the 3D add form and the 3D edit form, and ties each to its
 * request. The order of the checks matters: the first settles that the protocol is a native 3D
 * one, the second that form is a model entry.
 */
function ModelForm({ providerId, store: { busy, change }, list, form, onAdded, onClose }: ModelFormProps) {
  const protocol = list.model3DProtocol
  // New models go to providerId, even if an additional provider is listed too. On failure onAdded
  // isn't called, so the form keeps what was typed and the store's error is shown.
  const add = async (model: ModelDefinition) => {
    if (await change(providerId, () => createCustomModel(providerId, model))) onAdded()
  }
  if (!isNative3DProvider(protocol))
    return <AddProviderModelForm list={list} busy={busy} onAdd={add} onCancel={onClose} />
  if (form === 'add')
    return <Native3DModelForm protocol={protocol} busy={busy} onSave={add} onCancel={onClose} />

  // The entry's own provider is used for the requests below, because an edited model can belong to
  // the additional provider.
  const { provider, id, model3d } = form
  // Shared by saving and restoring: both close the form on success and leave it open on failure.
  const save = async (request: () => Promise<ProviderModelsView>) => {
    if (await change(provider, request)) onClose()
  }
  // The key mounts a fresh form when another model is opened. Without it the form would keep the
  // draft of the model before, as it reads initial only once.
  return (
    <Native3DModelForm
      key={keyOf(form)}
      protocol={protocol}
      initial={model3d}
      busy={busy}
      onSave={(model) => save(() => saveModelOverrides(provider, model))}
      onReset={() => save(() => deleteModelOverrides(provider, id))}
      onCancel={onClose}
    />
  )
}
