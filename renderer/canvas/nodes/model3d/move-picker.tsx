import { useState } from 'react'
import { MAX_ANIMATION_ACTIONS } from '#shared/media/generation-config.ts'
import type { Model3DCatalogEntry, Model3DRig } from '#shared/media/model3d/model3d-catalog.ts'
import type { AnimationAction } from '#shared/media/model3d/model3d-operations.ts'
import { listModel3DAnimations } from '../../../client/requests/media-models.ts'
import { useRead } from '../../../client/use-read.ts'
import { t, translateWithElements } from '../../../i18n/translate.ts'
import { CheckIcon, CloseIcon, SpinnerIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { FilterChips } from '../../../ui/kit/choices.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { SearchInput } from '../../../ui/kit/fields.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import { manageModelsEntry } from '../media/chips.tsx'
import './model3d.css'
import './texts.ts'

type MoveId = AnimationAction['id']

interface AnimationMovePickerProps {
  model: Model3DCatalogEntry | undefined
  options: Model3DRig | undefined
  /** In the order in which they were chosen. */
  selectedIds: MoveId[]
  onChange: (ids: MoveId[]) => void
  onClose: () => void
}

export function AnimationMovePicker({
  model,
  options,
  selectedIds,
  onChange,
  onClose,
}: AnimationMovePickerProps) {
  const [search, setSearch] = useState('')
  const [category, setCategory] = useState('')
  const key = ['moves', model?.provider, model?.id, options?.rigModel, options?.rigType]
  const library = useRead(key, () => listModel3DAnimations(model, options), { enabled: model !== undefined })
  const moves = library.data ?? []
  const categories = [...new Set(moves.map((move) => move.category))]
  const query = search.trim().toLowerCase()
  const shown = moves.filter(
    (move) =>
      (!category || move.category === category) &&
      `${move.name} ${move.subCategory}`.toLowerCase().includes(query),
  )
  const hasPreviews = moves.some(({ previewUrl }) => previewUrl)
  const toggle = (id: MoveId) =>
    onChange(selectedIds.includes(id) ? selectedIds.filter((each) => each !== id) : [...selectedIds, id])

  const state = () => {
    if (!model) return <SetUpProvider />
    if (library.loading)
      return (
        <>
          <SpinnerIcon />
          {t('assetCanvas.loadingMoves')}
        </>
      )
    if (library.error)
      return (
        <>
          {t('assetCanvas.movesFailed')}
          <Button onClick={library.reload}>{t('common.tryAgain')}</Button>
        </>
      )
    return t('assetCanvas.noMovesMatch')
  }
  return (
    <Dialog
      open
      size="lg"
      className="move-picker nokey"
      title={t('assetCanvas.chooseMoves')}
      closeLabel={t('assetCanvas.closePicker')}
      onClose={onClose}
      footer={
        <>
          <ChosenMoves ids={selectedIds} moves={moves} onRemove={toggle} />
          <Button variant="primary" onClick={onClose}>
            {t('common.done')}
          </Button>
        </>
      }
    >
      <SearchInput
        initialFocus
        value={search}
        placeholder={t('assetCanvas.searchMoves')}
        onChange={setSearch}
      />
      {(categories.length > 1 || category) && (
        <FilterChips
          label={t('assetCanvas.moveCategory')}
          options={[
            { value: '', label: t('common.all') },
            ...categories.map((value) => ({ value, label: moveLabel(value) })),
          ]}
          value={[category]}
          onChange={(pressed) => setCategory(pressed.at(-1) ?? '')}
        />
      )}
      {moves.length > 0 && !hasPreviews && (
        <p className="canvas-composer-note">
          {t('assetCanvas.noPreviews', { provider: model?.providerName || t('assetCanvas.thisProvider') })}
        </p>
      )}
      {shown.length === 0 ? (
        <div className="move-picker-state" role="status">
          {state()}
        </div>
      ) : (
        <div className={classes('move-picker-moves', !hasPreviews && 'is-list')}>
          {shown.map((move) => (
            <MoveButton
              key={move.id}
              move={move}
              selectedIds={selectedIds}
              onToggle={() => toggle(move.id)}
            />
          ))}
        </div>
      )}
    </Dialog>
  )
}

function SetUpProvider() {
  const { label, onSelect } = manageModelsEntry('3d')
  return translateWithElements('assetCanvas.setupProvider', {
    link: <Button onClick={onSelect}>{label}</Button>,
  })
}

function MoveButton({
  move,
  selectedIds,
  onToggle,
}: {
  move: AnimationAction
  selectedIds: MoveId[]
  onToggle: () => void
}) {
  const isChosen = selectedIds.includes(move.id)
  return (
    <button
      type="button"
      className={classes('move-picker-move', move.previewUrl && 'has-preview')}
      title={`${move.name} · ${moveLabel(move.subCategory)}`}
      aria-pressed={isChosen}
      disabled={!isChosen && selectedIds.length >= MAX_ANIMATION_ACTIONS}
      onClick={onToggle}
    >
      {move.previewUrl && <img src={move.previewUrl} alt="" loading="lazy" draggable={false} />}
      <span className="move-picker-mark">{isChosen && <CheckIcon size="xs" />}</span>
      <span className="move-picker-name">{move.name}</span>
    </button>
  )
}

function ChosenMoves({
  ids,
  moves,
  onRemove,
}: {
  ids: MoveId[]
  moves: AnimationAction[]
  onRemove: (id: MoveId) => void
}) {
  return (
    <div className="move-picker-chosen">
      <strong role="status">
        {t('assetCanvas.animationSelection', { count: ids.length, max: MAX_ANIMATION_ACTIONS })}
      </strong>
      {ids.length === 0 && t('assetCanvas.noMovesSelected')}
      {ids.map((id) => {
        const name = moves.find((move) => move.id === id)?.name ?? t('assetCanvas.moveId', { id })
        const remove = t('assetCanvas.removeMove', { name })
        return (
          <button
            key={id}
            type="button"
            className="canvas-chip"
            title={remove}
            aria-label={remove}
            onClick={() => onRemove(id)}
          >
            <span>{name}</span>
            <CloseIcon size="xs" />
          </button>
        )
      })}
    </div>
  )
}

/** "AttackingwithWeapon" as "Attacking With Weapon". */
export function moveLabel(name: string): string {
  return name.replace(/([a-z])with([A-Z])/g, '$1With$2').replace(/([a-z])([A-Z])/g, '$1 $2')
}
