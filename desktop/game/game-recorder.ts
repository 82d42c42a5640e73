import { createWriteStream, mkdtempSync, type WriteStream } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { finished } from 'node:stream/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import { GAME_RECORDING_MAX_BYTES, type SavedGameRecording } from '#shared/game/game-recording.ts'
import { replaceFile } from '../../daemon/core/files/atomic-file.ts'
import type { PageCapture, Recorder } from '../platform/index.ts'
import type { Page } from '../platform/window.ts'
import { installRecorderBridge } from './recorder-bridge.ts'

const SETTINGS = { bitrate: 4_000_000, frameRate: 30, maxEdge: 1280 }
const START_TIMEOUT = 20_000
const FINISH_TIMEOUT = 20_000
/** Time to finish the file and to save it. A service that hangs must not keep the application from closing. */
const CLOSE_TIMEOUT = 30_000
const GAME_GONE = 'The game is no longer running.'
const RECORDER_GONE = 'The recorder stopped unexpectedly.'

interface Container {
  mediaType: string
  extension: string
}

export interface RecordingFile extends Container {
  path: string
  title: string
  /** In seconds. */
  duration: number
  bytes: number
}

/** The project didn't take the recording. Its file stays, since minutes of play are worth keeping. */
export class UnsavedRecordingError extends Error {
  readonly file: RecordingFile

  constructor(file: RecordingFile, cause: unknown) {
    super(`${errorMessage(cause)} The recording is still at ${file.path}.`, { cause })
    this.file = file
  }
}

interface RecorderOptions {
  capture: PageCapture
  /** The address of the recorder page. */
  hostUrl: string
  save(file: RecordingFile, projectId: string): Promise<SavedGameRecording>
  /** A recording was asked to stop, by whomever. */
  onSaving?(id: string): void
}

interface RecordingOptions {
  title: string
  maxSeconds: number
  projectId: string
}

/** Films a game's page, wherever it is shown. However a recording ends, what it has is saved to the project. */
export class GameRecorder {
  #options: RecorderOptions
  #recordings = new Map<string, Recording>()

  constructor(options: RecorderOptions) {
    this.#options = options
  }

  /** From the start until it is saved or has failed. */
  isRecording(id: string): boolean {
    return this.#recordings.has(id)
  }

  /** Resolves once frames are being recorded; `outcome` once the recording is saved. */
  async start(
    id: string,
    target: Page,
    options: RecordingOptions,
  ): Promise<{ outcome: Promise<SavedGameRecording> }> {
    if (this.isRecording(id)) throw new Error('This game is already recording.')
    if (target.isClosed) throw new Error(GAME_GONE)

    const recording = new Recording(target, () => this.#options.onSaving?.(id))
    const forget = () => {
      this.#recordings.delete(id)
      recording.release()
    }
    this.#recordings.set(id, recording)
    try {
      const container = await recording.start(this.#options, options.maxSeconds)
      // The recorder's window stays until the file is saved: were it the last one, closing it would quit the application.
      return { outcome: this.#save(recording, container, options).finally(forget) }
    } catch (error) {
      await recording.discard()
      forget()
      throw error
    }
  }

  stop(id: string) {
    this.#recordings.get(id)?.stop()
  }

  /** Stops every recording, and resolves when all are saved or have failed, or when that takes too long. */
  async close() {
    const limit = Promise.withResolvers<void>()
    const timer = setTimeout(limit.resolve, CLOSE_TIMEOUT)
    const closing = [...this.#recordings.values()].map((recording) => recording.close())
    await Promise.race([Promise.all(closing), limit.promise])
    clearTimeout(timer)
  }

  /** Gives the project a finished recording, whose file then goes. */
  async save(file: RecordingFile, projectId: string): Promise<SavedGameRecording> {
    const saved = await this.#options.save(file, projectId).catch((cause: unknown) => {
      throw new UnsavedRecordingError(file, cause)
    })
    await removeFolder(dirname(file.path))
    return saved
  }

  async #save(recording: Recording, container: Container, { title, projectId }: RecordingOptions) {
    const file = await recording.file(container.extension).catch(async (error: unknown) => {
      await recording.discard()
      throw error
    })
    return await this.save({ ...container, ...file, title }, projectId)
  }
}

/** One recorder page and the temporary file that it fills. */
class Recording {
  #target: Page
  #onSaving: () => void
  #directory = mkdtempSync(join(tmpdir(), 'brivalto-recording-'))
  #path = join(this.#directory, 'recording')
  #sink: WriteStream = createWriteStream(this.#path)
  #bytes = 0
  #recorder: Recorder | undefined
  #isStarted = false
  #startedAt = 0
  #stopRequested = false
  #isFinished = false
  #released = Promise.withResolvers<void>()
  #isReleased = false
  /** The start limit, then the time limit, then the finish limit. */
  #timer: NodeJS.Timeout | undefined
  /** Resolves to the duration in seconds. */
  #finished = Promise.withResolvers<number>()

