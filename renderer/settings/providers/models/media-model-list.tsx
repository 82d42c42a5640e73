/*
 * Shows the media models that one plugin provider has of one kind and lets the person choose which
 * are offered, with a form for adding or editing 3D definitions. One read supplies the list, and
 * `change` replaces it whole with the answer of a request that alters it. Actions share one busy
 * state and one error, which goes to the form while that is open and above the list otherwise.
 * Opening a form remembers the button, and the focus returns once neither form nor request is
 * left.
 */
import { useEffect, useId, useRef, useState } from 'react'
import type { PluginMediaKind } from '#shared/plugins/manifest/index.ts'
import type { MediaModelList as ModelsOfKind, MediaModelListRow } from '#shared/plugins/media-models-api.ts'
import {
  createPlugin3DDefinition,
  deletePlugin3DDefinition,
  getPluginMediaModels,
  listPluginMediaModels,
  savePluginMediaModel,
} from '../../../client/requests/media-models.ts'
import { useAction } from '../../../client/use-action.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { SettingsError, SettingsGroup, SettingsLoading } from '../../parts/settings-layout.tsx'
import { CountedTitle } from '../counted-title.tsx'
import { EditButton, RefreshMark } from '../form-parts.tsx'
import {
  AddModelButton,
  matchesSearch,
  ModelList,
  ModelRow,
  ModelSearch,
  usePinnedRows,
} from './model-list.tsx'
import { Plugin3DDefinitionForm } from './plugin-3d-definition-form.tsx'
import { DeleteModelButton } from './provider-model-row.tsx'
import './texts.ts'

/**
 * The count is taken before the search filters: 8 models get no search field, 9 do.
 */
const MIN_SEARCHED_MODELS = 9
const TITLES = {
  image: 'providers.imageModels',
  video: 'providers.videoModels',
  audio: 'providers.audioModels',
  '3d': 'providers.model3DModels',
}

interface MediaModelListProps {
  /** A plugin's provider. */
  providerId: string
  providerName: string
  kind: PluginMediaKind
}

