/*
 * Shows a project's tunable values as sliders and switches, and passes each movement to a store
 * that sends it on as a draft. The store belongs to one project and is the source of what is
 * drawn: the panel subscribes to it, derives the rows from its view and draws them again after
 * each update. State enters the store from a read, which is repeated when the project's files may
 * have changed, and from announced events. Where the tuning file is missing, broken or not
 * connected to the game, the panel offers a button that hands a matching prompt to the chat.
 */
import { useEffect, useMemo, useSyncExternalStore, type ReactNode } from 'react'
import type { GameTuningState, GameTuningValue } from '#shared/preview/game-tuning.ts'
import { undoPluginChange } from '../../../client/requests/plugin-pages.ts'
import { getTuning, saveTuning, saveTuningDraft } from '../../../client/requests/preview.ts'
import { t } from '../../../i18n/translate.ts'
import { UndoIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { Slider, Switch } from '../../../ui/kit/choices.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { Alert, EmptyState } from '../../../ui/kit/messages.tsx'
import { GameDrawer } from '../game-drawer.tsx'
import './game-tuning-panel.css'
import './texts.ts'
import {
  TUNING_ADD_MORE_PROMPT,
  TUNING_CONNECT_PROMPT,
  TUNING_SET_UP_PROMPT,
  tuningFixPrompt,
} from './tuning-prompts.ts'
import { tuningRows, TuningStore, type TuningRow } from './tuning-store.ts'

interface GameTuningPanelProps {
  projectId: string
  /**
   * Decides whether the connection to the game is reported at all. Without a running preview the
   * panel asks the person to start the game instead.
   */
  previewReady: boolean
  /** The latest state from the service's events. */
  announced?: GameTuningState
  /** Changes whenever the project's files may have changed. */
  revision: number
  /** Puts a text into the chat's composer. */
  onAskAgent: (text: string) => void
  onClose: () => void
}

/** Changes the game's values while it runs. */
export function GameTuningPanel(props: GameTuningPanelProps) {
  const { projectId, previewReady, announced, revision, onAskAgent, onClose } = props
  // One store for each project id. Another id gives a new store with an empty view, so the drafts
  // of one project can't show up under another.
  const store = useMemo(
    () =>
      new TuningStore({
        read: () => getTuning(projectId),
        draft: (values) => saveTuningDraft(projectId, values),
        save: () => saveTuning(projectId),
        undo: (changeId) => undoPluginChange(projectId, changeId),
      }),
    [projectId],
  )
  // React compares snapshots by identity, which works because the store returns the same object
  // until something changes. Both functions are arrow fields of the store, so they can be passed
  // without binding.
  const view = useSyncExternalStore(store.subscribe, store.getSnapshot)
  // load returns a function that discards its answer, and React runs it as the cleanup. A new
  // revision or store therefore makes the read before it harmless, however late it arrives.
  useEffect(() => store.load(), [store, revision])
  // Events and reads may arrive in any order; receive compares their sequence numbers, so this
  // effect needn't.
  useEffect(() => announced && store.receive(announced), [store, announced])

  const { state, error } = view
  // Empty before the first state arrives as well as for a broken file, so the empty message below
  // also checks that there is a state without an error.
  const rows = tuningRows(view)
  // The label is both the text key under gameTuning and the name of the action. The button only
  // offers the prompt to onAskAgent. A primary one is drawn in the middle size, the others small.
  const ask = (label: string, prompt: string, variant?: 'primary' | 'ghost') => (
    <Button size={variant === 'primary' ? 'md' : 'sm'} variant={variant} onClick={() => onAskAgent(prompt)}>
      {t(`gameTuning.${label}`)}
    </Button>
  )
  // A failed request and a broken tuning file are separate errors and can show together. A failed
  // request leaves the rows in place, while a broken file yields none and so hides the sliders and
  // the footer.
  return (
    <GameDrawer
      className="game-tuning"
      title={t('gameTuning.title')}
      closeLabel={t('gameTuning.close')}
      onClose={onClose}
    >
      {error && <Alert tone="danger" title={error} />}
      {state?.error && (
        <Alert
          tone="danger"
          title={t('gameTuning.invalidTitle', { file: state.file ?? 'tuning.json' })}
          action={ask('fix', tuningFixPrompt(state.file ?? 'tuning.json', state.error))}
        >
          {state.error}
        </Alert>
      )}
      {state && !state.error && rows.length === 0 && (
        <EmptyState
          fill
          title={t('gameTuning.emptyTitle')}
          description={t('gameTuning.empty')}
          action={ask('setUp', TUNING_SET_UP_PROMPT, 'primary')}
        />
      )}
      {rows.length > 0 && (
        <>
          <p className="game-tuning-intro">{t('gameTuning.intro')}</p>
          {!previewReady ? (
            <p className="game-tuning-connection">{t('gameTuning.notRunning')}</p>
          ) : state?.connected ? (
            <p className="game-tuning-connection is-connected" role="status">
              {t('gameTuning.connected')}
            </p>
          ) : (
            <Alert title={t('gameTuning.notConnectedTitle')} action={ask('connect', TUNING_CONNECT_PROMPT)}>
              {t('gameTuning.notConnected')}
            </Alert>
          )}
          <div className="game-tuning-values">
            {rows.map((row) => (
              <TuningValueRow
                key={row.item.id}
                row={row}
                onChange={(value) => store.change(row.item.id, value)}
              />
            ))}
          </div>
          <TuningFooter store={store} rows={rows}>
            {ask('addMore', TUNING_ADD_MORE_PROMPT, 'ghost')}
          </TuningFooter>
        </>
      )}
    </GameDrawer>
  )
}

interface TuningValueRowProps {
  row: TuningRow
  /**
   * Null asks for the saved value again; the reset button sends it.
   */
  onChange: (value: GameTuningValue | null) => void
}

/**
 * An item with a "min" is a number and gets a slider, any other is a toggle. Without a step, a
 * hundredth of the range is used: 100 to 800 gives steps of 7. The format rounds to four decimals
 * and drops trailing zeros, so 0.30000000000000004 reads 0.3.
 */
function TuningValueRow({ row: { item, value, isChanged }, onChange }: TuningValueRowProps) {
  const { id, label } = item
  return (
    <div className={classes('game-tuning-value', isChanged && 'is-changed')}>
      <span className="game-tuning-label" title={`${label} (${id})`}>
        {label}
      </span>
      {isChanged && (
        <IconButton size="sm" label={t('gameTuning.resetValue', { label })} onClick={() => onChange(null)}>
          <UndoIcon size="sm" />
        </IconButton>
      )}
      {'min' in item ? (
        <Slider
          label={label}
          min={item.min}
          max={item.max}
          step={item.step ?? (item.max - item.min) / 100}
          value={Number(value)}
          format={(number) => String(Number(number.toFixed(4)))}
          onChange={onChange}
        />
      ) : (
        <Switch size="sm" label={label} checked={value === true} onChange={onChange} />
      )}
    </div>
  )
}

interface TuningFooterProps {
  store: TuningStore
  rows: readonly TuningRow[]
  children: ReactNode
}

function TuningFooter({ store, rows, children }: TuningFooterProps) {
  // Read straight from the store and not subscribed to. That is enough because the panel is
  // subscribed and draws this footer again on each change.
  const { isBusy, note } = store.getSnapshot()
  const count = rows.filter(({ isChanged }) => isChanged).length
  // Also narrows the note to its object form, which the next line relies on.
  const isSaved = note !== undefined && note !== 'undone'
  // A save can come back without a change id, and then no undo button is offered.
  const changeId = isSaved ? note.changeId : undefined
  // The note about a save or an undo comes before the count of changes. Moving a value clears the
  // note in the store, so the count takes its place again. Saving and reverting need at least one
  // changed row.
  return (
    <footer>
      <div className="game-tuning-note" role="status">
        {isSaved && t('gameTuning.saved', { file: note.saved })}
        {changeId && (
          <Button size="sm" variant="ghost" disabled={isBusy} onClick={() => void store.undo(changeId)}>
            {t('gameTuning.undo')}
          </Button>
        )}
        {note === 'undone' && t('gameTuning.undone')}
        {!note && count > 0 && t('gameTuning.changed', { count })}
      </div>
      <Button size="sm" variant="primary" disabled={isBusy || count === 0} onClick={() => void store.save()}>
        {t('gameTuning.save')}
      </Button>
      <Button size="sm" disabled={isBusy || count === 0} onClick={() => store.revert()}>
        {t('gameTuning.revert')}
      </Button>
      {children}
    </footer>
  )
}
