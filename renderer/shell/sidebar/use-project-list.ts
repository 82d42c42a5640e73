/*
 * Reads the project list for a page and passes each ready result to the sidebar's store. The
 * projects-changed event makes it read again.
 */
import { useEffect } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { waitForService } from '../../client/api-request.ts'
import { listProjects } from '../../client/requests/projects.ts'
import { useRead } from '../../client/use-read.ts'
import { useProjectActivity } from '../../widgets/project-list/use-project-activity.ts'
import { PROJECTS_CHANGED_EVENT, syncSidebarProjects } from './sidebar-projects.ts'

/**
 * One shared array keeps the same identity between renders, so the effect below doesn't run again
 * for want of data.
 */
const NO_PROJECTS: ProjectRecord[] = []

/** The projects of a page that lists them all. The sidebar learns them from here. */
export function useProjectList() {
  const { data, error, loading, reload, update } = useRead(
    ['projects'],
    () => waitForService().then(listProjects),
    { reloadOn: onProjectsChanged },
  )
  const projects = data ?? NO_PROJECTS
  const status: 'loading' | 'ready' | 'error' = error && !loading ? 'error' : data ? 'ready' : 'loading'
  useEffect(() => {
    // The fallback list must not get through: syncing an empty list would erase the person's
    // stored order.
    if (status === 'ready') syncSidebarProjects(projects)
  }, [status, projects])

  const activity = useProjectActivity(status === 'ready' && projects.length > 0, update)
  return { projects, status, error, reload: () => void reload(), activity }
}

function onProjectsChanged(listener: () => void) {
  window.addEventListener(PROJECTS_CHANGED_EVENT, listener)
  return () => window.removeEventListener(PROJECTS_CHANGED_EVENT, listener)
}
