import type { ProjectRecord } from './project-record.ts'

/** The projects in which an agent is working, and the names of all projects. */
export interface ActivitySnapshot {
  activity: { projectId: string; status: 'running' | 'cancelling' }[]
  names: Pick<ProjectRecord, 'id' | 'name' | 'nameSource'>[]
}
