/*
 * Lists the image models of OpenAI's connection and, in edit mode, lets the user add, remove,
 * switch and adapt them. The models themselves live in the draft: each edit builds a new array and
 * hands it to `change`. Only the search text, the open row and the half-typed new model are kept
 * here. Whether the add form is open belongs to the parent, which is told through `onAddingEnd`
 * when a model was added or the form cancelled.
 */
import { useState } from 'react'
import { OPENAI_IMAGE_TEMPLATES, type OpenAIImageModel } from '#shared/media/openai-images.ts'
import { t } from '../../../i18n/translate.ts'
import { isComposingKey } from '../../../ui/behavior/key-presses.ts'
import { TrashIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { Fieldset } from '../../../ui/kit/fieldset.tsx'
import { EditButton, focusOnMount, FormError, optionsOf, SelectField, TextField } from '../form-parts.tsx'
import type { Controlled } from '../model-settings/setting-fields.tsx'
import { matchesSearch, ModelList, ModelRow, ModelSearch } from '../models/model-list.tsx'
import type { OpenAIImages } from './use-openai-images.ts'
import './texts.ts'
import '../custom-provider/texts.ts'

type Template = OpenAIImageModel['template']

/**
 * Outside edit mode the search field appears only from the sixth enabled model on; in edit mode it
 * is always there.
 */
const MODELS_WITHOUT_SEARCH = 5

interface ImageModelListProps {
  images: OpenAIImages
  adding: boolean
  onAddingEnd: () => void
}

/** The enabled models; in edit mode all of the draft's, with their controls. */
export function ImageModelList({
  images: {
    draft: { models },
    editing,
    fetching,
    change,
  },
  adding,
  onAddingEnd,
}: ImageModelListProps) {
  const [search, setSearch] = useState('')
  const [openId, setOpenId] = useState<string>()
  const offered = editing ? models : models.filter(({ enabled }) => enabled)

  // The search is cleared so that an old search text can't hide the row that was just added.
  const add = (model: OpenAIImageModel) => {
    change({ models: [...models, model] })
    setSearch('')
    onAddingEnd()
  }
  const editableRow = (model: OpenAIImageModel) => {
    const { id, name, enabled } = model
    // The add form hides an open row without forgetting it: `openId` stays, so the row opens again
    // when adding ends.
    const isOpen = openId === id && !adding
    // The row is found by object identity, so `model` must be the very object in the draft's
    // array. The other models keep their objects and their order.
    const set = (fields: Partial<OpenAIImageModel>) =>
      change({ models: models.map((each) => (each === model ? { ...model, ...fields } : each)) })
    return (
      <Fieldset className="provider-fieldset" disabled={fetching}>
        <ModelRow
          id={id}
          name={name}
          muted={!enabled}
          choice={{ checked: enabled, onChange: (on) => set({ enabled: on }) }}
        >
          <EditButton
            label={t('common.editName', { name })}
            aria-expanded={isOpen}
            disabled={adding}
            onClick={() => setOpenId(isOpen ? undefined : id)}
          />
          <IconButton
            size="sm"
            label={t('common.removeName', { name: id })}
            onClick={() => change({ models: models.filter((each) => each !== model) })}
          >
            <TrashIcon size="sm" />
          </IconButton>
        </ModelRow>
        {isOpen && (
          <div className="model-list-editor">
            <CapabilityTemplateSelect
              modelId={id}
              value={model.template}
              onChange={(template) => set({ template })}
            />
          </div>
        )}
      </Fieldset>
    )
  }
  // This text is for a list without models; a search that finds nothing gets its own message
  // below.
  const emptyText = editing ? t('openAIImages.empty') : t('openAIImages.noneEnabled')
  return (
    <>
      {(editing || offered.length > MODELS_WITHOUT_SEARCH) && (
        <ModelSearch label={t('openAIImages.search')} value={search} onChange={setSearch} />
      )}
      {adding && <AddImageModel models={models} onAdd={add} onCancel={onAddingEnd} />}
      <ModelList
        label={t('openAIImages.configuredModels')}
        models={offered.filter(({ name, id }) => matchesSearch(search, name, id))}
        keyOf={({ id }) => id}
        row={editing ? editableRow : ({ id, name }) => <ModelRow id={id} name={name} />}
        empty={search.trim() ? t('openAIImages.noMatch') : emptyText}
        busy={fetching}
      />
    </>
  )
}

interface AddImageModelProps {
  models: readonly OpenAIImageModel[]
  onAdd: (model: OpenAIImageModel) => void
  onCancel: () => void
}

function AddImageModel({ models, onAdd, onCancel }: AddImageModelProps) {
  const [typed, setTyped] = useState('')
  const [template, setTemplate] = useState<Template>('gpt-image-2')
  const [error, setError] = useState<string>()
  const id = typed.trim()
  // `id` is already trimmed, so the pattern rejects inner whitespace, as in "gpt image", and an
  // empty id. Enter can bring an empty id here, though the Add button is disabled for it.
  // Duplicates are looked for among all the draft's models, including those that are switched off.
  const add = () => {
    if (!/^\S+$/.test(id)) setError(t('openAIImages.invalidModelId'))
    else if (models.some((model) => model.id === id)) setError(t('openAIImages.duplicateModelId'))
    else onAdd({ id, name: id, template, enabled: true })
  }
  return (
    <div className="settings-fields">
      <div className="provider-field-pair">
        <TextField
          ref={focusOnMount}
          label={t('models.modelId')}
          placeholder={t('openAIImages.modelPlaceholder')}
          maxLength={200}
          value={typed}
          onChange={(text) => {
            setTyped(text)
            setError(undefined)
            // An id that fits no family leaves the template as it is, so a choice made by hand
            // survives while an unknown id is typed. A recognised id replaces it.
            setTemplate(templateOf(text.trim()) ?? template)
          }}
          onKeyDown={(event) => {
            // An Enter that only confirms text in an input method must not add the model.
            if (event.key !== 'Enter' || isComposingKey(event)) return
            event.preventDefault() // it would save the connection without this model
            add()
          }}
        />
        <CapabilityTemplateSelect value={template} onChange={setTemplate} />
      </div>
      <FormError error={error} />
      <div className="provider-form-footer">
        <Button size="sm" variant="ghost" onClick={onCancel}>
          {t('common.cancel')}
        </Button>
        <Button size="sm" disabled={!id} onClick={add}>
          {t('common.add')}
        </Button>
      </div>
    </div>
  )
}

/** "gpt-image-1.5" and "gpt-image-1-mini" are of the first family; "gpt-image-10" is of none. */
function templateOf(id: string) {
  // The id must end after the family's name or go on with "." or "-". In "gpt-image-10" the "0"
  // after "gpt-image-1" is neither, so that family is passed over.
  return OPENAI_IMAGE_TEMPLATES.find((family) => new RegExp(`^${family}(?:$|[.-])`).test(id))
}

/**
 * Rows pass `modelId` so that each select has an accessible name of its own; the add form leaves
 * it out and keeps the plain label.
 */
function CapabilityTemplateSelect({ modelId, ...template }: Controlled<Template> & { modelId?: string }) {
  return (
    <SelectField
      label={t('openAIImages.template')}
      accessibleName={modelId && t('openAIImages.templateFor', { modelId })}
      options={optionsOf({
        'gpt-image-1': t('openAIImages.fixedSizes'),
        'gpt-image-2': t('openAIImages.flexibleSizes'),
      })}
      {...template}
    />
  )
}
