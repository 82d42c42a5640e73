/*
 * Runs a chosen part of the draft with JSON typed by the user, then shows its result, its log and
 * the files it changed. A run goes through one action: the input is parsed, the code is run, and
 * afterwards the project's changes are searched for one made by this run. Undo uses the same
 * action under another name, so the two can be told apart in the footer while sharing the busy
 * flag and the error line. Stopping is a separate request that runs beside the action.
 */
import { useEffect, useRef, useState } from 'react'
import type { DraftRunOutcome } from '#shared/plugins/builder/draft.ts'
import { draftPlugin } from '#shared/plugins/builder/plugin-setup.ts'
import type { ListedPluginChange } from '#shared/plugins/pages/files-api.ts'
import { runPluginDraft, stopPluginDraft } from '../../../client/requests/plugin-builder.ts'
import { listPluginChanges, undoPluginChange } from '../../../client/requests/plugin-pages.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { PlayIcon, StopIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Field, TextArea } from '../../../ui/kit/fields.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import { defaultRunInput } from './default-run-input.ts'
import type { RunChoice } from './draft-runs.tsx'
import '../../../project/composer/texts.ts'
import '../../../project/plugins/commands/texts.ts'
import '../../../project/work/texts.ts'
import './texts.ts'
import type { Builder } from './use-builder.ts'

interface DraftRunDialogProps {
  builder: Builder
  choice: RunChoice
  onClose: () => void
}

/** Runs one part of the draft's code. What it changed in the playground can be undone here. */
export function DraftRunDialog({ builder, choice, onClose }: DraftRunDialogProps) {
  const { kind, title, target, takesInput } = choice
  // Computed once, when the dialog mounts. A different choice passed later wouldn't replace the
  // text, so each choice needs its own mount.
  const [input, setInput] = useState(() => JSON.stringify(defaultRunInput(choice.input), null, 2))
  const [outcome, setOutcome] = useState<DraftRunOutcome>()
  const [change, setChange] = useState<ListedPluginChange>()
  const action = useAction()
  // Remembers that the user asked for the stop, so that a run ending without success is reported
  // as stopped rather than failed.
  const [isStopped, setStopped] = useState(false)
  const leaving = useRef<AbortController>(undefined)
  useEffect(() => {
    // Created in the effect, not during render, so a repeated mount gets a fresh controller. One
    // that was already aborted would cancel the next run straight away.
    const controller = new AbortController()
    leaving.current = controller
    return () => controller.abort() // no message reaches the agent while the code runs
  }, [])

  const run = () =>
    action.run(async () => {
      // Clearing first keeps an earlier run's result and undo button from standing beside the new
      // run, also when parsing the input throws.
      setOutcome(undefined)
      setChange(undefined)
      setStopped(false)
      const value = takesInput ? parseInput(input) : undefined
      // Taken before the code starts, so that a change made in its first moments isn't missed. The
      // comparison relies on this clock agreeing with the one that stamps changes.
      const started = Date.now()
      setOutcome(await runPluginDraft(builder.sessionId, target, value, leaving.current!.signal))
      // The outcome is already set by now, so if listing the changes fails, the result of the run
      // stays visible.
      setChange(await changeSince(builder, started))
    }, 'run')
  // This doesn't end the action: the stop button stays until runPluginDraft settles. If the stop
  // request fails, the flag is taken back, so a later failure is shown as one.
  const stop = () => {
    setStopped(true)
    stopPluginDraft(builder.sessionId).catch(() => setStopped(false))
  }
  // The reply is spread over the known change, so fields it doesn't contain keep their values and
  // the row can switch to its undone text.
  const undo = (id: string) =>
    action.run(
      async () => setChange({ ...change!, ...(await undoPluginChange(builder.projectId!, id)) }),
      'undo',
    )
  return (
    <Dialog
      open
      className="draft-run"
      title={t('pluginBuilder.runNamed', { name: title })}
      description={t('pluginBuilder.runDescription')}
      onClose={onClose}
      footer={
        <>
          <Button variant="ghost" onClick={onClose}>
            {t('common.close')}
          </Button>
          {action.running === 'run' ? (
            <Button icon={isStopped ? <Spinner size={14} /> : <StopIcon size="sm" />} onClick={stop}>
              {t('composer.stop')}
            </Button>
          ) : (
            <Button
              variant="primary"
              icon={<PlayIcon size="sm" />}
              disabled={action.busy}
              onClick={() => void run()}
            >
              {t('pluginBuilder.run')}
            </Button>
          )}
        </>
      }
    >
      {takesInput && (
        <Field label={t(kind === 'hook' ? 'pluginBuilder.hookEvent' : 'pluginBuilder.input')}>
          {(control) => (
            <TextArea
              {...control}
              rows={6}
              spellCheck={false}
              data-modal-initial-focus
              value={input}
              onChange={({ target: { value } }) => setInput(value)}
            />
          )}
        </Field>
      )}
      {action.error && <Alert tone="danger" title={action.error} />}
      {outcome && <RunOutcome outcome={outcome} isStopped={isStopped} />}
      {change && change.changed.length > 0 && (
        <div className="draft-run-change" role="status">
          <span>{t('pluginChanges.files', { count: change.changed.length })}</span>
          {change.undone ? (
            <span>{t('pluginChanges.undone')}</span>
          ) : (
            <Button size="sm" disabled={action.busy} onClick={() => void undo(change.id)}>
              {t('pluginChanges.undo')}
            </Button>
          )}
        </div>
      )}
    </Dialog>
  )
}

/**
 * Success is tested before isStopped, so a run that finished just before the stop still shows its
 * result. A missing result becomes null, because JSON.stringify returns undefined for undefined
 * instead of text.
 */
function RunOutcome({ outcome, isStopped }: { outcome: DraftRunOutcome; isStopped: boolean }) {
  return (
    <>
      {outcome.ok ? (
        <Output label={t('pluginBuilder.result')} text={JSON.stringify(outcome.result ?? null, null, 2)} />
      ) : isStopped ? (
        <Alert title={t('timeline.stopped')} />
      ) : (
        <Alert tone="danger" title={outcome.error || t('pluginBuilder.runFailed')} />
      )}
      {outcome.log.length > 0 && (
        <Output
          label={t('pluginBuilder.runLog')}
          text={outcome.log.map(({ level, text }) => `${level}: ${text}`).join('\n')}
        />
      )}
    </>
  )
}

function Output({ label, text }: { label: string; text: string }) {
  return (
    <section className="ui-field" aria-label={label}>
      <span className="ui-field-label">{label}</span>
      {/* A long text scrolls, which the keyboard must be able to do too. */}
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex */}
      <pre className="draft-run-output" tabIndex={0}>
        {text}
      </pre>
    </section>
  )
}

/**
 * Called before the run is requested, so invalid text sends nothing. Empty text is invalid as
 * well, while any JSON value passes, a bare 3 included.
 */
function parseInput(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new Error(t('pluginBuilder.inputNotJson'), { cause })
  }
}

/** Finds a run's change by time, since the outcome of a failed run doesn't name it. */
async function changeSince({ projectId, sessionId }: Builder, started: number) {
  const changes = await listPluginChanges(projectId!)
  // With a start at 1000 ms, a change of this draft at 1200 matches and one at 900 doesn't. The
  // first match in list order is taken; a run that changed nothing gives undefined, and the dialog
  // shows no undo row.
  return changes.find(({ plugin, at }) => plugin === draftPlugin(sessionId) && Date.parse(at) >= started)
}
