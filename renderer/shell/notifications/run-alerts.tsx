import { useEffect, useEffectEvent } from 'react'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { followProjectActivity } from '../../client/event-followers.ts'
import { GENERAL_PREFERENCES_EVENT, readGeneralPreferences } from '../../client/general-preferences.ts'
import { t } from '../../i18n/translate.ts'
import { isProjectInView } from './desktop-notifications.ts'
import { playRunChime } from './run-chime.ts'
import { RunWatcher } from './run-watcher.ts'
import './texts.ts'

type OpenProject = (projectId: string) => void

/** Alerts the person to work that ended while they looked elsewhere, and keeps the computer awake while agents run. */
export function RunAlerts({ openProject }: { openProject: OpenProject }) {
  const open = useEffectEvent(openProject)
  useEffect(() => {
    const runs = new RunWatcher((projectId, name) => announceRunFinished(projectId, name, open))
    const following = new AbortController()
    followProjectActivity(following.signal, (snapshot) => runs.receive(snapshot))
    const update = () => runs.updateKeepAwake()
    window.addEventListener(GENERAL_PREFERENCES_EVENT, update)
    return () => {
      following.abort()
      window.removeEventListener(GENERAL_PREFERENCES_EVENT, update)
      runs.close()
    }
  }, [])
  return null
}

export function announceRunFinished(
  projectId: string,
  projectName: string | undefined,
  openProject: OpenProject,
) {
  if (document.hasFocus() && isProjectInView(projectId)) return

  const { runSound, runNotifications } = readGeneralPreferences()
  if (runSound) playRunChime()
  const isShellsPart = desktopBridge()?.notifications !== undefined
  if (isShellsPart || !runNotifications || typeof Notification === 'undefined') return

  const show = () => {
    const body = t('runAlerts.finished')
    const notification = new Notification(projectName ?? 'Brivalto', { body, tag: `run:${projectId}` })
    notification.addEventListener('click', () => {
      void desktopBridge()
        ?.focusWindow?.()
        .catch(() => {})
      window.focus()
      openProject(projectId)
    })
  }
  if (Notification.permission === 'granted') show()
  else if (Notification.permission === 'default') {
    void Notification.requestPermission().then((answer) => answer === 'granted' && show())
  }
}
