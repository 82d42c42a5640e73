import { useEffect, useEffectEvent, useState } from 'react'
import type { ActivitySnapshot } from '#shared/projects/project-activity.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { followProjectActivity } from '../../client/event-followers.ts'

export type ProjectAgentStatus = ActivitySnapshot['activity'][number]['status']
export type ProjectActivity = ReadonlyMap<string, ProjectAgentStatus>

const NO_ACTIVITY: ProjectActivity = new Map()

/** The projects whose agents are at work. Names that the service finds for new projects go into the given list. */
export function useProjectActivity(
  enabled: boolean,
  updateProjects?: (change: (projects: ProjectRecord[]) => ProjectRecord[]) => void,
): ProjectActivity {
  const [activity, setActivity] = useState(NO_ACTIVITY)
  const receive = useEffectEvent((snapshot: ActivitySnapshot) => {
    const next = new Map(snapshot.activity.map(({ projectId, status }) => [projectId, status]))
    setActivity((current) => (sameActivity(current, next) ? current : next))
    updateProjects?.((projects) => withGeneratedNames(projects, snapshot.names))
  })
  useEffect(() => {
    if (!enabled) return
    const following = new AbortController()
    followProjectActivity(following.signal, receive)
    return () => following.abort()
  }, [enabled])
  return activity
}

function sameActivity(first: ProjectActivity, second: ProjectActivity) {
  return first.size === second.size && [...first].every(([id, status]) => second.get(id) === status)
}

/** The same list when no name is new. */
export function withGeneratedNames(
  projects: ProjectRecord[],
  names: ActivitySnapshot['names'],
): ProjectRecord[] {
  const generated = new Map(
    names.filter(({ nameSource }) => nameSource !== 'default').map((named) => [named.id, named]),
  )
  const isNamed = ({ id, nameSource }: ProjectRecord) => nameSource === 'default' && generated.has(id)
  if (!projects.some(isNamed)) return projects
  return projects.map((project) => {
    if (!isNamed(project)) return project
    const { name, nameSource } = generated.get(project.id)!
    return { ...project, name, nameSource }
  })
}
