import { useEffect, useEffectEvent, useState } from 'react'
import { isRecord } from '#shared/core/record.ts'
import type { NotificationPermissionStatus } from '#shared/desktop/bridge.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { readGeneralPreferences } from '../../client/general-preferences.ts'
import { translateGroup } from '../../i18n/translate.ts'
import { readStored, writeStored } from '../../local-storage.ts'
import './texts.ts'

// The desktop shell shows notifications itself, even while the window is closed. This module sends it the preferences,
// the texts, and what the person is looking at. Every call may fail silently.

interface NotificationPreferences {
  enabled: boolean
}

const PREFERENCES_KEY = 'brivalto:notifications'

export function readNotificationPreferences(): NotificationPreferences {
  const stored = readStored(PREFERENCES_KEY)
  if (stored === undefined) return { enabled: readGeneralPreferences().runNotifications }
  try {
    const preferences: unknown = JSON.parse(stored)
    return { enabled: !isRecord(preferences) || preferences.enabled !== false }
  } catch {
    return { enabled: true }
  }
}

export function saveNotificationPreferences(preferences: NotificationPreferences) {
  writeStored(PREFERENCES_KEY, JSON.stringify(preferences))
  pushNotificationPreferences(preferences)
}

export function pushNotificationPreferences({ enabled } = readNotificationPreferences()) {
  const text = { fallbackTitle: 'Brivalto', ...translateGroup('notifications') }
  void desktopBridge()
    ?.notifications?.setPreferences?.({ enabled, text })
    .catch(() => {})
}

/** After a prompt the person will want to be notified, so the shell asks the system for permission, once. */
export function notifyPromptSent() {
  if (!readNotificationPreferences().enabled) return
  void desktopBridge()
    ?.notifications?.promptSent?.()
    .catch(() => {})
}

/** What the system lets the application show. `undefined` until it is known, and in a plain browser. */
export function useNotificationPermission() {
  const [permission, setPermission] = useState<NotificationPermissionStatus>()
  useEffect(() => {
    const notifications = desktopBridge()?.notifications
    if (!notifications?.permission) return
    let gone = false
    const read = () =>
      void notifications.permission!().then(
        (answer) => gone || setPermission(answer),
        () => {},
      )
    read()
    window.addEventListener('focus', read)
    return () => {
      gone = true
      window.removeEventListener('focus', read)
    }
  }, [])
  return [permission, setPermission] as const
}

/** The project whose window is open. */
let viewedProject: string | undefined

export function isProjectInView(projectId: string): boolean {
  return viewedProject === projectId
}

/** Remembers which conversation is visible, and tells the shell, so that nothing notifies about it. */
export function useNotificationView(projectId: string, conversationId: string | undefined) {
  useEffect(() => {
    viewedProject = projectId
    return () => {
      viewedProject = undefined
    }
  }, [projectId])
  useEffect(() => {
    const notifications = desktopBridge()?.notifications
    if (!notifications?.setView || !conversationId) return
    const tell = (view: { projectId: string; conversationId: string } | null) =>
      void notifications.setView!(view).catch(() => {})
    tell({ projectId, conversationId })
    return () => tell(null)
  }, [projectId, conversationId])
}

/** Opens the conversation of a notification that the person clicked, also of one that opened this window. */
export function useNotificationTarget(open: (projectId: string, conversationId: string) => void) {
  const openTarget = useEffectEvent(open)
  useEffect(() => {
    const notifications = desktopBridge()?.notifications
    if (!notifications?.takeTarget) return
    const take = () =>
      void notifications.takeTarget!().then(
        (target) => target && openTarget(target.projectId, target.conversationId),
        () => {},
      )
    take()
    return notifications.onTarget?.(take)
  }, [])
}
