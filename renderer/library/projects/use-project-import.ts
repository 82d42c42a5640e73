/*
 * Brings a ZIP file or a folder into the app, whether it was picked or dropped, and keeps the
 * state the page needs to show this. An archive is checked and uploaded, after which the list is
 * reloaded. A folder is resolved to a path and then leads to the project that owns it or to the
 * creation of a new one. Drops are sorted into these two routes, and refusals and errors from
 * either end up in the one `notice`.
 */
import { useRef, useState, type DragEvent } from 'react'
import { PROJECT_ARCHIVE_MAX_BYTES } from '#shared/projects/project-archive.ts'
import { errorText } from '../../client/api-error.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { uploadProjectArchive } from '../../client/requests/projects.ts'
import { t } from '../../i18n/translate.ts'
import {
  pickProjectFolder,
  resolveProjectFolder,
  type ProjectFolder,
} from '../../start/new-game/project-folder.ts'
import { useLongWork } from '../../ui/overlays/toast.tsx'
import { hasDraggedFiles } from '../../widgets/composer/attachments/dropped-files.ts'
import './texts.ts'
import '../../start/new-game/texts.ts'

interface ImportTargets {
  reload: () => void
  openProject: (projectId: string) => void
  /** A folder that belongs to no project yet. */
  createFrom: (workspacePath: string) => void
}

/** Takes in projects from ZIP files and folders, chosen or dropped on the page. */
export function useProjectImport({ reload, openProject, createFrom }: ImportTargets) {
  const follow = useLongWork()
  const [notice, setNotice] = useState<string>()
  const [importing, setImporting] = useState(false)
  // Doubles the `importing` state because a ref changes at once, whereas state is seen in the next
  // render. Two calls within one render would both read `importing` as false.
  const isImporting = useRef(false)
  const [dropping, setDropping] = useState(false)

  // Checks run before the flag is set, so the early returns leave nothing to reset. A file of
  // exactly the maximum size is accepted.
  const importArchive = async (file: File) => {
    if (isImporting.current) return
    if (!/\.zip$/i.test(file.name)) return setNotice(t('projects.importDropOne'))
    if (file.size > PROJECT_ARCHIVE_MAX_BYTES) return setNotice(t('projects.importTooLarge'))
    isImporting.current = true
    setImporting(true)
    setNotice(undefined)
    try {
      const { name } = file
      const running = t('projects.importingFile', { name })
      await follow({ subject: name, running, done: t('projects.importedFile', { name }) }, () =>
        uploadProjectArchive(file),
      )
      // Stays inside the `try`, after the await, so that a failed upload skips it.
      reload()
    } catch (error) {
      setNotice(errorText(error))
    }
    // Reached after success and failure alike, since the `catch` above does not rethrow. Both
    // flags must be reset together, or later imports stay blocked.
    isImporting.current = false
    setImporting(false)
  }
  // Takes a function rather than a folder so that choosing happens inside the `try` and its errors
  // become the notice. No folder means no choice was made, and nothing follows.
  const importFolder = async (choose: () => Promise<ProjectFolder | undefined>) => {
    setNotice(undefined)
    try {
      const folder = await choose()
      if (!folder) return
      if ('owner' in folder) openProject(folder.owner.id)
      else createFrom(folder.path)
    } catch (error) {
      setNotice(errorText(error))
    }
  }

  const dragOver = (event: DragEvent) => {
    if (!hasDraggedFiles(event.dataTransfer)) return
    // A browser allows a drop only where the default of `dragover` is prevented.
    event.preventDefault()
    event.dataTransfer.dropEffect = importing ? 'none' : 'copy'
    setDropping(!importing)
  }
  const dragLeave = ({ currentTarget, relatedTarget }: DragEvent) => {
    // This event also fires when the pointer moves onto a child element. The highlight goes only
    // if the element entered lies outside the drop area; it is null when the pointer leaves the
    // window.
    if (!currentTarget.contains(relatedTarget as Node | null)) setDropping(false)
  }
  const drop = (event: DragEvent) => {
    if (!hasDraggedFiles(event.dataTransfer)) return
    // Comes before the `importing` check, because otherwise the browser would handle the dropped
    // file itself, for example by opening it.
    event.preventDefault()
    setDropping(false)
    if (importing) return
    const [item, another] = event.dataTransfer.items
    const file = item?.getAsFile()
    if (!file || another) return setNotice(t('projects.importDropOne'))
    // The entry has to be read during the event, as the dragged data is no longer available
    // afterwards. It also tells a folder from a file, since `getAsFile` can return an object for
    // either.
    if (item!.webkitGetAsEntry()?.isDirectory) void importFolder(async () => droppedFolder(file))
    else void importArchive(file)
  }
  return {
    notice,
    importing,
    dropping,
    importArchive: (file: File) => void importArchive(file),
    importFolder: () => void importFolder(pickProjectFolder),
    dropProps: { onDragOver: dragOver, onDragLeave: dragLeave, onDrop: drop },
  }
}

/**
 * Needs a desktop bridge that can turn the dropped object into a path. Otherwise it throws a
 * message for the situation: no desktop app, a bridge with a folder chooser, or a bridge without
 * one. `importFolder` catches it and shows it as the notice.
 */
function droppedFolder(folder: File) {
  const bridge = desktopBridge()
  if (bridge?.pathForFile) return resolveProjectFolder(bridge.pathForFile(folder))
  if (!bridge) throw new Error(t('projects.dropFolderInApp'))
  throw new Error(
    t(bridge.selectProjectDirectory ? 'projects.chooseFolderInstead' : 'createDialog.noFolderChooser'),
  )
}
