import { useEffect, useState } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { waitForService } from '../../client/api-request.ts'
import { listProjects } from '../../client/requests/projects.ts'
import { useReadyGeneration } from '../../client/use-runtime-state.ts'
import { useProjectActivity } from '../../widgets/project-list/use-project-activity.ts'
import { PROJECTS_CHANGED_EVENT, syncSidebarProjects } from './sidebar-projects.ts'

/** The projects of a page that lists them all. The sidebar learns them from here. */
export function useProjectList() {
  const generation = useReadyGeneration()
  const [attempt, setAttempt] = useState(0)
  const [projects, setProjects] = useState<ProjectRecord[]>([])
  const [status, setStatus] = useState<'loading' | 'ready' | 'error'>('loading')
  const [error, setError] = useState<string>()
  // What is on screen stays there until the answer comes.
  useEffect(() => {
    let gone = false
    waitForService()
      .then(listProjects)
      .then(
        (list) => {
          if (gone) return
          setProjects(list)
          setStatus('ready')
        },
        ({ message }: Error) => {
          if (gone) return
          setError(message)
          setStatus('error')
        },
      )
    return () => {
      gone = true
    }
  }, [generation, attempt])

  useEffect(() => {
    const readAgain = () => void listProjects().then(setProjects, () => {})
    window.addEventListener(PROJECTS_CHANGED_EVENT, readAgain)
    return () => window.removeEventListener(PROJECTS_CHANGED_EVENT, readAgain)
  }, [])
  useEffect(() => {
    if (status === 'ready') syncSidebarProjects(projects)
  }, [status, projects])

  const activity = useProjectActivity(status === 'ready' && projects.length > 0, setProjects)
  const reload = () => {
    setStatus((last) => (last === 'error' ? 'loading' : last))
    setAttempt((last) => last + 1)
  }
  return { projects, status, error, reload, activity }
}
