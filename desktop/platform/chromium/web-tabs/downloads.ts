/*
 * Takes the browser's downloads through a staging folder into the person's Downloads folder. When
 * one begins, `mayStart` decides whether its name is remembered or it is cancelled. When it ends,
 * the file is copied out of staging and `onEnd` hears the result. The `guid` joins the two events.
 */
import { copyFile, readFile, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'
import { ignoreClosedTarget, type DevToolsSession } from '../../devtools.ts'
import { reserveDownloadPath } from '../../download-path.ts'

interface DownloadRules {
  mayStart: (frameId: string) => boolean
  onEnd: (name: string, isSaved: boolean) => void
}

/** The browser would overwrite a file of the same name, so it downloads into `staging` and we choose the name. */
export async function saveDownloads(
  browser: DevToolsSession,
  staging: string,
  { mayStart, onEnd }: DownloadRules,
) {
  const names = new Map<string, string>()
  browser.on('Browser.downloadWillBegin', ({ guid, frameId, suggestedFilename }) => {
    if (mayStart(frameId)) names.set(guid, suggestedFilename)
    else browser.send('Browser.cancelDownload', { guid }).catch(ignoreClosedTarget)
  })
  browser.on('Browser.downloadProgress', ({ guid, state }) => {
    const name = names.get(guid)
    // A refused download has no name here, so its cancellation passes without a call of `onEnd`.
    if (name === undefined || state === 'inProgress') return
    names.delete(guid)
    if (state === 'canceled') return onEnd(name, false)
    // With 'allowAndName' the staged file is called by its `guid`. The saved name can differ from
    // the suggested one, hence `basename(path)`.
    moveToDownloads(join(staging, guid), name).then(
      (path) => onEnd(basename(path), true),
      (error) => {
        console.warn(`Could not save a download: ${errorMessage(error)}`)
        onEnd(name, false)
      },
    )
  })
  // Sent last, so that the listeners are in place before the first event.
  await browser.send('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    downloadPath: staging,
    eventsEnabled: true,
  })
}

async function moveToDownloads(staged: string, name: string) {
  const path = reserveDownloadPath(await downloadsFolder(), name)
  await copyFile(staged, path) // the two may be on different drives
  await rm(staged)
  return path
}

/** On Linux the folder's name is in the person's language. */
async function downloadsFolder() {
  const folders = await readFile(join(homedir(), '.config', 'user-dirs.dirs'), 'utf8').catch(() => '')
  // A line `XDG_DOWNLOAD_DIR="$HOME/Téléchargements"` gives `$HOME/Téléchargements`. Lines
  // commented out with "#" don't match, as the name must start the line.
  const named = /^XDG_DOWNLOAD_DIR="(.+)"/m.exec(folders)?.[1]
  // `homedir` is passed as a function, since `replace` would read a "$" in a replacement string as
  // a pattern.
  return named?.replace('$HOME', homedir) ?? join(homedir(), 'Downloads')
}
