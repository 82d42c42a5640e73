/*
 * Draws the models of one custom provider as a searchable list with checkboxes, an inline editor,
 * a form for adding by id and a refresh button. Rows are worked out from the `settings` prop, and
 * changes run through one `useAction`, whose busy state and error the whole section shares. A
 * successful change hands the saved provider to `onSaved`, and the list shows it once the parent
 * passes it back as `settings`. Search text, draft, pins and the last refresh are local and gone
 * after an unmount.
 */
import { useState } from 'react'
import { modelUsageList } from '#shared/models/custom-models/index.ts'
import type { CustomProviderModel, CustomProviderSettings } from '#shared/models/custom-provider.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { TextInput } from '../../../ui/kit/fields.tsx'
import { Fieldset } from '../../../ui/kit/fieldset.tsx'
import { Badge } from '../../../ui/kit/marks.tsx'
import { SettingsError, SettingsGroup, SettingsNote } from '../../parts/settings-layout.tsx'
import { CountedTitle } from '../counted-title.tsx'
import {
  rowsOf,
  ROWS_WITHOUT_SEARCH,
  usageLabels,
  type ModelRow as Row,
} from '../custom-provider/model-rows.ts'
import { EditButton, focusOnMount, FormError, RefreshMark, submitWith } from '../form-parts.tsx'
import { CustomModelSettings } from '../model-settings/custom-model-settings.tsx'
import {
  addModel,
  deleteModel,
  refreshModels,
  saveModel,
  setModelEnabled,
} from './custom-provider-changes.ts'
import {
  AddModelButton,
  defaultFirst,
  matchesSearch,
  ModelList,
  ModelRow,
  ModelSearch,
  useDefaultChatModel,
  usePinnedRows,
} from './model-list.tsx'
import './texts.ts'
import '../../../widgets/models/texts.ts'
import '../custom-provider/texts.ts'

interface CustomProviderModelListProps {
  settings: CustomProviderSettings
  disabled: boolean
  onSaved: (settings: CustomProviderSettings) => void
}

