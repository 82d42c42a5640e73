import { type ReactNode } from 'react'
import { isSameModel, type ModelRef } from '#shared/models/model-ref.ts'
import { t } from '../../i18n/translate.ts'
import { useActiveOptionInView } from '../../ui/behavior/arrow-keys.ts'
import { ArrowRightIcon, CheckIcon, ZapIcon } from '../../ui/icons/icon-set.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { ProviderMark } from '../providers/provider-mark.tsx'
import { modelLabel, reasoningLevelLabel, type CatalogModel, type ModelGroup } from './catalog-model.ts'
import type { RecentRow } from './model-choice.ts'
import './texts.ts'

interface RowsProps {
  id: string
  active: number
  onPoint: (row: number) => void
  onChoose: (model: CatalogModel) => void
}

interface ModelRowsProps extends RowsProps {
  groups: readonly ModelGroup[]
  headings: boolean
  value: ModelRef | undefined
  emptyText: string
}

/** All models by provider. */
export function ModelRows({ groups, headings, value, emptyText, onChoose, ...list }: ModelRowsProps) {
  const places = new Map(groups.flatMap(({ models }) => models).map((model, row) => [model, row]))
  if (groups.length === 0) {
    return (
      <p className="ui-listbox-empty" role="status">
        {emptyText}
      </p>
    )
  }
  return (
    <RowList {...list}>
      {groups.map(({ provider, providerName, models }) => (
        <div key={provider} role="group" aria-label={providerName}>
          {headings && (
            <div className="model-rows-heading" aria-hidden>
              <ProviderMark provider={provider} name={providerName} size={12} />
              {providerName}
            </div>
          )}
          {models.map((model) => {
            const { name, source } = modelLabel(model)
            const isChosen = isSameModel(model, value)
            return (
              <Row
                key={model.id}
                {...list}
                row={places.get(model)!}
                isChosen={isChosen}
                model={model}
                onChoose={onChoose}
              >
                <span className="model-row-name">{name}</span>
                {source && <small>{source}</small>}
                {isChosen && <CheckIcon size="sm" />}
              </Row>
            )
          })}
        </div>
      ))}
    </RowList>
  )
}

interface RecentRowsProps extends RowsProps {
  rows: readonly RecentRow[]
  onShowAll: () => void
}

/** The models used last, and the way to all others. */
export function RecentRows({ rows, onChoose, onShowAll, ...list }: RecentRowsProps) {
  return (
    <RowList {...list}>
      {rows.length > 0 && (
        <div role="group" aria-label={t('modelSelector.recent')}>
          <div className="model-rows-heading" aria-hidden>
            {t('modelSelector.recent')}
          </div>
          {rows.map(({ model, level, fast }, row) => (
            <Row key={`${model.provider}\n${model.id}`} {...list} row={row} model={model} onChoose={onChoose}>
              <ProviderMark provider={model.provider} name={model.providerName} />
              <span className="model-row-name">{modelLabel(model).name}</span>
              {fast && <ZapIcon size="xs" fill="currentColor" alt={t('modelSelector.fast')} />}
              {level && <small>{reasoningLevelLabel(level)}</small>}
            </Row>
          ))}
        </div>
      )}
      <Row {...list} row={rows.length} onChoose={onShowAll}>
        <span className="model-row-name">{t('modelSelector.allModels')}</span>
        <ArrowRightIcon size="sm" />
      </Row>
    </RowList>
  )
}

function RowList({ id, active, children }: Pick<RowsProps, 'id' | 'active'> & { children: ReactNode }) {
  useActiveOptionInView(id, active)
  return (
    <div id={id} className="model-rows" role="listbox" aria-label={t('models.title')}>
      {children}
    </div>
  )
}

type RowProps = Omit<RowsProps, 'onChoose'> & { row: number; isChosen?: boolean; children: ReactNode } & (
    | { model: CatalogModel; onChoose: (model: CatalogModel) => void }
    | { model?: undefined; onChoose: () => void }
  )

function Row({ id, active, onPoint, row, isChosen = false, children, ...choice }: RowProps) {
  return (
    <button
      type="button"
      id={`${id}-${row}`}
      role="option"
      className={classes('ui-option', row === active && 'is-active')}
      aria-selected={isChosen}
      tabIndex={-1}
      title={choice.model && `${choice.model.provider}/${choice.model.id}`}
      onPointerMove={() => row !== active && onPoint(row)}
      onClick={() => (choice.model ? choice.onChoose(choice.model) : choice.onChoose())}
    >
      {children}
    </button>
  )
}
