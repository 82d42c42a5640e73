import { spawn } from 'node:child_process'
import { constants } from 'node:fs'
import { access, stat } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { delimiter, isAbsolute, join, resolve } from 'node:path'
import { isFolderTooLarge, temporaryFilesTooLarge } from './work-folder.ts'

const FOLDER_CHECK_INTERVAL = 100
/** How long FFmpeg gets to obey the termination signal before it is killed. */
const KILL_DELAY = 2000
const MAX_ERROR_CHARS = 64 * 1024
const FILE_NAME = process.platform === 'win32' ? 'ffmpeg.exe' : 'ffmpeg'

export const QUIET_ARGUMENTS = ['-hide_banner', '-loglevel', 'error']

export interface FfmpegPlaces {
  /** The application's own folder. */
  root: string
  environment: Record<string, string | undefined>
}

/** Finds and runs FFmpeg. */
export class Ffmpeg {
  #places: FfmpegPlaces

  constructor(places: FfmpegPlaces) {
    this.#places = places
  }

  /** Looked up for every run, so that an FFmpeg installed meanwhile is found. The README gives the order. */
  async ffmpegExecutable(): Promise<string> {
    const { root, environment } = this.#places
    if (environment.BRIVALTO_FFMPEG_PATH) return environment.BRIVALTO_FFMPEG_PATH

    const installed = join(root, 'resources', 'bin', `${process.platform}-${process.arch}`)
    const onPath = (environment.PATH ?? '').split(delimiter).filter((folder) => isAbsolute(folder))
    for (const folder of [installed, ...onPath]) {
      if (await isExecutable(join(folder, FILE_NAME))) return join(folder, FILE_NAME)
    }
    return packagedExecutable() ?? 'ffmpeg'
  }

  /** Settles once the process has ended. It is stopped when the files in `watchedFolder` outgrow their limit. */
  async runFfmpeg(args: readonly string[], signal?: AbortSignal, watchedFolder?: string): Promise<void> {
    const executable = await this.ffmpegExecutable()
    throwIfCancelled(signal)
    const child = spawn(executable, args, { stdio: ['ignore', 'ignore', 'pipe'], windowsHide: true })
    let errors = ''
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      if (errors.length < MAX_ERROR_CHARS) errors += text
    })

    let killTimer: NodeJS.Timeout | undefined
    const stop = () => {
      child.kill('SIGTERM')
      killTimer ??= setTimeout(() => {
        child.kill('SIGKILL')
        child.stderr.destroy() // a wrapper script's own child may still hold the pipe
      }, KILL_DELAY)
    }
    let isOverLimit = false
    const endWatch = watchFolder(watchedFolder, () => {
      isOverLimit = true
      stop()
    })
    signal?.addEventListener('abort', stop)

    const code = await new Promise<number | null>((ended, failed) => {
      child.once('close', ended)
      child.on('error', (cause) => failed(new Error(`FFmpeg is unavailable: ${cause.message}`, { cause })))
    }).finally(() => {
      signal?.removeEventListener('abort', stop)
      endWatch()
      clearTimeout(killTimer)
    })
    if (isOverLimit) throw temporaryFilesTooLarge()
    throwIfCancelled(signal)
    if (code !== 0) throw new Error(errors.trim() || `FFmpeg exited with code ${code ?? 'unknown'}`)
  }
}

/**
 * Opens exactly one file as one kind of container. Left to guess, FFmpeg would read a playlist named `clip.mp4`
 * and the files that it lists.
 */
export function containerArguments(container: 'matroska' | 'mov'): string[] {
  return [
    '-protocol_whitelist',
    'file',
    '-f',
    container,
    ...(container === 'mov' ? ['-enable_drefs', '0'] : []),
  ]
}

/** An absolute path can't be taken for an option or a protocol. */
export function inputArguments(path: string): string[] {
  return ['-i', resolve(path)]
}

export function throwIfCancelled(signal?: AbortSignal): void {
  if (signal?.aborted) throw new Error('Operation cancelled', { cause: signal.reason })
}

async function isExecutable(path: string) {
  try {
    await access(path, constants.X_OK)
    return (await stat(path)).isFile()
  } catch {
    return false
  }
}

function packagedExecutable() {
  try {
    return (createRequire(import.meta.url)('@ffmpeg-installer/ffmpeg') as { path: string }).path
  } catch {
    return undefined // the package is optional, and throws on a platform that it has no binary for
  }
}

function watchFolder(folder: string | undefined, onTooLarge: () => void) {
  if (folder === undefined) return () => {}
  let isChecking = false
  let isEnded = false
  const timer = setInterval(() => {
    if (isChecking) return
    isChecking = true
    // A folder that can't be read fails the check after the run.
    void isFolderTooLarge(folder)
      .catch(() => false)
      .then((isTooLarge) => {
        isChecking = false
        if (isTooLarge && !isEnded) onTooLarge()
      })
  }, FOLDER_CHECK_INTERVAL)
  return () => {
    isEnded = true
    clearInterval(timer)
  }
}
