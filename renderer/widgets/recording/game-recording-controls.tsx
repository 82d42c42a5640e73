import { useEffect, useState } from 'react'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { cleanBridgeError } from '../../client/requests/projects.ts'
import { t } from '../../i18n/translate.ts'
import { CircleIcon, SpinnerIcon, StopIcon } from '../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import '../../ui/markdown/texts.ts'
import type { MenuItem } from '../../ui/overlays/menu.tsx'
import { useToast } from '../../ui/overlays/toast.tsx'
import './texts.ts'
import type { GameRecording } from './use-game-recording.ts'

/** `undefined` while there is no game to record. */
export function gameRecordingMenuItem(
  { available, starting, state }: GameRecording,
  enabled: boolean,
  onSelect: () => void,
) {
  const isFree = state.status === 'idle' || state.status === 'unsaved'
  if (!available || !enabled || starting || !isFree) return undefined
  const shortcut = /mac/i.test(navigator.platform) ? '⌘⇧R' : 'Ctrl+Shift+R'
  return {
    label: t('gameRecording.start'),
    description: t('gameRecording.shortcutHint', { shortcut }),
    icon: <CircleIcon size="sm" />,
    onSelect,
  } satisfies MenuItem
}

/** Shows a recording while there is one; a press ends it. */
export function GameRecordingButton({ recording }: { recording: GameRecording }) {
  const { available, starting, state, stop, save } = recording
  const now = useSecondsClock(state.status === 'recording')
  if (!available) return null
  if (state.status === 'saving') {
    return (
      <Button size="sm" variant="ghost" className="preview-record-button" icon={<SpinnerIcon />} disabled>
        {t('gameRecording.saving')}
      </Button>
    )
  }
  if (state.status === 'recording') {
    const time = elapsedTime(state.startedAt === undefined ? 0 : now - state.startedAt)
    return (
      <Button
        size="sm"
        variant="ghost"
        className="preview-record-button is-recording"
        icon={<StopIcon size="xs" fill="currentColor" />}
        aria-label={t('gameRecording.recordingStatus', { time })}
        title={t('gameRecording.stop')}
        onClick={() => void stop()}
      >
        {time}
      </Button>
    )
  }
  if (state.status === 'unsaved' && !starting) {
    return (
      <Button size="sm" variant="ghost" className="preview-record-button" onClick={() => void save()}>
        {t('gameRecording.saveAgain')}
      </Button>
    )
  }
  if (!starting) return null
  return (
    <IconButton size="sm" label={t('gameRecording.preparing')} disabled>
      <SpinnerIcon />
    </IconButton>
  )
}

/** Shows a toast for the outcome of each recording, whatever its project. */
export function GameRecordingToasts() {
  const toast = useToast()
  useEffect(() => {
    const bridge = desktopBridge()
    const notShown = (error: Error) => toast({ title: cleanBridgeError(error).message, tone: 'danger' })
    return bridge?.webGamePlayer?.recording?.onState(({ projectId, saved, error }) => {
      if (error) toast({ title: t('gameRecording.failed'), description: error, tone: 'danger' })
      if (!saved) return
      const show = () => void bridge.openProjectFile?.(projectId, saved.path, 'reveal').catch(notShown)
      toast({
        title: t('gameRecording.saved'),
        description: saved.path,
        action: { label: t('workspace.showInFolder'), onClick: show },
        stays: true, // the person is playing, in another window
      })
    })
  }, [toast])
  return null
}

export function elapsedTime(milliseconds: number): string {
  const seconds = Math.max(Math.floor(milliseconds / 1000), 0)
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}

function useSecondsClock(running: boolean) {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!running) return
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [running])
  return now
}
