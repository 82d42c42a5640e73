import { memo, useState } from 'react'
import type { NativeTask } from '#shared/agent/native-activity.ts'
import { t } from '../../../i18n/translate.ts'
import {
  AlertIcon,
  CheckCircleIcon,
  ChevronDownIcon,
  ChevronRightIcon,
  CloseIcon,
  SpinnerIcon,
  StopIcon,
  TerminalIcon,
} from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import '../texts.ts'
import './message-queue.css'

interface NativeTaskListProps {
  tasks: readonly NativeTask[]
  /** A turn is running. */
  running: boolean
  disabled: boolean
  onCancel: (taskId: string) => Promise<unknown>
}

/** An outside coding agent's background tasks. Tasks that finished earlier are hidden when a new turn begins. */
export function NativeTaskList({ tasks, running, disabled, onCancel }: NativeTaskListProps) {
  const [state, setState] = useState({ running, isExpanded: false, hidden: new Set<string>() })
  const active = tasks.filter(({ status }) => status === 'running')
  const finished = tasks.filter(({ status }) => status !== 'running')
  if (running !== state.running) {
    setState(
      running
        ? { running, isExpanded: false, hidden: new Set(finished.map(({ id }) => id)) }
        : { ...state, running },
    )
  } else if (active.some(({ id }) => state.hidden.has(id))) {
    setState({ ...state, hidden: state.hidden.difference(new Set(active.map(({ id }) => id))) })
  }

  const visible = finished.filter(({ id }) => !state.hidden.has(id))
  if (active.length + visible.length === 0) return null
  const row = (task: NativeTask) => (
    <NativeTaskRow key={task.id} task={task} disabled={disabled} onCancel={onCancel} />
  )
  return (
    <div className="message-queue native-tasks" role="group" aria-label={t('nativeActivity.title')}>
      {active.map(row)}
      {visible.length > 0 && (
        <button
          type="button"
          className="message-queue-row native-tasks-toggle"
          aria-expanded={state.isExpanded}
          onClick={() => setState({ ...state, isExpanded: !state.isExpanded })}
        >
          {state.isExpanded ? <ChevronDownIcon size="sm" /> : <ChevronRightIcon size="sm" />}
          {t('nativeActivity.finishedCount', { count: visible.length })}
        </button>
      )}
      {state.isExpanded && visible.map(row)}
    </div>
  )
}

interface NativeTaskRowProps {
  task: NativeTask
  disabled: boolean
  onCancel: (taskId: string) => Promise<unknown>
}

const NativeTaskRow = memo(function NativeTaskRow({ task, disabled, onCancel }: NativeTaskRowProps) {
  const { id, kind, title, description, output, canCancel } = task
  const [isStopping, setStopping] = useState(false)
  const [isOutputShown, setOutputShown] = useState(false)
  const status = task.status === 'running' && (task.stopping || isStopping) ? 'stopping' : task.status
  const kindLabel = t(`nativeActivity.${kind}`)
  const details = [title && kindLabel, description].filter(Boolean).join('\n')
  const stop = async () => {
    setStopping(true)
    await onCancel(id).catch(() => undefined) // the service reports the task's state
    setStopping(false)
  }
  return (
    <>
      <div className={`message-queue-row native-task is-${status}`}>
        <NativeTaskStateIcon status={status} />
        <span className="message-queue-text" title={details || undefined}>
          {title || kindLabel}
        </span>
        {status !== 'running' && <small>{t(`nativeActivity.status.${status}`)}</small>}
        {output && (
          <IconButton
            size="sm"
            label={t('nativeActivity.output')}
            aria-expanded={isOutputShown}
            onClick={() => setOutputShown(!isOutputShown)}
          >
            <TerminalIcon size="sm" />
          </IconButton>
        )}
        {task.status === 'running' && canCancel && (
          <IconButton
            size="sm"
            label={t('nativeActivity.stop')}
            disabled={disabled || status === 'stopping'}
            onClick={() => void stop()}
          >
            <StopIcon size="sm" />
          </IconButton>
        )}
      </div>
      {output && isOutputShown && <pre className="native-task-output">{output}</pre>}
    </>
  )
})

function NativeTaskStateIcon({ status }: { status: NativeTask['status'] | 'stopping' }) {
  if (status === 'running' || status === 'stopping') return <SpinnerIcon size="sm" />
  if (status === 'completed') return <CheckCircleIcon size="sm" />
  return status === 'cancelled' ? <CloseIcon size="sm" /> : <AlertIcon size="sm" />
}
