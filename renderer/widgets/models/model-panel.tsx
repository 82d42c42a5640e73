import { useEffect, useId, useRef, useState, type KeyboardEvent } from 'react'
import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { isSameModel } from '#shared/models/model-ref.ts'
import { t } from '../../i18n/translate.ts'
import { settingsRoute } from '../../navigation/hash-routes.ts'
import { indexAfterKey } from '../../ui/behavior/arrow-keys.ts'
import { isComposingKey } from '../../ui/behavior/key-presses.ts'
import { ArrowLeftIcon, SearchIcon, SettingsIcon, ZapIcon } from '../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import { SegmentedControl } from '../../ui/kit/choices.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { useCloseOnMove } from '../../ui/overlays/use-close-on-move.ts'
import { ProviderMark } from '../providers/provider-mark.tsx'
import {
  groupModelsByProvider,
  reasoningLevelLabel,
  searchModels,
  type CatalogModel,
  type ModelGroup,
} from './catalog-model.ts'
import { chooseModel, currentAsRecent, recentRows, type CurrentModel } from './model-choice.ts'
import { ModelRows, RecentRows } from './model-rows.tsx'
import type { ModelSelectorProps } from './model-selector.tsx'
import { readRecentModels, rememberRecentModels, type RecentModel } from './recent-models.ts'
import './texts.ts'
import '../../navigation/texts.ts'

interface ModelPanelProps extends ModelSelectorProps {
  current: CurrentModel
  /** There is a model to choose. */
  isUsable: boolean
  statusText: string
  /** Closes the panel and gives the focus back. */
  onDone: () => void
}

interface View {
  /** All models, or those of one provider, were asked for. */
  listing: boolean
  provider?: string
  query: string
  active: number
}
/** A longer list keeps its height while a search shortens it. */
const SHORT_LIST = 10
const MAIN_VIEW: View = { listing: false, query: '', active: -1 }

export function openSettings(section: 'providers' | 'agents') {
  window.location.hash = settingsRoute(section)
}

/**
 * What the model selector shows while it is open: first the models used last, then the whole list. Until another model
 * was used, the whole list comes first.
 */
export function ModelPanel(props: ModelPanelProps) {
  const { models, current, isUsable, statusText, onDone, onFastModeChange } = props
  const allowFast = onFastModeChange !== undefined
  const listId = useId()
  const panel = useRef<HTMLDivElement>(null)
  const search = useRef<HTMLInputElement>(null)
  const [recent] = useState(readRecentModels)
  const [view, setView] = useState(MAIN_VIEW)
  useEffect(() => search.current!.focus(), [])
  useCloseOnMove(panel, onDone)

  const show = (next: Partial<View> = {}) => {
    setView({ ...MAIN_VIEW, ...next })
    search.current!.focus()
  }
  const isListing = view.listing || view.query !== ''
  const used = isUsable && !isListing ? recentRows(models, recent, current.value, allowFast) : []
  const groups = isUsable && used.length === 0 ? listedGroups(models, view) : []
  const listed = used.length > 0 ? used.map(({ model }) => model) : groups.flatMap((group) => group.models)
  const rowCount = used.length > 0 ? used.length + 1 : listed.length

  const choose = (model: CatalogModel) => {
    if (!isSameModel(model, current.value)) {
      const entry = recent.find((each) => isSameModel(each, model))
      const choice = chooseModel(model, entry, props.reasoningLevel, allowFast)
      const { reasoningLevel, rememberedLevel, fastMode } = choice
      rememberRecentModels([...currentAsRecent(current), asRecent(model, rememberedLevel, fastMode)])
      props.onChange(model, reasoningLevel, rememberedLevel, fastMode)
    }
    onDone()
  }
  const activate = (row: number) => {
    const model = listed[row]
    if (model) choose(model)
    else show({ listing: true })
  }
  const handleKey = (event: KeyboardEvent) => {
    if (isComposingKey(event)) return
    const active = indexAfterKey(event, view.active, rowCount, { wrap: true })
    if (active !== undefined) setView({ ...view, active })
    if (event.key === 'Enter') {
      event.preventDefault()
      event.stopPropagation()
      if (view.active >= 0) activate(view.active)
      else if (used.length > 0) show({ listing: true })
    }
    if (event.key === 'Backspace' && view.listing && view.query === '') {
      event.preventDefault()
      show()
    }
  }
  const leaveListing = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || isComposingKey(event) || !isListing) return
    event.preventDefault()
    event.stopPropagation() // only the next press closes the panel
    show()
  }
  const leaveFor = (section: 'providers' | 'agents') => {
    onDone()
    openSettings(section)
  }
  const list = {
    id: listId,
    active: view.active,
    onPoint: (active: number) => setView((before) => ({ ...before, active })),
  }
  return (
    <div
      ref={panel}
      className={classes('model-panel', isListing && models.length > SHORT_LIST && 'is-listing')}
      role="presentation"
      data-native-preview-overlay
      onKeyDown={leaveListing}
    >
      <div className="model-panel-head">
        {isListing && (
          <IconButton size="sm" label={t('modelSelector.back')} onClick={() => show()}>
            <ArrowLeftIcon size="sm" />
          </IconButton>
        )}
        <label className="model-panel-search">
          <SearchIcon size="sm" />
          <input
            ref={search}
            role="combobox"
            aria-label={t('models.search')}
            aria-expanded={rowCount > 0}
            aria-controls={rowCount > 0 ? listId : undefined}
            aria-activedescendant={view.active >= 0 ? `${listId}-${view.active}` : undefined}
            placeholder={t('models.search')}
            autoComplete="off"
            spellCheck={false}
            value={view.query}
            onChange={({ target }) =>
              setView({ ...view, query: target.value, active: target.value.trim() ? 0 : -1 })
            }
            onKeyDown={handleKey}
          />
        </label>
        <IconButton
          size="sm"
          label={t('modelSelector.manage')}
          onClick={() => leaveFor(isAgentRuntimeId(current.value?.provider) ? 'agents' : 'providers')}
        >
          <SettingsIcon size="sm" />
        </IconButton>
      </div>
      {!isListing && <ThinkingBar {...props} />}
      {isListing || groups.length > 0 ? (
        <>
          <ProviderTabs models={models} view={view} onShow={show} />
          <ModelRows
            {...list}
            groups={groups}
            headings={!view.provider || view.query !== ''}
            value={current.value}
            onChoose={choose}
            emptyText={isUsable && view.query ? t('modelSelector.noMatch') : statusText}
          />
        </>
      ) : (
        <>
          {isUsable && (
            <RecentRows {...list} rows={used} onChoose={choose} onShowAll={() => show({ listing: true })} />
          )}
          {!isUsable && (props.status ?? 'ready') === 'ready' && <SetupBox onOpen={leaveFor} />}
          {!isUsable && props.status !== undefined && props.status !== 'ready' && (
            <p className="ui-listbox-empty" role="status">
              {statusText}
            </p>
          )}
        </>
      )}
    </div>
  )
}

