import { rmdir } from 'node:fs/promises'
import { dirname, isAbsolute } from 'node:path'
import { isAccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { PROJECT_FILE_EDITORS, PROJECT_FILE_OPEN_MODES } from '#shared/core/contracts.ts'
import { isOneOf } from '#shared/core/outside-values.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import type { ProjectFileEditor } from '#shared/desktop/bridge.ts'
import { clipboardFilePaths, loadClipboardFiles } from '../files/clipboard-files.ts'
import { openProjectFile } from '../files/open-project-file.ts'
import { saveServiceDownload, serviceDownloadPath } from '../files/service-download.ts'
import { askService } from '../service/ask-service.ts'
import type { Shell } from '../shell.ts'
import { isText, validPluginId, validRouteId, type BridgeHost } from './bridge-host.ts'

const MAX_PATH_LENGTH = 1000
const INVALID_BROWSE_SOURCE = 'Invalid browse source'
const INVALID_DOWNLOAD = 'Invalid download request'
const encode = encodeURIComponent

/** Files and folders on the system's side. The page never names a path: the service says where a thing lies. */
export function fileHandlers(bridge: BridgeHost, shell: Shell) {
  const { platform } = shell
  const { system } = platform
  const locate = async (route: string, unavailable: string, invalid: string) => {
    const response = await askService(shell.runtime, route)
    if (!response.ok) throw new Error(unavailable)
    const answer: unknown = JSON.parse(response.body)
    if (!isRecord(answer) || !isAbsolutePath(answer.path)) throw new Error(invalid)
    return answer.path
  }

  bridge.handle('brivalto:installed-editors', 'Invalid editor source', async () => {
    const editors = Object.keys(PROJECT_FILE_EDITORS) as ProjectFileEditor[]
    const installed = await Promise.all(editors.map((editor) => system.handlesScheme(editor)))
    return editors.filter((_, index) => installed[index])
  })
  bridge.handle('brivalto:open-project-file', 'Invalid file open source', async (projectId, path, mode) => {
    if (!validRouteId(projectId) || !isText(path, MAX_PATH_LENGTH) || !isOneOf(PROJECT_FILE_OPEN_MODES, mode))
      throw new Error('Invalid project file')
    const route = `/projects/${encode(projectId)}/files/location?path=${encode(path)}`
    await openProjectFile(
      platform,
      await locate(route, 'Project file is not available', 'Invalid project file path'),
      mode,
    )
  })
  bridge.handle('brivalto:browse-plugin-directory', INVALID_BROWSE_SOURCE, async (pluginId) => {
    if (!validPluginId(pluginId)) throw new Error('Invalid plugin')
    const route = `/plugins/${encode(pluginId)}/directory`
    await system.openPath(
      await locate(route, 'Plugin directory is not available', 'Invalid plugin directory'),
    )
  })
  bridge.handle('brivalto:browse-account-directory', INVALID_BROWSE_SOURCE, async (runtimeId, profileId) => {
    if (!isAccountRuntimeId(runtimeId) || !validRouteId(profileId)) throw new Error('Invalid account')
    const route = `/agent-runtimes/${runtimeId}/profiles/${encode(profileId)}/directory`
    await system.openPath(
      await locate(route, 'Account directory is not available', 'Invalid account directory'),
    )
  })
  bridge.handle('brivalto:reveal-plugin-skill', INVALID_BROWSE_SOURCE, async (pluginId, skillId) => {
    if (!validPluginId(pluginId) || !isText(skillId, MAX_PATH_LENGTH)) throw new Error('Invalid Plugin Skill')
    const route = `/plugins/${encode(pluginId)}/skill-file?id=${encode(skillId)}`
    await system.reveal(await locate(route, 'Plugin Skill is not available', 'Invalid Plugin Skill path'))
  })
  bridge.handle('brivalto:reveal-skill', INVALID_BROWSE_SOURCE, async (scope, name, projectId) => {
    const isName = typeof name === 'string' && /^[a-z\d-]{1,64}$/.test(name)
    if (
      !isOneOf(['global', 'project'], scope) ||
      !isName ||
      !(projectId === undefined || isText(projectId, 200))
    )
      throw new Error('Invalid Skill')
    const route = `/skills/${scope}/${name}/folder${projectId ? `?project=${encode(projectId)}` : ''}`
    await system.reveal(await locate(route, 'Skill is not available', 'Invalid Skill path'))
  })
  bridge.handle('brivalto:remove-project', 'Invalid project source', (projectId) => {
    if (!validRouteId(projectId)) throw new Error('Invalid project')
    return removeProject(shell, projectId)
  })
  dialogHandlers(bridge, shell)
  clipboardHandlers(bridge, shell)
}

function dialogHandlers(bridge: BridgeHost, shell: Shell) {
  const { chooseFolder, chooseSaveFile } = shell.platform.windows ?? {}
  const window = () => shell.mainWindow.current!
  if (chooseFolder) {
    const invalidSource = 'Invalid directory selection source'
    bridge.handle('brivalto:select-plugin-directory', invalidSource, () => chooseFolder({}, window()))
    bridge.handle('brivalto:select-project-directory', invalidSource, () => {
      const { selectWorkspace, takeFolder } = shell.menuLabels
      const title = selectWorkspace ?? 'Select project workspace'
      return chooseFolder({ title, buttonLabel: takeFolder ?? 'Use this folder', canCreate: true }, window())
    })
  }
  if (!chooseSaveFile) return
  bridge.handle('brivalto:save-service-download', INVALID_DOWNLOAD, (route, version, fileName) => {
    const path = serviceDownloadPath(route)
    if (!path || typeof fileName !== 'string' || !(version === undefined || typeof version === 'string'))
      throw new Error(INVALID_DOWNLOAD)
    const parent = window()
    return saveServiceDownload({
      runtime: shell.daemon?.state().runtime,
      path,
      version,
      fileName,
      chooseFile: (name) => chooseSaveFile(name, parent),
    })
  })
}

function clipboardHandlers(bridge: BridgeHost, { platform: { clipboard, os }, mainWindow }: Shell) {
  if (!clipboard) return
  bridge.handle('brivalto:paste-native', 'Invalid clipboard source', () => mainWindow.current?.page.paste?.())
  bridge.handle('brivalto:clipboard-files', 'Invalid clipboard source', async () => {
    const paths = await clipboardFilePaths(clipboard, os)
    const files = await loadClipboardFiles(paths)
    if (paths.length > 0 && files.length === 0)
      throw new Error('The copied folder does not contain any files.')
    return files
  })
}

/** The service moves the project's files aside; only the shell can put them in the Trash. */
async function removeProject({ runtime, menuLabels, platform }: Shell, projectId: string) {
  const response = await askService(runtime, `/projects/${encode(projectId)}?keep=1`, { method: 'DELETE' })
  if (!response.ok) {
    const body: unknown = parseJson(response.body)
    const { editor, error } = isRecord(body) ? body : {}
    const { closeNativeEditor } = menuLabels
    if (response.status === 409 && typeof editor === 'string' && closeNativeEditor)
      throw new Error(`${editor} — ${closeNativeEditor}`)
    throw new Error(typeof error === 'string' ? error : 'The project could not be removed')
  }
  const { movedTo } = JSON.parse(response.body) as { movedTo?: unknown }
  if (movedTo === undefined) return // a folder that the person chose stays where it is
  if (!isAbsolutePath(movedTo)) throw new Error('Invalid removed project folder')
  await platform.system.trash(movedTo).catch((cause: unknown) => {
    const bin = platform.os === 'win32' ? 'Recycle Bin' : 'Trash'
    throw new Error(
      `The project was removed, but its files could not be moved to the ${bin}. They are in ${movedTo}`,
      { cause },
    )
  })
  await rmdir(dirname(movedTo)).catch(() => {}) // it stays unless it is empty
}

function isAbsolutePath(value: unknown): value is string {
  return typeof value === 'string' && isAbsolute(value)
}
