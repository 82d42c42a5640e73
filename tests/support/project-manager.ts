import { ProjectManager, type ProjectManagerOptions } from '../../daemon/projects/project-manager/index.ts'

/** The project registry of a data folder, without the subsystems that it tells of changes. */
export function projectManager(dataDirectory: string, joined: Partial<ProjectManagerOptions> = {}) {
  return new ProjectManager({
    dataDirectory,
    onListChange() {},
    onEngaged() {},
    onStartHeld() {},
    onAssetAdded() {},
    recognizesEngine: async () => false,
    migrateMediaModel: (model) => model,
    canvas: { removeAssets: async () => {}, renameDocumentLinks: async () => {} },
    keepMessageFiles: async () => {},
    ...joined,
  })
}