function listedGroups(models: readonly CatalogModel[], { query, provider }: View): ModelGroup[] {
  if (query.trim()) return groupModelsByProvider(searchModels(models, query))
  return groupModelsByProvider(provider ? models.filter((model) => model.provider === provider) : models)
}

function asRecent({ provider, id }: CatalogModel, level?: string, fastMode?: boolean): RecentModel {
  return { provider, id, ...(level && { level }), ...(fastMode && { fastMode }) }
}

interface ProviderTabsProps {
  models: readonly CatalogModel[]
  view: View
  onShow: (next: Partial<View>) => void
}

function ProviderTabs({ models, view, onShow }: ProviderTabsProps) {
  const groups = groupModelsByProvider(models)
  if (groups.length < 2) return null
  const isSearching = view.query !== ''
  return (
    <div
      className={classes('model-provider-tabs', isSearching && 'is-faded')}
      role="group"
      aria-label={t('modelSelector.providers')}
    >
      <button
        type="button"
        className={classes(!isSearching && !view.provider && 'is-selected')}
        aria-pressed={!isSearching && !view.provider}
        onClick={() => onShow({ listing: true })}
      >
        {t('modelSelector.allProviders')}
      </button>
      {groups.map(({ provider, providerName }) => {
        const isSelected = !isSearching && view.provider === provider
        return (
          <button
            key={provider}
            type="button"
            className={classes(isSelected && 'is-selected')}
            aria-label={providerName}
            aria-pressed={isSelected}
            title={providerName}
            onClick={() => onShow({ listing: true, provider })}
          >
            <ProviderMark provider={provider} name={providerName} />
            {isSelected && <span>{providerName}</span>}
          </button>
        )
      })}
    </div>
  )
}

function ThinkingBar({
  current,
  onReasoningChange,
  onNativeReasoningChange,
  onFastModeChange,
  onDone,
}: ModelPanelProps) {
  const { value, record, levels, level, hasLevels, offersFast, isFast } = current
  if (!hasLevels && !offersFast) return null

  const think = (next: string) => {
    if (next !== level) {
      rememberRecentModels(currentAsRecent({ ...current, level: next }))
      const ours = record?.reasoningLevels.find((each) => each === next)
      if (isAgentRuntimeId(value?.provider)) onNativeReasoningChange?.(next)
      else if (ours) onReasoningChange(ours)
    }
    onDone()
  }
  const hurry = () => {
    rememberRecentModels(currentAsRecent({ ...current, isFast: !isFast }))
    onFastModeChange!(!isFast)
    onDone()
  }
  return (
    <div className="model-thinking">
      <span>{hasLevels && t('modelSelector.thinking')}</span>
      {offersFast && (
        <IconButton size="sm" label={t('modelSelector.fastHint')} aria-pressed={isFast} onClick={hurry}>
          <ZapIcon size="sm" fill={isFast ? 'currentColor' : 'none'} />
        </IconButton>
      )}
      {hasLevels && (
        <SegmentedControl
          size="sm"
          label={t('modelSelector.thinking')}
          value={level}
          options={levels.map((each) => ({ value: each, label: reasoningLevelLabel(each) }))}
          onChange={think}
        />
      )}
    </div>
  )
}

function SetupBox({ onOpen }: { onOpen: (section: 'providers' | 'agents') => void }) {
  return (
    <div className="model-setup">
      <p>{t('modelSelector.setup')}</p>
      {(['providers', 'agents'] as const).map((section) => (
        <Button key={section} size="sm" onClick={() => onOpen(section)}>
          {t(`settings.nav.${section}`)}
        </Button>
      ))}
    </div>
  )
}