/** Which of a plugin's media models the pickers offer. Mount it again to start from a new read. */
export function MediaModelList({ providerId, providerName, kind }: MediaModelListProps) {
  // The key holds an id of this mounted instance and not `providerId` or `kind`, so a different
  // provider or kind needs a new mount.
  const read = useRead(['plugin-media-models', useId()], () => getPluginMediaModels(providerId, kind))
  // The read's error stands in while the action has none of its own.
  const { busy, running, error = read.error, run } = useAction()
  const pinned = usePinnedRows()
  const [search, setSearch] = useState('')
  const [hiddenOpen, setHiddenOpen] = useState(false)
  const [form, setForm] = useState<'add' | MediaModelListRow>()
  // Covers `busy` too, as the buttons are disabled during a request and a disabled button can't
  // take the focus.
  const returnFocus = useReturnedFocus(form !== undefined || busy)

  const list = read.data
  const title = t(TITLES[kind])
  // Resolves to a truthy value on success, which the form's handlers test before they close it. On
  // failure the old list stays, and a checkbox goes on showing the old state.
  const change = (request: () => Promise<ModelsOfKind>, name?: string) =>
    run(async () => read.set(await request()), name)
  const reload = () => void run(read.reload, 'list')
  const openForm = (next: 'add' | MediaModelListRow) => {
    // Must come first, while the clicked button still has the focus; the form may take it on
    // opening.
    returnFocus.remember()
    setForm(next)
  }

  const row = (model: MediaModelListRow) => {
    const { id, name, description, shown, edited, custom, definition } = model
    // Decides two buttons: such a row can be edited even while it is off, provided it has a
    // definition, and once edited it isn't offered for deletion unless it is `custom`.
    const isPreset = model.default
    return (
      <ModelRow
        id={id}
        name={name}
        detail={description && `${id} · ${description}`}
        muted={!shown}
        choice={{
          checked: shown,
          busy,
          disabled: form !== undefined,
          onChange(on) {
            // Pins the old state, so a hidden row that gets switched on stays in the folded part
            // while its checkbox and the count in the title change.
            pinned.pin(id, shown)
            void change(() => savePluginMediaModel(providerId, kind, [id], on))
          },
        }}
      >
        {definition && (isPreset || shown || edited) && (
          <EditButton
            label={t('common.editName', { name })}
            disabled={busy || form !== undefined}
            onClick={() => openForm(model)}
          />
        )}
        {list?.editor && (custom || (edited && !isPreset)) && (
          <DeleteModelButton
            name={name}
            busy={busy || form !== undefined}
            onDelete={() => change(() => deletePlugin3DDefinition(providerId, id, list.editor!.revision))}
          />
        )}
      </ModelRow>
    )
  }

  const models = list?.models ?? []
  const isShown = ({ id, shown }: MediaModelListRow) => pinned.isShown(id, shown)
  const matching = models.filter(({ name, id, description = '' }) =>
    matchesSearch(search, name, id, description),
  )
  return (
    <SettingsGroup
      className="model-section"
      label={title}
      title={<CountedTitle title={title} count={list && models.filter(({ shown }) => shown).length} />}
      actions={
        <>
          {list?.discoverable && (
            <Button
              size="sm"
              variant="ghost"
              icon={<RefreshMark spinning={running === 'list'} />}
              title={t('providers.mediaModels.loadTitle', { name: providerName })}
              disabled={busy || form !== undefined}
              onClick={() => {
                setHiddenOpen(true) // new models arrive switched off
                void change(() => listPluginMediaModels(providerId, kind), 'list')
              }}
            >
              {t(list.listedAt ? 'models.refresh' : 'providers.mediaModels.load')}
            </Button>
          )}
          {list?.editor && list.editor.templates.length > 0 && (
            <AddModelButton disabled={busy || form !== undefined} onClick={() => openForm('add')} />
          )}
        </>
      }
    >
      {error && !form && (
        <div className="provider-inline">
          <SettingsError error={error} />
          <Button size="sm" disabled={busy} onClick={reload}>
            {t('models.refresh')}
          </Button>
        </div>
      )}
      {!list && !error && <SettingsLoading label={t('providers.loadingModels')} />}
      {form && list?.editor && (
        <Plugin3DDefinitionForm
          editor={list.editor}
          initial={form === 'add' ? undefined : form}
          busy={busy}
          saveError={error}
          onSave={async (edit) => {
            if (await change(() => createPlugin3DDefinition(providerId, edit))) setForm(undefined)
          }}
          onCancel={() => {
            // Reading again after a cancel gives the next form the current `editor` and its
            // revision.
            setForm(undefined)
            reload()
          }}
          onReset={async (id) => {
            // The last argument sets this apart from the delete button's call. `editor!` holds
            // because the form is drawn only while `list.editor` is set.
            const reset = () => deletePlugin3DDefinition(providerId, id, list.editor!.revision, true)
            if (await change(reset)) setForm(undefined)
          }}
        />
      )}
      {list && (
        <>
          {list.discoverable && !list.listedAt && (
            <p className="model-list-empty">{t('providers.mediaModels.hint', { name: providerName })}</p>
          )}
          {list.skipped && (
            <p className="model-list-empty">{t('providers.mediaModels.skipped', { count: list.skipped })}</p>
          )}
          {models.length >= MIN_SEARCHED_MODELS && <ModelSearch value={search} onChange={setSearch} />}
          <ModelList
            label={title}
            models={matching.filter(isShown)}
            hidden={{
              models: matching.filter((model) => !isShown(model)),
              open: hiddenOpen,
              onOpenChange: setHiddenOpen,
            }}
            keyOf={({ id }) => id}
            row={row}
            empty={t(search.trim() ? 'models.empty.noMatch' : 'models.empty.noneShown')}
            busy={busy}
          />
        </>
      )}
    </SettingsGroup>
  )
}

/** Gives the focus back to the button that opened a form, once the form has closed and the button works again. */
function useReturnedFocus(isOccupied: boolean) {
  const opener = useRef<HTMLElement>(null)
  useEffect(() => {
    // Also runs on mount and after requests that no form started. `opener` is null then, and the
    // focus stays where it is.
    if (isOccupied) return
    opener.current?.focus()
    // Without this, a later switch of a checkbox would send the focus back to the old button once
    // its request ended.
    opener.current = null
  }, [isOccupied])
  return {
    remember() {
      opener.current = document.activeElement instanceof HTMLElement ? document.activeElement : null
    },
  }
}
