import { useEffect, useRef, useState, type ComponentType, type KeyboardEvent, type ReactNode } from 'react'
import { MAX_CANVAS_TITLE_LENGTH } from '#shared/canvas/canvas-limits.ts'
import { t } from '../../../i18n/translate.ts'
import { isComposingKey } from '../../../ui/behavior/key-presses.ts'
import { listenForPresses } from '../../../ui/behavior/pointer-presses.ts'
import {
  AlertIcon,
  ChevronLeftIcon,
  ChevronRightIcon,
  EditIcon,
  MaximizeIcon,
  RefreshIcon,
  ResetSizeIcon,
} from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import type { CommonViewData, NodeDetails, ResizeRuntime, RunState } from '../../model/node-views.ts'
import './chrome.css'
import './texts.ts'

interface NodeHeaderProps {
  icon: ComponentType<{ size: number }>
  /** The name of the node's type, shown until it has a title. */
  label: string
  details: NodeDetails
  /** Shown instead of the label. */
  titleEditor?: ReactNode
  trailing?: ReactNode
}

export function NodeHeader({ icon: Icon, label, details, titleEditor, trailing }: NodeHeaderProps) {
  const { title, description, rename, edit, byAgent, versions, status, stale } = details
  const name = title || label
  return (
    <header className="canvas-media-node-label canvas-node-label" title={description}>
      <Icon size={14} />
      {rename ? (
        <InlineRename name={name} placeholder={label} onFinish={rename} />
      ) : (
        (!title && titleEditor) || (
          <span className="canvas-node-title" title={title}>
            {name}
          </span>
        )
      )}
      {trailing && <span className="canvas-node-meta">{trailing}</span>}
      {byAgent && (
        <small className="canvas-node-agent" title={t('canvasNode.byAgentHint')}>
          {t('canvasNode.byAgent')}
        </small>
      )}
      {versions && <VersionStepper {...versions} />}
      {status && (
        <small
          role="status"
          className={classes('canvas-node-status', status.tone && `is-${status.tone}`)}
          title={status.detail}
        >
          {status.label}
        </small>
      )}
      {stale && (
        <button
          type="button"
          className="canvas-node-stale nodrag"
          title={t('assetCanvas.staleHint')}
          disabled={!stale.regenerate}
          onClick={stale.regenerate}
        >
          <RefreshIcon size="xs" />
          {t('assetCanvas.stale')}
        </button>
      )}
      {edit && !rename && (
        <IconButton
          size="sm"
          className="canvas-node-action canvas-node-rename-button nodrag"
          label={t('canvasNode.renameNode', { name })}
          title={t('common.rename')}
          onClick={edit}
        >
          <EditIcon size="xs" />
        </IconButton>
      )}
    </header>
  )
}

interface InlineRenameProps {
  name: string
  placeholder: string
  maxLength?: number
  /** Called without a name when it is unchanged. */
  onFinish: (name?: string) => void
}

export function InlineRename({
  name,
  placeholder,
  maxLength = MAX_CANVAS_TITLE_LENGTH,
  onFinish,
}: InlineRenameProps) {
  const input = useRef<HTMLInputElement>(null)
  const [start] = useState(name)
  useEffect(() => {
    // A frame later: the menu that started the renaming gives the focus back as it closes.
    const frame = requestAnimationFrame(() => {
      input.current!.focus({ preventScroll: true })
      input.current!.select()
    })
    return () => cancelAnimationFrame(frame)
  }, [])
  useEffect(() => {
    const field = input.current!
    const listening = new AbortController()
    // A pressed button takes no focus, but may take the node away.
    listenForPresses((target) => target === field || field.blur(), listening.signal)
    return () => listening.abort()
  }, [])

  const finish = () => {
    const text = input.current!.value.trim()
    onFinish(text === start.trim() ? undefined : Array.from(text).slice(0, maxLength).join(''))
  }
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    const { key, currentTarget: field } = event
    event.stopPropagation()
    if (isComposingKey(event) || (key !== 'Enter' && key !== 'Escape')) return
    event.preventDefault()
    if (key === 'Escape') field.value = start
    const node = field.closest<HTMLElement>('.react-flow__node')
    field.blur()
    node?.focus({ preventScroll: true })
  }
  return (
    <input
      ref={input}
      className="canvas-node-rename nodrag nopan nokey"
      aria-label={t('canvasNode.renameNode', { name: start })}
      defaultValue={start}
      placeholder={placeholder}
      maxLength={maxLength}
      onKeyDown={onKeyDown}
      onBlur={finish}
    />
  )
}

export function VersionStepper({ index, count, show }: NonNullable<NodeDetails['versions']>) {
  return (
    <span className="canvas-node-versions nodrag" role="group" aria-label={t('canvasNode.versions')}>
      <IconButton
        size="sm"
        label={t('canvasNode.previousVersion')}
        disabled={index <= 0}
        onClick={() => show(index - 1)}
      >
        <ChevronLeftIcon size="xs" />
      </IconButton>
      <span title={t('canvasNode.versionOf', { index: index + 1, count })}>
        {index + 1}/{count}
      </span>
      <IconButton
        size="sm"
        label={t('canvasNode.nextVersion')}
        disabled={index >= count - 1}
        onClick={() => show(index + 1)}
      >
        <ChevronRightIcon size="xs" />
      </IconButton>
    </span>
  )
}

/** Why the node's last run failed, while neither its panel nor its status says so. */
export function unsaidFailure({ panelOpen, nodeDetails }: CommonViewData, { error }: RunState) {
  return panelOpen || nodeDetails.status ? undefined : error
}

/** Without it a failed node would look like one that never ran. */
export function FailureMark({ error }: { error: string }) {
  return (
    <span className="canvas-node-failure" title={error}>
      <AlertIcon size="sm" role="img" aria-hidden={false} aria-label={error} />
    </span>
  )
}

export function NodeSizeButtons({
  runtime: { reset, open },
}: {
  runtime: Pick<ResizeRuntime, 'reset' | 'open'>
}) {
  return (
    <>
      <IconButton
        size="sm"
        className="canvas-node-action nodrag"
        label={t('canvasNode.resetSize')}
        onClick={reset}
      >
        <ResetSizeIcon size="sm" />
      </IconButton>
      {open && (
        <IconButton
          size="sm"
          className="canvas-node-action nodrag"
          label={t('canvasNode.expandText')}
          onClick={open}
        >
          <MaximizeIcon size="sm" />
        </IconButton>
      )}
    </>
  )
}
