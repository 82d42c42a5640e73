import { ProjectManager, type ProjectManagerOptions } from '../../daemon/projects/project-manager/index.ts'

/** The projects of a data folder, without the service that listens to them. */
export function projectManager(
  dataDirectory: string,
  options: Partial<ProjectManagerOptions> = {},
): ProjectManager {
  return new ProjectManager({
    dataDirectory,
    onListChange() {},
    onEngaged() {},
    migrateMediaModel: (model) => model,
    ...options,
  })
}