/** A custom provider's models. Every change is saved at once. */
export function CustomProviderModelList({ settings, disabled, onSaved }: CustomProviderModelListProps) {
  const { id: providerId, preset } = settings
  const action = useAction()
  const defaultModel = useDefaultChatModel()
  const pinned = usePinnedRows()
  const [adding, setAdding] = useState(false)
  // The edited copy of one model, or undefined while no editor is open. There is room for one, so
  // opening another row's editor drops unsaved edits.
  const [draft, setDraft] = useState<CustomProviderModel>()
  // The search field stays while this holds text, even when deletions bring the rows down to
  // `ROWS_WITHOUT_SEARCH`, so that the text can still be cleared.
  const [search, setSearch] = useState('')
  const [hiddenOpen, setHiddenOpen] = useState(false)
  const [refreshed, setRefreshed] = useState<Awaited<ReturnType<typeof refreshModels>>>()

  // `changeRows` reads the whole provider and writes it back, so two changes that overlap could
  // undo one another. Locking the controls keeps this list to one at a time.
  const busy = disabled || action.busy
  const rows = rowsOf(settings)
  const isDefault = ({ model }: Row) => defaultModel?.provider === providerId && defaultModel.id === model.id
  // A pin outranks the saved switch, so a row switched on in the folded part stays there until
  // this component mounts again.
  const isShown = ({ model, enabled }: Row) => pinned.isShown(model.id, enabled)
  const matching = rows.filter(({ model }) => matchesSearch(search, model.id, model.name))
  const shown = defaultFirst(matching.filter(isShown), isDefault)
  const hidden = matching.filter((row) => !isShown(row))

  // Resolves to a truthy value on success, which `add` and `finishEdit` test. A failure lands in
  // `action.error`, and `onSaved` isn't called.
  const save = (request: () => Promise<CustomProviderSettings>) =>
    action.run(async () => onSaved(await request()))
  // Also takes the changes made in `CustomModelSettings`, so the error of a refused save goes away
  // as soon as the person corrects something.
  const edit = (model: CustomProviderModel | undefined) => {
    setDraft(model)
    action.clearError()
  }
  // A refused save or deletion keeps the draft, so nothing has to be typed again.
  const finishEdit = async (request: () => Promise<CustomProviderSettings>) => {
    if (await save(request)) setDraft(undefined)
  }
  const add = async (modelId: string) => {
    if (!(await save(() => addModel(providerId, modelId)))) return
    setAdding(false)
    // A search that doesn't match the new id would hide the row that was just added.
    setSearch('')
  }
  const refresh = async () => {
    // Old notices go at once, but the old listing stays, as an editor takes its `discovered` model
    // from there. If the request fails, that listing is still in place.
    setRefreshed((before) => before && { ...before, notices: [] })
    const result = await refreshModels(providerId)
    onSaved(result.saved)
    setRefreshed(result)
    if (result.foundNew) setHiddenOpen(true)
  }

  const drawRow = (row: Row) => {
    const { model, enabled } = row
    const { id } = model
    // Without a use the checkbox is locked, and a button to the editor stands beside it.
    // `saveModel` switches the model on once it gets a use.
    const hasUse = modelUsageList(model).length > 0
    const isEdited = draft?.id === id
    const toggle = (next: boolean) => {
      // Pins the state before the switch, not `next`. For a model that is off, the first click
      // pins `false`. The second click passes `true`, but the earlier pin wins, so the row stays
      // in the folded part.
      pinned.pin(id, enabled)
      void save(() => setModelEnabled(providerId, id, next))
    }
    return (
      <>
        <ModelRow
          id={id}
          name={model.name || id}
          isDefault={isDefault(row)}
          muted={!enabled}
          choice={{ checked: enabled, busy, disabled: !hasUse, onChange: toggle }}
        >
          {usageLabels(model).map((label) => (
            <Badge key={label}>{label}</Badge>
          ))}
          {!hasUse && (
            <Button size="sm" disabled={busy} onClick={() => edit(model)}>
              {t('models.setUse')}
            </Button>
          )}
          <EditButton
            label={t('customProvider.editModel', { id })}
            aria-expanded={isEdited}
            disabled={busy}
            onClick={() => edit(isEdited ? undefined : model)}
          />
        </ModelRow>
        {isEdited && (
          <form onSubmit={submitWith(() => finishEdit(() => saveModel(providerId, draft)))}>
            <Fieldset
              className="model-list-editor provider-fields"
              aria-label={t('customProvider.editModel', { id })}
              disabled={busy}
            >
              <CustomModelSettings
                model={draft}
                discovered={refreshed?.listing.models.find((found) => found.id === id)}
                preset={preset}
                onChange={edit}
              />
              <FormError error={action.error} />
              <div className="provider-form-footer">
                <Button
                  size="sm"
                  variant="ghost"
                  className="is-apart"
                  onClick={() => void finishEdit(() => deleteModel(providerId, id))}
                >
                  {t('common.delete')}
                </Button>
                <Button size="sm" variant="ghost" onClick={() => edit(undefined)}>
                  {t('common.cancel')}
                </Button>
                <Button size="sm" type="submit" variant="primary">
                  {t('common.save')}
                </Button>
              </div>
            </Fieldset>
          </form>
        )}
      </>
    )
  }
  // `ModelList` shows this while neither shown nor hidden rows are left. A search of spaces counts
  // as none, since `matchesSearch` trims it and lets every row through.
  const emptyText = () => {
    if (rows.length === 0) return t('models.empty.none')
    return t(search.trim() ? 'models.empty.noMatch' : 'models.empty.noneShown')
  }
  // An editor can be taller than the window, so while one is on show the error stands beside its buttons.
  const showsEditor = (hiddenOpen ? matching : shown).some(({ model }) => model.id === draft?.id)
  // `showsEditor` also locks Refresh and Add. A draft whose row is filtered out or folded away
  // doesn't count, so the error then moves back above the list.
  return (
    <SettingsGroup
      className="model-section"
      label={t('models.title')}
      title={<CountedTitle title={t('models.title')} count={rows.filter(({ enabled }) => enabled).length} />}
      actions={
        <>
          <Button
            size="sm"
            variant="ghost"
            icon={<RefreshMark spinning={action.running === 'refresh'} />}
            disabled={busy || adding || showsEditor}
            onClick={() => void action.run(refresh, 'refresh')}
          >
            {t('models.refresh')}
          </Button>
          <AddModelButton
            aria-expanded={adding}
            disabled={busy || showsEditor}
            onClick={() => {
              setAdding(!adding)
              action.clearError()
            }}
          />
        </>
      }
    >
      {adding && <AddByIdForm busy={busy} onAdd={add} onClose={() => setAdding(false)} />}
      {!showsEditor && <SettingsError error={action.error} />}
      {refreshed?.notices.map((notice) => (
        <SettingsNote key={notice} role="status">
          {notice}
        </SettingsNote>
      ))}
      {(rows.length > ROWS_WITHOUT_SEARCH || search) && <ModelSearch value={search} onChange={setSearch} />}
      <ModelList
        label={t('models.shownProviderModels')}
        models={shown}
        hidden={{ models: hidden, open: hiddenOpen, onOpenChange: setHiddenOpen }}
        keyOf={({ model }) => model.id}
        row={drawRow}
        empty={emptyText()}
        busy={action.busy}
      />
    </SettingsGroup>
  )
}

/**
 * Holds the typed id until the parent closes the form. A refused add doesn't close it, so the id
 * stays there to be corrected. Spaces around it are cut: ' my-model ' is added as 'my-model', and
 * spaces alone keep the button disabled.
 */
function AddByIdForm({
  busy,
  onAdd,
  onClose,
}: {
  busy: boolean
  onAdd: (id: string) => unknown
  onClose: () => void
}) {
  const [id, setId] = useState('')
  return (
    <form className="model-list-bar provider-inline" onSubmit={submitWith(() => onAdd(id.trim()))}>
      <TextInput
        ref={focusOnMount}
        size="sm"
        aria-label={t('models.modelId')}
        placeholder={t('models.addPlaceholder')}
        maxLength={200}
        autoComplete="off"
        spellCheck={false}
        readOnly={busy} // disabled, it would lose the focus that a refused id needs
        value={id}
        onChange={(event) => setId(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Escape') return
          // Keeps handlers further up from acting on the same Escape as well.
          event.stopPropagation()
          onClose()
        }}
      />
      <Button size="sm" variant="ghost" onClick={onClose}>
        {t('common.cancel')}
      </Button>
      <Button size="sm" type="submit" variant="primary" disabled={busy || !id.trim()}>
        {t('common.add')}
      </Button>
    </form>
  )
}
