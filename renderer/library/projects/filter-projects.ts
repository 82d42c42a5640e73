/*
 * Narrows a project list by type and name, then sorts it by name or, by default, newest first.
 */
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { ProjectFilters } from '../../navigation/hash-routes.ts'

export function filterProjects(
  projects: readonly ProjectRecord[],
  { projectType, query = '', sort }: ProjectFilters,
): ProjectRecord[] {
  // An empty search matches every name, since each string includes "".
  const wanted = query.trim().toLowerCase()
  const found = projects.filter(
    ({ type, name }) => (!projectType || type === projectType) && name.toLowerCase().includes(wanted),
  )
  // Sorting in place is fine here: `filter` has made a new array, so the caller's list keeps its
  // order.
  if (sort === 'name') return found.sort((a, b) => a.name.localeCompare(b.name))
  return found.sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0))
}