  constructor(target: Page, onSaving: () => void) {
    this.#target = target.once('closed', this.#targetGone)
    this.#onSaving = onSaving
    this.#sink.on('error', this.#finished.reject)
  }

  async start(options: RecorderOptions, maxSeconds: number): Promise<Container> {
    this.#limitStart()
    const starting = this.#startPage(options)
    const container = await Promise.race([starting, this.#finished.promise.then(() => starting)])
    this.#isStarted = true
    this.#startedAt = performance.now()
    if (this.#stopRequested) this.#askToFinish()
    else this.#setTimer(maxSeconds * 1000, () => this.stop())
    return container
  }

  stop() {
    if (this.#stopRequested) return
    this.#stopRequested = true
    this.#onSaving()
    if (this.#isStarted) this.#askToFinish()
  }

  /**
   * The file, once the page has finished it. Without an end it still plays as far as it was written. A last write that
   * failed must not pass as a whole file.
   */
  async file(extension: string) {
    const duration = await this.#finished.promise.catch((error: unknown) => {
      if (this.#bytes === 0) throw error
      return (performance.now() - this.#startedAt) / 1000
    })
    clearTimeout(this.#timer)
    await finished(this.#sink.end())
    const path = `${this.#path}.${extension}` // or no player opens it, should the project refuse it
    await replaceFile(this.#path, path)
    return { path, duration, bytes: this.#bytes }
  }

  async close() {
    if (this.#isStarted) this.stop()
    else this.#fail('The app closed while recording.')
    await this.#released.promise
  }

  async discard() {
    await finished(this.#sink.destroy()).catch(() => {}) // Windows can't delete an open file
    await removeFolder(this.#directory)
  }

  release() {
    this.#isReleased = true
    this.#released.resolve()
    clearTimeout(this.#timer)
    this.#target.off('closed', this.#targetGone)
    this.#recorder?.page.destroy()
  }

  async #startPage({ capture, hostUrl }: RecorderOptions) {
    const recorder = await capture.openRecorder(this.#target)
    const { page } = recorder
    this.#recorder = recorder
    if (this.#isReleased) page.destroy()
    page.allowsNavigation = () => false
    page.on('process-gone', () => this.#fail(RECORDER_GONE)).once('closed', () => this.#fail(RECORDER_GONE))
    await page.load(hostUrl)
    await installRecorderBridge(page, {
      chunk: (bytes) => this.#write(bytes),
      finished: (seconds) => this.#finish(seconds),
      failed: (message) => this.#fail(message ?? 'The recording failed.'),
    })
    const container = await recorder.allowCapture(() =>
      page.run(`startRecording(${JSON.stringify(SETTINGS)})`),
    )
    this.#limitStart()
    await page.run('awaitEncoder()')
    return container as Container
  }

  #limitStart() {
    this.#setTimer(START_TIMEOUT, () => this.#fail('The recording could not be started.'))
  }

  async #write(bytes: Uint8Array) {
    if (this.#sink.writableEnded) return
    this.#bytes += bytes.length
    await new Promise<void>((resolve, reject) =>
      this.#sink.write(bytes, (error) => (error ? reject(error) : resolve())),
    )
    if (this.#bytes >= GAME_RECORDING_MAX_BYTES) this.stop()
  }

  #askToFinish() {
    if (this.#isFinished) return
    this.#setTimer(FINISH_TIMEOUT, () => this.#fail('The recording could not be finished.'))
    this.#recorder!.page.run('stopRecording()').catch(this.#finished.reject)
  }

  #finish(seconds: number) {
    this.#isFinished = true
    this.stop()
    this.#finished.resolve(seconds)
  }

  #targetGone = () => (this.#isStarted ? this.stop() : this.#fail(GAME_GONE))

  #fail(message: string) {
    this.#finished.reject(new Error(message))
  }

  #setTimer(delay: number, run: () => void) {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(run, delay)
  }
}

async function removeFolder(path: string) {
  await rm(path, { recursive: true, force: true }).catch(() => {}) // the system empties its temporary folder
}
