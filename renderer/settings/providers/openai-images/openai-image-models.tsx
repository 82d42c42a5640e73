/*
 * Draws the settings section for OpenAI's image generation, from loading its settings to editing,
 * saving and removing them. `OpenAIImageModels` reads the saved settings and passes them to
 * `ImageSection`, which gets a draft and its actions from `useOpenAIImages`. A save or removal
 * comes back through `saved`, which updates the data read here and tells the page whether images
 * are connected. The draft thus starts from saved settings and ends in new ones.
 */
import { useState } from 'react'
import type { OpenAIImageView } from '#shared/media/openai-images.ts'
import { getOpenAIImageSettings } from '../../../client/requests/providers.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { EditIcon, PlusIcon, TrashIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { Fieldset } from '../../../ui/kit/fieldset.tsx'
import {
  SettingsError,
  SettingsGroup,
  SettingsLoading,
  SettingsNote,
  SettingsReadError,
} from '../../parts/settings-layout.tsx'
import { CountedTitle } from '../counted-title.tsx'
import { RefreshMark, submitWith } from '../form-parts.tsx'
import { AddModelButton } from '../models/model-list.tsx'
import { ImageConnectionFields, ImageConnectionSummary } from './image-connection.tsx'
import { ImageModelList } from './image-model-list.tsx'
import { isConnected, useOpenAIImages, type OpenAIImages } from './use-openai-images.ts'
import '../models/texts.ts'
import './texts.ts'
import '../custom-provider/texts.ts'

interface OpenAIImageModelsProps {
  /** Raised when the chat connection has changed, which the images may share. */
  revision: number
  disabled: boolean
  onChanged: (connected: boolean) => void
}

/** OpenAI's image generation, which has a connection and models of its own. */
export function OpenAIImageModels({ revision, disabled, onChanged }: OpenAIImageModelsProps) {
  // The revision is part of the key, so raising it reads the settings again. The previous data is
  // kept meanwhile: without data `ImageSection` would be unmounted, and an unsaved draft would go
  // with it.
  const { data, error, set } = useRead(['openai-images', revision], () => getOpenAIImageSettings(), {
    keepPrevious: true,
  })
  // An error takes the section's place only while there is no data at all.
  if (!data) {
    return (
      <SettingsGroup className="model-section" title={t('providers.imageModels')}>
        {error ? <SettingsReadError error={error} /> : <SettingsLoading label={t('openAIImages.loading')} />}
      </SettingsGroup>
    )
  }
  // The answer of the request is taken as the new data, so no second read is needed after a save
  // or removal.
  const saved = (settings: OpenAIImageView) => {
    set(settings)
    onChanged(isConnected(settings))
  }
  return <ImageSection settings={data} disabled={disabled} onSaved={saved} />
}

interface ImageSectionProps {
  settings: OpenAIImageView
  disabled: boolean
  onSaved: (settings: OpenAIImageView) => void
}

function ImageSection({ settings, disabled, onSaved }: ImageSectionProps) {
  const images = useOpenAIImages(settings, onSaved)
  const { draft, editing, field, fetching } = images
  const [adding, setAdding] = useState(false)
  // Saving, removing or cancelling ends edit mode inside the hook, which knows nothing of the add
  // form. Setting the state during rendering makes React render again at once, so the next edit
  // doesn't begin with an open add form.
  if (adding && !editing) setAdding(false)
  const busy = disabled || images.saving
  // `connected` follows the saved settings while `isOff` follows the draft, so choosing 'disabled'
  // hides the models and their actions before anything is saved.
  const connected = isConnected(settings)
  const isOff = draft.mode === 'disabled'
  const title = t('providers.imageModels')

  const editActions = !isOff && (
    <>
      <Button
        size="sm"
        variant="ghost"
        icon={<RefreshMark spinning={fetching} />}
        disabled={busy || fetching || !images.canFetch}
        onClick={() => void images.fetchModels()}
      >
        {t(fetching ? 'customProvider.fetching' : 'openAIImages.fetchModels')}
      </Button>
      <AddModelButton aria-expanded={adding} disabled={busy || fetching} onClick={() => setAdding(!adding)} />
    </>
  )
  // With a connection, editing starts without a field: the summary stays and the models become
  // editable. Without one, it starts at 'mode', which opens the connection's fields.
  const startAction = (
    <Button
      size="sm"
      variant="ghost"
      icon={connected ? <EditIcon size="sm" /> : <PlusIcon size="sm" />}
      aria-label={t(connected ? 'openAIImages.editModels' : 'openAIImages.connectModels')}
      disabled={busy}
      onClick={() => images.startEditing(connected ? undefined : 'mode')}
    >
      {t(connected ? 'common.edit' : 'providers.action.connect')}
    </Button>
  )
  // An open field shows the connection's fields; otherwise there is a summary, or a hint if images
  // were never connected and nobody is editing. The list's key changes with edit mode, so entering
  // or leaving it mounts the list anew, with an empty search and no open row.
  return (
    <SettingsGroup
      className="model-section"
      label={title}
      title={<CountedTitle title={title} count={draft.models.filter(({ enabled }) => enabled).length} />}
      actions={editing ? editActions : startAction}
    >
      {/* Enter in the search field submits also while there is no Save button. */}
      <form onSubmit={submitWith(() => images.isChanged && images.save())}>
        <Fieldset className="provider-fieldset" disabled={busy}>
          {field ? (
            <ImageConnectionFields images={images} />
          ) : connected || isOff || editing ? (
            <ImageConnectionSummary images={images} />
          ) : (
            <SettingsNote>{t('openAIImages.connectHint')}</SettingsNote>
          )}
          {!isOff && (connected || editing) && (
            <ImageModelList
              key={String(editing)}
              images={images}
              adding={adding}
              onAddingEnd={() => setAdding(false)}
            />
          )}
          <SettingsError error={images.error} />
          {images.success && (
            <SettingsNote tone="success" role="status">
              {images.success}
            </SettingsNote>
          )}
          {editing && <EditFooter images={images} />}
        </Fieldset>
      </form>
    </SettingsGroup>
  )
}

/**
 * Removing takes two steps: the trash button swaps the whole footer for a question, so Save is out
 * of reach until it is answered. A successful removal ends edit mode and with it this footer;
 * after a failure the question stays.
 */
function EditFooter({ images }: { images: OpenAIImages }) {
  const { settings, fetching } = images
  const [removing, setRemoving] = useState(false)
  if (removing) {
    return (
      <div className="model-list-bar provider-confirmation">
        <p>{t('openAIImages.removeConfirmation')}</p>
        <div className="provider-inline">
          <Button size="sm" onClick={() => setRemoving(false)}>
            {t('common.cancel')}
          </Button>
          <Button size="sm" variant="danger" onClick={() => void images.remove()}>
            {t('openAIImages.remove')}
          </Button>
        </div>
      </div>
    )
  }
  // Whether there is something to remove is judged by the saved settings, not the draft. Saved
  // models count too, even without a configured key.
  return (
    <div className="model-list-bar provider-form-footer">
      {(settings.configured || settings.models.length > 0) && (
        <IconButton
          size="sm"
          className="is-apart"
          label={t('openAIImages.removeConnection')}
          disabled={fetching}
          onClick={() => setRemoving(true)}
        >
          <TrashIcon size="sm" />
        </IconButton>
      )}
      <Button size="sm" variant="ghost" onClick={images.cancel}>
        {t('common.cancel')}
      </Button>
      <Button size="sm" type="submit" variant="primary" disabled={fetching || !images.isChanged}>
        {t(images.saving ? 'common.saving' : 'common.save')}
      </Button>
    </div>
  )
}
