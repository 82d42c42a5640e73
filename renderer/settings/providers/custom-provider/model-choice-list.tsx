/*
 * Renders the step in which models are picked: the listing's warnings, a search field for longer
 * lists, a checkbox for each row and a field for adding an id by hand. Rows, search text and typed
 * id live in the `provider` object from the hook, not here. Edits go out through its setters and
 * `toggle`, and the next render shows the result. Filtering is for display alone, so a row that
 * the search hides keeps its state and is still submitted.
 */
import { useEffect, useId, type RefObject } from 'react'
import '../../../widgets/models/texts.ts'
import { modelUsageList } from '#shared/models/custom-models/index.ts'
import { t } from '../../../i18n/translate.ts'
import { isComposingKey } from '../../../ui/behavior/key-presses.ts'
import { useIncrementalList } from '../../../ui/behavior/use-incremental-list.tsx'
import { PlusIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Checkbox } from '../../../ui/kit/choices.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { SearchInput, TextInput } from '../../../ui/kit/fields.tsx'
import { Fieldset } from '../../../ui/kit/fieldset.tsx'
import { ROWS_WITHOUT_SEARCH, usageLabels, type ModelRow } from './model-rows.ts'
import type { CustomProvider } from './use-custom-provider.ts'
import './texts.ts'

interface ModelChoiceListProps {
  provider: CustomProvider
  idField: RefObject<HTMLInputElement | null>
}

/** The models that the service lists, and those that the person names. */
export function ModelChoiceList({ provider, idField }: ModelChoiceListProps) {
  const { rows, listing, search, saving, typedId } = provider
  const wanted = search.trim().toLowerCase()
  // Id and name are joined, so one search covers both. An empty search matches every row, because
  // each string includes the empty string.
  const shown = rows.filter(({ model }) => `${model.id} ${model.name}`.toLowerCase().includes(wanted))
  const { limit, next } = useIncrementalList(shown.length)
  const searchId = useId()
  // Counts all rows rather than the shown ones, or the field would vanish while typing narrows the
  // list. With a threshold of 8, it appears from the ninth row.
  const hasSearch = rows.length > ROWS_WITHOUT_SEARCH
  // Without a search field the lookup finds nothing and this does nothing. An empty list focuses
  // the id field through `autoFocus` instead.
  useEffect(() => document.getElementById(searchId)?.focus(), [searchId])
  return (
    <Fieldset className="custom-provider-models" disabled={saving}>
      {listing?.warnings?.map((warning) => (
        <p key={warning} role="status">
          {warning}
        </p>
      ))}
      {listing?.truncated && (
        <p role="status">{t('customProvider.fetchedFirst', { count: listing.models.length })}</p>
      )}
      {hasSearch && (
        <SearchInput
          id={searchId}
          value={search}
          onChange={provider.setSearch}
          placeholder={t('models.search')}
          label={t('models.search')}
        />
      )}
      {rows.length > 0 && (
        <div className="custom-provider-rows" role="group" aria-label={t('customProvider.availableModels')}>
          {shown.slice(0, limit).map((row) => (
            <ModelChoice key={row.model.id} row={row} onToggle={() => provider.toggle(row.model.id)} />
          ))}
          {next}
          {shown.length === 0 && <p>{t('customProvider.noSearchMatch')}</p>}
        </div>
      )}
      <div className="custom-provider-add">
        <TextInput
          ref={idField}
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- there is nothing else to do in this step
          autoFocus={rows.length === 0}
          value={typedId}
          aria-label={t('models.modelId')}
          placeholder={idPlaceholder(provider)}
          maxLength={200}
          autoComplete="off"
          spellCheck={false}
          onChange={(event) => provider.setTypedId(event.target.value)}
          onKeyDown={(event) => {
            // Enter that confirms an input method's composition must not add a half-written id.
            // With a blank field this returns before `preventDefault`, so Enter keeps its default
            // and can submit the form.
            if (event.key !== 'Enter' || isComposingKey(event) || !typedId.trim()) return
            event.preventDefault() // it adds the model and doesn't send the form
            provider.addTyped()
          }}
        />
        <Button icon={<PlusIcon />} disabled={!typedId.trim()} onClick={() => provider.addTyped()}>
          {t('common.add')}
        </Button>
      </div>
    </Fieldset>
  )
}

function ModelChoice({ row: { model, enabled }, onToggle }: { row: ModelRow; onToggle: () => void }) {
  // Such a row can't be ticked here. Typing its id does turn it on, since `addModelRow` then lends
  // it the draft's use.
  const isWithoutUse = modelUsageList(model).length === 0
  const name = model.name || model.id
  // A model for language alone gets an empty note, because `usageLabels` leaves language out, and
  // then no note is rendered.
  const note = isWithoutUse ? t('customProvider.needsUse') : usageLabels(model).join(' · ')
  return (
    <div
      className={classes('custom-provider-row', isWithoutUse && 'is-muted')}
      title={isWithoutUse ? t('customProvider.needsUseHint') : undefined}
    >
      <Checkbox
        checked={enabled}
        disabled={isWithoutUse}
        onChange={onToggle}
        label={
          <>
            <strong>{name}</strong>
            {model.id !== name && <small>{model.id}</small>}
          </>
        }
      />
      {note && <small>{note}</small>}
    </div>
  )
}

function idPlaceholder({ rows, connection }: CustomProvider) {
  // Any row, listed or typed, takes precedence over the preset's example id.
  if (rows.length > 0) return t('customProvider.typeUnlisted')
  return connection.preset === 'ollama' ? 'qwen3:8b' : t('customProvider.modelIdPlaceholder')
}
