import { useEffect, useEffectEvent, useState } from 'react'
import type { AgentPlaytestView } from '#shared/desktop/bridge.ts'
import { previewPageUrl } from '#shared/preview/preview-page.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { desktopBridge } from '../../../client/desktop-bridge.ts'
import { setPreviewPicking } from '../../../client/requests/preview.ts'
import { useReadyGeneration } from '../../../client/use-runtime-state.ts'
import { nativePlayer } from '../play/native-player.ts'
import type { PlayInWindowState } from '../play/play-in-window.ts'
import { queueInputMapSave, readStoredInputMap, storeInputMap } from './input-maps.ts'
import {
  followPages,
  normalizePreviewPath,
  openPage,
  visitPage,
  type PageSituation,
} from './page-tracking.ts'
import {
  resolvePreviewViewport,
  type PreviewDevice,
  type PreviewFilter,
  type PreviewInputMap,
} from './preview-devices.ts'

export interface PreviewContributions {
  devices: readonly PreviewDevice[]
  filters: readonly PreviewFilter[]
  inputMaps: readonly PreviewInputMap[]
}

/** Counts for as long as the project's own size stays the same. */
export interface ChosenViewport {
  id: string
  inPlaceOf: string
}

interface PreviewViewOptions extends PreviewContributions {
  project: ProjectRecord
  /** The game panel is on screen. */
  visible: boolean
  player: PlayInWindowState
  /** Outlives the panel, which is made anew when files are restored. */
  chosenViewport: ChosenViewport | undefined
  onViewportChange: (viewport: ChosenViewport) => void
  /** The view in which the person picks an element. */
  pickingClient: string | undefined
  onPickingChange: (client: string | undefined) => void
}

/** How the game panel shows the game: its page, size, colours, gamepad, and whether an element is being picked. */
export function usePreviewView(options: PreviewViewOptions) {
  const { project, visible, player, devices, chosenViewport } = options
  const { id: projectId, preview, previewViewport = 'fit' } = project
  const [paneClient] = useState(() => crypto.randomUUID())
  const hasNativeView = nativePlayer() !== undefined
  const client = (hasNativeView && player.client) || paneClient

  const [track, setTrack] = usePages({
    projectId,
    previewPath: project.previewPath ?? '/',
    preview,
    client,
    popupOpen: player.isPopup && player.open,
  })
  const [reloads, setReloads] = useState(0)
  const [returns, setReturns] = useState(0)
  const [filterId, setFilter] = useStateFor<string | undefined>(projectId, undefined)

  const isReady = preview.status === 'ready' && preview.url !== undefined
  const pageUrl = (path: string) =>
    isReady ? previewPageUrl(new URL(preview.url!).origin + onePath(path), 'editor', client) : undefined
  const filter = options.filters.find(({ id }) => id === filterId)
  useNativeFilter(projectId, filter)
  return {
    client,
    url: pageUrl(track.framePath),
    currentUrl: pageUrl(track.currentPath),
    currentPath: track.currentPath,
    knownPaths: track.knownPaths,
    navigate: (path: string) => {
      const page = normalizePreviewPath(path)
      if (!isReady) return
      setTrack({ ...visitPage(track, page), framePath: page })
      if (page === track.framePath && page !== track.currentPath) setReturns(returns + 1)
    },
    /** Rises when the person goes back to the page that the frame loaded, and links in the game led away from. */
    returns,
    reloads,
    reload: () => {
      if (!hasNativeView) setTrack({ ...track, framePath: track.currentPath })
      setReloads(reloads + 1)
    },
    viewport: resolvePreviewViewport(
      chosenViewport?.inPlaceOf === previewViewport ? chosenViewport.id : previewViewport,
      devices,
    ),
    setViewport: (id: string) => options.onViewportChange({ id, inPlaceOf: previewViewport }),
    filter,
    setFilter,
    inputMap: useInputMap(projectId, options.inputMaps),
    picking: usePicking({ ...options, client, canPick: isReady && visible }),
    playtests: usePlaytestView(),
  }
}

export type PreviewView = ReturnType<typeof usePreviewView>

/** A path that begins with two slashes would name another server. */
function onePath(path: string) {
  return `/${path.replace(/^\/+/, '')}`
}

