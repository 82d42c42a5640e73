import { useEffect, useState } from 'react'
import type { GameRecordingState } from '#shared/desktop/bridge.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { cleanBridgeError } from '../../client/requests/projects.ts'
import { t } from '../../i18n/translate.ts'
import { useToast } from '../../ui/overlays/toast.tsx'
import './texts.ts'

export interface GameRecording {
  available: boolean
  state: GameRecordingState
  starting: boolean
  start: () => Promise<void>
  stop: () => Promise<void>
  save: () => Promise<void>
}

/** A person's recording of the game they play, which the desktop shell makes. */
export function useGameRecording(projectId: string | undefined): GameRecording {
  const toast = useToast()
  const recording = desktopBridge()?.webGamePlayer?.recording
  const [known, setKnown] = useState<GameRecordingState>()
  const [starting, setStarting] = useState(false)
  useEffect(() => {
    if (!projectId || !recording) return
    let told = false
    const stop = recording.onState((state) => {
      if (state.projectId !== projectId) return
      told = true
      setKnown(state)
    })
    void recording.state(projectId).then(
      (state) => told || setKnown(state),
      () => {}, // the next change reports the state
    )
    return () => {
      told = true
      stop()
    }
  }, [projectId, recording])

  const run = async (action: ((projectId: string) => Promise<unknown>) | undefined) => {
    try {
      if (projectId) await action?.(projectId)
    } catch (error) {
      toast({
        title: t('gameRecording.failed'),
        description: cleanBridgeError(error).message,
        tone: 'danger',
      })
    }
  }
  const state = known?.projectId === projectId ? known : undefined
  return {
    available: recording !== undefined && projectId !== undefined,
    state: state ?? { projectId: projectId ?? '', status: 'idle' },
    starting,
    start: async () => {
      setStarting(true)
      await run((id) => recording!.start(id))
      setStarting(false)
    },
    stop: () => run((id) => recording!.stop(id)),
    save: () => run((id) => recording!.save(id)),
  }
}
