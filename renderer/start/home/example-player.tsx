import { useRef, type KeyboardEvent } from 'react'
import type { ExampleSummary } from '#shared/projects/examples.ts'
import { playExample } from '../../client/requests/projects.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { CloseIcon, FullscreenIcon } from '../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { Modal } from '../../ui/overlays/modal.tsx'
import { projectTypeLabel } from '../../widgets/project-list/project-types.ts'
import { RemixButton } from './remix-button.tsx'
import { exampleErrorText, useExampleCover } from './use-examples.ts'
import './texts.ts'

interface ExamplePlayerProps {
  example: ExampleSummary
  remixing: string | undefined
  /** Why the last remix of this example failed. */
  error: string | undefined
  onRemix: () => void
  onClose: () => void
}

export function ExamplePlayer({ example, remixing, error, onRemix, onClose }: ExamplePlayerProps) {
  const { id, name, type, description } = example
  const cover = useExampleCover(id)
  const closeButton = useRef<HTMLButtonElement>(null)
  const stage = useRef<HTMLDivElement>(null)
  const isFocusSeen = useRef(false)
  /** After opening the player with the mouse, Space is meant for the game, not for the invisibly focused button. */
  const playWithSpace = (event: KeyboardEvent) => {
    const game = stage.current!.querySelector('iframe')
    if (event.key !== ' ' || isFocusSeen.current || !game) return
    event.preventDefault()
    game.focus()
  }
  const toggleFullscreen = () => {
    if (document.fullscreenElement) void document.exitFullscreen()
    else
      void stage
        .current!.closest('[role="dialog"]')!
        .requestFullscreen()
        .catch(() => {})
  }
  return (
    <Modal
      className="example-player"
      backdropClassName="example-player-backdrop"
      aria-label={t('examples.playName', { name })}
      // In fullscreen Escape only leaves that.
      onClose={() => !document.fullscreenElement && onClose()}
    >
      <div ref={stage} className="example-player-stage">
        <ExampleStage example={example} onRetry={() => closeButton.current?.focus()} />
      </div>
      <footer className="example-player-bar">
        {cover && <img src={cover} alt="" />}
        <div className="example-player-text">
          <strong>{name}</strong>
          <span>{t('examples.exampleType', { type: projectTypeLabel(type) })}</span>
          {error ? <p role="alert">{error}</p> : <p>{description}</p>}
        </div>
        <RemixButton variant="primary" exampleId={id} remixing={remixing} onRemix={onRemix} />
        <IconButton label={t('common.fullscreen')} onClick={toggleFullscreen}>
          <FullscreenIcon />
        </IconButton>
        <IconButton
          ref={closeButton}
          data-modal-initial-focus
          label={t('common.close')}
          onClick={onClose}
          onFocus={({ currentTarget }) => (isFocusSeen.current = currentTarget.matches(':focus-visible'))}
          onKeyDown={playWithSpace}
        >
          <CloseIcon />
        </IconButton>
      </footer>
    </Modal>
  )
}

function ExampleStage({ example: { id, name }, onRetry }: { example: ExampleSummary; onRetry: () => void }) {
  const { data: play, failure, reload } = useRead(['example-play', id], () => playExample(id))
  if (!play && !failure) {
    return (
      <p role="status">
        <Spinner />
        {t('examples.loadingName', { name })}
      </p>
    )
  }
  if (!play) {
    const retry = () => {
      onRetry()
      void reload()
    }
    return (
      <>
        <p role="alert">{exampleErrorText(failure)}</p>
        <Button size="sm" onClick={retry}>
          {t('common.retry')}
        </Button>
      </>
    )
  }
  return (
    <iframe
      title={name}
      src={play.url}
      sandbox="allow-forms allow-modals allow-pointer-lock allow-same-origin allow-scripts"
      allow="autoplay; fullscreen; focus-without-user-activation 'none'"
    />
  )
}
