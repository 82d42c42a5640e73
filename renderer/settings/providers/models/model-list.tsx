import { useVirtualizer } from '@tanstack/react-virtual'
import { useEffect, useEffectEvent, useRef, useState, type ComponentProps, type ReactNode } from 'react'
import { getModels } from '../../../client/requests/models.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { ChevronDownIcon, PlusIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Checkbox } from '../../../ui/kit/choices.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { SearchInput } from '../../../ui/kit/fields.tsx'
import { Badge } from '../../../ui/kit/marks.tsx'
import './model-list.css'
import './texts.ts'
import '../texts.ts'
import '../../../widgets/models/texts.ts'

/** A longer list scrolls by itself and draws only the rows in view: a gateway lists thousands of models. */
const MAX_UNSCROLLED_ROWS = 20
const ROW_HEIGHT = 40

interface ModelListProps<Model> {
  label: string
  models: readonly Model[]
  /** Models that are switched off, folded away after the others. */
  hidden?: { models: readonly Model[]; open: boolean; onOpenChange: (open: boolean) => void }
  keyOf: (model: Model) => string
  row: (model: Model) => ReactNode
  /** Shown while `models` is empty. */
  empty?: string
  busy?: boolean
}

/** The rows of every list of models on the providers' pages. */
export function ModelList<Model>({ label, models, hidden, keyOf, row, empty, busy }: ModelListProps<Model>) {
  const listed = hidden?.open ? [...models, ...hidden.models] : models
  const isLong = listed.length > MAX_UNSCROLLED_ROWS
  return (
    <>
      {models.length === 0 && !hidden?.models.length && empty && <p className="model-list-empty">{empty}</p>}
      {isLong ? (
        <ScrollingRows
          {...{ label, keyOf, row, busy }}
          models={listed}
          startAt={hidden?.open ? models.length : undefined}
        />
      ) : (
        listed.length > 0 && (
          <div className="model-list" role="group" aria-label={label} aria-busy={busy}>
            {listed.map((model) => (
              <div key={keyOf(model)}>{row(model)}</div>
            ))}
          </div>
        )
      )}
      {hidden && hidden.models.length > 0 && (
        <button
          type="button"
          className="provider-fold model-list-fold"
          aria-expanded={hidden.open}
          onClick={() => hidden.onOpenChange(!hidden.open)}
        >
          {t('models.hiddenCount', { count: hidden.models.length })}
          <ChevronDownIcon size="sm" />
        </button>
      )}
    </>
  )
}

/** Scrolls to `startAt` when it gets one, so that rows that were just unfolded are seen. */
function ScrollingRows<Model>({
  label,
  models,
  keyOf,
  row,
  busy,
  startAt,
}: ModelListProps<Model> & { startAt: number | undefined }) {
  const scroller = useRef<HTMLDivElement>(null)
  // oxlint-disable-next-line react/incompatible-library -- nothing of it is handed to a memoized component
  const virtualizer = useVirtualizer({
    count: models.length,
    getScrollElement: () => scroller.current,
    getItemKey: (index) => keyOf(models[index]!),
    estimateSize: () => ROW_HEIGHT,
    overscan: 6,
  })
  const isUnfolded = startAt !== undefined
  const reveal = useEffectEvent(() =>
    virtualizer.scrollToIndex(Math.max(0, startAt! - 2), { align: 'start' }),
  )
  useEffect(() => {
    if (isUnfolded) reveal()
  }, [isUnfolded])

  const items = virtualizer.getVirtualItems()
  return (
    <div
      ref={scroller}
      className="model-list is-long"
      role="group"
      aria-label={label}
      aria-busy={busy}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the keyboard must be able to scroll it
      tabIndex={0}
    >
      <div style={{ height: virtualizer.getTotalSize(), paddingBlockStart: items[0]?.start }}>
        {items.map(({ key, index }) => (
          <div key={key} ref={virtualizer.measureElement} data-index={index}>
            {row(models[index]!)}
          </div>
        ))}
      </div>
    </div>
  )
}

interface ModelRowProps {
  id: string
  name: string
  /** A second line, in place of the id beside the name. */
  detail?: string
  isDefault?: boolean
  muted?: boolean
  /** Its checkbox. */
  choice?: Pick<ComponentProps<typeof Checkbox>, 'checked' | 'disabled' | 'busy' | 'onChange'>
  /** Badges and buttons. */
  children?: ReactNode
}

export function ModelRow({ id, name, detail, isDefault, muted, choice, children }: ModelRowProps) {
  const text = (
    <span className={classes('model-list-text', detail && 'has-detail')}>
      <strong title={name}>{name}</strong>
      {isDefault && <Badge tone="outline">{t('models.default')}</Badge>}
      {(detail || id !== name) && <small title={detail ?? id}>{detail ?? id}</small>}
    </span>
  )
  return (
    <div className={classes('model-list-row', muted && 'is-muted')}>
      {choice ? (
        <Checkbox {...choice} accessibleName={t('providers.enableProvider', { name })} label={text} />
      ) : (
        text
      )}
      {children}
    </div>
  )
}

interface ModelSearchProps {
  value: string
  onChange: (search: string) => void
  label?: string
  /** Filters beside the field. */
  children?: ReactNode
}

export function ModelSearch({ value, onChange, label = t('models.search'), children }: ModelSearchProps) {
  return (
    <div className="model-list-bar provider-inline">
      <SearchInput size="sm" value={value} onChange={onChange} label={label} placeholder={label} />
      {children}
    </div>
  )
}

export function AddModelButton(props: ComponentProps<typeof Button>) {
  return (
    <Button size="sm" variant="ghost" icon={<PlusIcon size="sm" />} {...props}>
      {t('models.add')}
    </Button>
  )
}

export function matchesSearch(search: string, ...texts: string[]): boolean {
  return texts.join(' ').toLowerCase().includes(search.trim().toLowerCase())
}

/** Keeps a row in the section it was in before it was switched, so that it doesn't jump from under the pointer. */
export function usePinnedRows() {
  const [pinned, setPinned] = useState<ReadonlyMap<string, boolean>>(new Map())
  return {
    isShown: (key: string, on: boolean) => pinned.get(key) ?? on,
    pin: (key: string, on: boolean) => setPinned(new Map([[key, on], ...pinned])),
    clear: () => setPinned(new Map()),
  }
}

/** `undefined` also when it can't be read, which only costs a row its tag. */
export function useDefaultChatModel() {
  return (
    useRead(['default-chat-model'], async () => (await getModels()).defaultModel ?? null).data ?? undefined
  )
}

export function defaultFirst<Model>(models: readonly Model[], isDefault: (model: Model) => boolean): Model[] {
  return [...models.filter(isDefault), ...models.filter((model) => !isDefault(model))]
}
