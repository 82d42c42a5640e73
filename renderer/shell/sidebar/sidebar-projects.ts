import { useEffect } from 'react'
import { createStore, useStore } from 'zustand'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { waitForService } from '../../client/api-request.ts'
import { projectName } from '../../client/project-name.ts'
import { listProjects } from '../../client/requests/projects.ts'
import { useReadyGeneration } from '../../client/use-runtime-state.ts'
import { readStored, writeStored } from '../../local-storage.ts'

const STORAGE_KEY = 'brivalto-sidebar-projects'

/** Sent to the window when projects have changed: pages that list them read their list again. */
export const PROJECTS_CHANGED_EVENT = 'brivalto:projects-changed'

export const VISIBLE_COUNTS = [5, 8, 12, 'all'] as const
type VisibleCount = (typeof VISIBLE_COUNTS)[number]

interface SidebarProjects {
  /** In the person's order. */
  projects: ProjectRecord[]
  order: string[]
  visible: VisibleCount
  /** False when the stored order has a newer version, which must not be overwritten. */
  writable: boolean
}

export const SidebarProjectsStore = createStore(readSidebarProjects)

export function readSidebarProjects(): SidebarProjects {
  const defaults: SidebarProjects = { projects: [], order: [], visible: 8, writable: true }
  const stored = readStored(STORAGE_KEY)
  if (stored === undefined) return defaults
  const value = parseStored(stored)
  if (value?.version !== 1 || !isTextList(value.order)) return { ...defaults, writable: false }
  const visible = VISIBLE_COUNTS.find((count) => count === value.visible) ?? defaults.visible
  return { ...defaults, order: value.order, visible }
}

function parseStored(text: string) {
  try {
    return JSON.parse(text) as { version?: unknown; order?: unknown; visible?: unknown } | null
  } catch {
    return undefined
  }
}

function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((entry) => typeof entry === 'string')
}

function change(next: Partial<SidebarProjects>) {
  SidebarProjectsStore.setState(next)
  const { order, visible, writable } = SidebarProjectsStore.getState()
  if (writable) writeStored(STORAGE_KEY, JSON.stringify({ version: 1, order, visible }))
}

/** Takes a fresh list of the service: new projects come first, the others keep their places. */
export function syncSidebarProjects(projects: readonly ProjectRecord[]) {
  const { order } = SidebarProjectsStore.getState()
  const known = new Set(order)
  const newcomers = projects
    .filter(({ id }) => !known.has(id))
    .toSorted((a, b) => (a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0))
  arrange(projects, [...newcomers.map(({ id }) => id), ...order])
}

function arrange(projects: readonly ProjectRecord[], order: readonly string[]) {
  const byId = new Map(projects.map((project) => [project.id, project]))
  const arranged = [...new Set(order)].flatMap((id) => byId.get(id) ?? [])
  change({ projects: arranged, order: arranged.map(({ id }) => id) })
}

export function updateSidebarProject(project: ProjectRecord) {
  const shown = { ...project, name: projectName(project) }
  updateSidebarProjects((projects) => projects.map((each) => (each.id === project.id ? shown : each)))
}

/** `update` returns the same list when nothing changes. */
export function updateSidebarProjects(update: (projects: ProjectRecord[]) => ProjectRecord[]) {
  const { projects } = SidebarProjectsStore.getState()
  const updated = update(projects)
  if (updated !== projects) change({ projects: updated })
}

export function setSidebarVisibleCount(visible: VisibleCount) {
  change({ visible })
}

export function visibleSidebarProjects<Item>(list: readonly Item[], visible: VisibleCount): Item[] {
  return visible === 'all' ? [...list] : list.slice(0, visible)
}

/** Moves one of the shown projects before another, or to their end. */
export function moveSidebarProject(shown: readonly string[], moved: string, before: string | null) {
  const { projects, order, visible } = SidebarProjectsStore.getState()
  const allowed = new Set([moved, ...visibleSidebarProjects(order, visible)])
  const rest = shown.filter((id) => id !== moved)
  const place = before === null ? rest.length : rest.indexOf(before)
  const head = rest.toSpliced(place, 0, moved).filter((id) => allowed.has(id))
  arrange(projects, [...head, ...order])
}

/** Reads the list again after projects were changed from here. */
export async function refreshSidebarProjects() {
  window.dispatchEvent(new Event(PROJECTS_CHANGED_EVENT))
  syncSidebarProjects(await listProjects())
}

/** The projects for the sidebar. Home and the projects page load the list themselves and hand it over. */
export function useSidebarProjects(activePage?: string): SidebarProjects {
  const generation = useReadyGeneration()
  const loadsHere = activePage !== 'home' && activePage !== 'projects'
  useEffect(() => {
    if (!loadsHere) return
    let gone = false
    waitForService()
      .then(listProjects)
      .then((projects) => !gone && syncSidebarProjects(projects))
      .catch(() => {}) // the list stays as it was
    return () => {
      gone = true
    }
  }, [generation, loadsHere])
  return useStore(SidebarProjectsStore)
}
