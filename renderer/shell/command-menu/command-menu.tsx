import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { listProjects } from '../../client/requests/projects.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import type { Navigate } from '../../navigation/app-navigation.ts'
import { pageRoute, parseHashRoute, projectRoute, settingsRoute } from '../../navigation/hash-routes.ts'
import { runAfterPendingSave } from '../../navigation/pending-save.ts'
import '../../navigation/texts.ts'
import { saveAppearance } from '../../ui/appearance/appearance.ts'
import {
  formatShortcut,
  isCommandKey,
  isComposingKey,
  isEditableTarget,
  isModalOpen,
} from '../../ui/behavior/key-presses.ts'
import {
  FolderIcon,
  HomeIcon,
  PaletteIcon,
  PlugIcon,
  PlusIcon,
  SkillIcon,
  UsersIcon,
} from '../../ui/icons/icon-set.tsx'
import { CommandList, type CommandItem } from '../../ui/overlays/command-list.tsx'
import { ProjectTypeIcon } from '../../widgets/project-list/project-type-marks.tsx'
import { openNewGame, projectTypeLabel } from '../../widgets/project-list/project-types.ts'
import { SidebarProjectsStore } from '../sidebar/sidebar-projects.ts'
import { onProvidersChanged, providedCommands, providersVersion } from './command-providers.ts'
import { SETTINGS_NAV_GROUPS } from './settings-nav.ts'
import './texts.ts'

const COMMAND_MENU_EVENT = 'brivalto:command-menu'

/** The pages that the palette and the sidebar lead to. */
export const PALETTE_PAGES = [
  { page: 'home', label: 'sidebar.home', icon: HomeIcon },
  { page: 'projects', label: 'sidebar.projects', icon: FolderIcon },
  { page: 'community', label: 'sidebar.community', icon: UsersIcon },
  { page: 'plugins', label: 'sidebar.plugins', icon: PlugIcon },
  { page: 'skills', label: 'sidebar.skills', icon: SkillIcon },
] as const

export function openCommandMenu() {
  window.dispatchEvent(new Event(COMMAND_MENU_EVENT))
}

/** Closes the open palette; Escape belongs to it, whatever the page below listens for. A dialog may have opened above it. */
let closePalette: (() => void) | undefined
globalThis.window?.addEventListener(
  'keydown',
  (event) => {
    if (event.key !== 'Escape' || isComposingKey(event) || !closePalette || isModalOpen()) return
    event.preventDefault()
    event.stopImmediatePropagation()
    closePalette()
  },
  true,
)

export function CommandMenu({ navigate }: { navigate: Navigate }) {
  const [open, setOpen] = useState(false)
  const close = () => setOpen(false)
  const goTo = (hash: string) =>
    runAfterPendingSave(() => {
      if (window.location.hash !== hash) navigate(hash)
    })

  const handleShortcut = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented || isComposingKey(event) || !isCommandKey(event)) return
    const key = event.key.toLowerCase()
    if (isModalOpen()) {
      if (key === 'n') event.preventDefault() // or the browser opens a window of its own
      return
    }
    if (key === 'k') setOpen(!open)
    else {
      const run = shortcutAction(key, event.target, goTo)
      if (!run) return
      close()
      run()
    }
    event.preventDefault()
  })
  useEffect(() => {
    const show = () => !isModalOpen() && setOpen(true)
    window.addEventListener('keydown', handleShortcut)
    window.addEventListener(COMMAND_MENU_EVENT, show)
    return () => {
      window.removeEventListener('keydown', handleShortcut)
      window.removeEventListener(COMMAND_MENU_EVENT, show)
    }
  }, [])
  return open && <Palette onClose={close} goTo={goTo} />
}

function shortcutAction(key: string, target: EventTarget | null, goTo: (hash: string) => void) {
  if (key === 'n') return () => openNewGame()
  if (key === ',') {
    return () => {
      if (parseHashRoute(window.location.hash).page !== 'settings') goTo(settingsRoute('general'))
    }
  }
  if (isEditableTarget(target)) return undefined
  if (key === '[') return () => runAfterPendingSave(() => history.back())
  if (key === ']') return () => runAfterPendingSave(() => history.forward())
  return undefined
}

function Palette({ onClose, goTo }: { onClose: () => void; goTo: (hash: string) => void }) {
  // The sidebar's projects stand in until the list arrives, or if it can't be read.
  const projects =
    useRead(['palette-projects'], () => listProjects()).data ?? SidebarProjectsStore.getState().projects
  useSyncExternalStore(onProvidersChanged, providersVersion)
  const close = useEffectEvent(onClose)

  useEffect(() => {
    const closeThis = () => close()
    closePalette = closeThis
    return () => {
      if (closePalette === closeThis) closePalette = undefined
    }
  }, [])
  return (
    <CommandList open onClose={onClose} commands={[...providedCommands(), ...ownCommands(projects, goTo)]} />
  )
}

function ownCommands(projects: readonly ProjectRecord[], goTo: (hash: string) => void): CommandItem[] {
  const settings = SETTINGS_NAV_GROUPS.flatMap(({ items }) => items)
  return [
    ...PALETTE_PAGES.map(({ page, label, icon: PageIcon }) => ({
      id: `page-${page}`,
      group: t('commandMenu.goTo'),
      label: t(label),
      keywords: page,
      icon: <PageIcon />,
      run: () => goTo(pageRoute(page)),
    })),
    {
      id: 'new-project',
      group: t('commandMenu.goTo'),
      label: t('sidebar.newProject'),
      keywords: 'new create',
      icon: <PlusIcon />,
      shortcut: formatShortcut('n'),
      run: () => openNewGame(),
    },
    ...newestFirst(projects).map(({ id, name, type }) => ({
      id: `project-${id}`,
      group: t('commandMenu.projects'),
      label: name,
      keywords: `${type} ${projectTypeLabel(type)}`,
      icon: <ProjectTypeIcon type={type} size={16} />,
      run: () => goTo(projectRoute(id)),
    })),
    ...settings.map(({ section, label, icon: SectionIcon }) => ({
      id: `settings-${section}`,
      group: t('commandMenu.settings'),
      label: t(label),
      keywords: section,
      icon: <SectionIcon />,
      shortcut: section === 'general' ? formatShortcut(',') : undefined,
      run: () => goTo(settingsRoute(section)),
    })),
    {
      id: 'toggle-appearance',
      group: t('commandMenu.actions'),
      label: t('commandMenu.toggleAppearance'),
      keywords: 'theme dark light',
      icon: <PaletteIcon />,
      run: () => saveAppearance(document.documentElement.dataset.appearance === 'light' ? 'dark' : 'light'),
    },
  ]
}

function newestFirst(projects: readonly ProjectRecord[]) {
  return projects.toSorted((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))
}