function usePages(now: PageSituation) {
  const [{ track, situation }, setState] = useState(() => ({
    track: openPage(now.previewPath),
    situation: now,
  }))
  const hasChanged = (Object.keys(now) as (keyof PageSituation)[]).some((key) => now[key] !== situation[key])
  const current = hasChanged ? followPages(track, situation, now) : track
  if (hasChanged) setState({ track: current, situation: now })
  const setTrack = (next: typeof track) => setState({ track: next, situation: now })
  return [current, setTrack] as const
}

/** State that resets when `subject` changes. */
function useStateFor<Value>(subject: string, initial: Value) {
  const [state, setState] = useState({ subject, value: initial })
  const value = state.subject === subject ? state.value : initial
  return [value, (next: Value) => setState({ subject, value: next })] as const
}

/** Applies the colour filter to the shell's native view. */
function useNativeFilter(projectId: string, filter: PreviewFilter | undefined) {
  useEffect(() => {
    const player = desktopBridge()?.webGamePlayer
    if (!filter || !player?.setFilter) return
    const { colorSpace, matrix, offset } = filter
    const ignore = () => undefined // the game goes on in its own colours
    player.setFilter(projectId, { colorSpace, matrix, ...(offset && { offset }) }).catch(ignore)
    return () => void player.setFilter?.(projectId, null).catch(ignore)
  }, [projectId, filter])
}

/** The gamepad map that the person chose, as long as it is on offer. The service forgets it when it restarts. */
function useInputMap(projectId: string, offered: readonly PreviewInputMap[]) {
  const generation = useReadyGeneration()
  const [chosen, choose] = useStateFor(projectId, readStoredInputMap(projectId))
  const inputMap = offered.find(({ id }) => id === chosen)
  const content = inputMap && JSON.stringify(inputMap.map)
  useEffect(() => {
    if (content === undefined) return
    queueInputMapSave(projectId, JSON.parse(content))
    return () => queueInputMapSave(projectId, null)
  }, [projectId, content, generation])
  return {
    id: inputMap?.id,
    choose: (id: string | undefined) => {
      storeInputMap(projectId, id)
      choose(id)
    },
  }
}

function usePicking(options: PreviewViewOptions & { client: string; canPick: boolean }) {
  const { project, client, canPick, pickingClient, onPickingChange, player } = options
  const projectId = project.id
  const isOn = pickingClient === client
  const stop = (picking: string) => {
    onPickingChange(undefined)
    setPreviewPicking(projectId, picking, false).catch(() => undefined) // a game that is gone picks nothing
  }
  const toggle = async () => {
    if (isOn) return stop(client)
    onPickingChange(client)
    await setPreviewPicking(projectId, client, true).catch(() => onPickingChange(undefined))
  }

  const endLostPick = useEffectEvent(() => pickingClient && stop(pickingClient))
  const isLost = pickingClient !== undefined && !(isOn && canPick)
  useEffect(() => {
    if (isLost) endLostPick()
  }, [isLost])

  const stopOnEscape = useEffectEvent(({ key }: KeyboardEvent) => key === 'Escape' && stop(client))
  useEffect(() => {
    if (!isOn) return
    const listen = (event: KeyboardEvent) => stopOnEscape(event)
    window.addEventListener('keydown', listen)
    return () => window.removeEventListener('keydown', listen)
  }, [isOn])
  return { isOn, toggle: () => void toggle(), disabled: project.preview.status !== 'ready' || player.open }
}

/** The hidden windows in which agents play, where there is a shell that has them. */
function usePlaytestView() {
  const playtests = desktopBridge()?.agentPlaytests
  const [view, setView] = useState<AgentPlaytestView>({ visible: false, activeSessions: 0 })
  const [isPending, setPending] = useState(false)
  useEffect(() => {
    if (!playtests) return
    let isGone = false
    let isPushed = false
    const stop = playtests.onState((state) => {
      isPushed = true
      setView(state)
    })
    playtests.state().then(
      (state) => isGone || isPushed || setView(state),
      () => undefined, // the next change reports the state
    )
    return () => {
      isGone = true
      stop()
    }
  }, [playtests])
  if (!playtests) return undefined

  const toggle = async () => {
    if (isPending) return
    setPending(true)
    try {
      setView(await playtests.setVisible(!view.visible).catch(() => playtests.state()))
    } catch {
      // The setting is unchanged.
    }
    setPending(false)
  }
  return { ...view, isPending, toggle: () => void toggle() }
}
