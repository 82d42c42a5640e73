import { errorMessage } from '#shared/core/error-message.ts'
import type { Shell } from './shell.ts'
import { DesktopUpdatePreparationError } from './updates/update-failure.ts'

const EDITOR_CHECK_FAILED =
  'The background service did not respond. Stopping it may discard unsaved editor changes.'
const CLOSE_NATIVE_EDITOR = 'Save your changes in the editor and close it, then try again.'

/** The orderly quit: the page saves, engine editors are checked, then the services stop. */
export class Shutdown {
  /** A quit was asked for and is being prepared. */
  quitPending = false
  /** The quit under way ends with a relaunch. */
  restartPending = false
  /** The services are being stopped; from now on windows close without asking. */
  quitting = false
  #shell: Shell
  /** Only the process itself still has to end. */
  #isDone = false
  #stopping: Promise<void> | undefined
  /** Shared by all callers; only a failed one is forgotten. */
  #preparation: Promise<void> | undefined

  constructor(shell: Shell) {
    this.#shell = shell
  }

  /** Holds a quit back until the services have stopped, then quits again. */
  allowsQuit(): boolean {
    if (this.#isDone || !this.#shell.daemon) return true
    if (!this.quitPending) void this.#quit()
    return false
  }

  /** Opens the application again after the quit: somebody has started it meanwhile, and that start has ended. */
  openAgain() {
    if (this.restartPending) return
    this.restartPending = true
    if (this.#isDone) this.#shell.platform.application.relaunch()
  }

  /** Rejects when the application must not quit. */
  prepareShutdown({ forUpdate = false } = {}): Promise<void> {
    return (this.#preparation ??= this.#prepare(forUpdate).catch((error) => {
      this.#preparation = undefined
      throw error
    }))
  }

  /** Quits without waiting for the page or a dialog. */
  async force() {
    this.quitPending = this.quitting = true
    this.restartPending = false
    this.#shell.mainWindow.current?.page.destroy()
    await this.stopServices().catch((error) => console.error('Could not stop desktop services', error))
    this.#end()
  }

  /** After an update that stopped the services and then failed, the person goes on with this version. */
  async resumeServices() {
    const { daemon, mainWindow, notifications, updates } = this.#shell
    this.quitting = this.#isDone = false
    this.#stopping = undefined
    this.#preparation = undefined
    mainWindow.send('brivalto:cancel-close')
    notifications.agent.start()
    updates.startChecks()
    await this.#shell.markRunning()
    await daemon?.resume().catch(() => {}) // its failure is the state that the interface shows
    await mainWindow.show()
  }

  /** Why the service must not stop now, after telling the person; `undefined` when it may. */
  async editorShutdownRefusal(): Promise<string | undefined> {
    const { daemon, menuLabels: labels, mainWindow, platform } = this.#shell
    // Without a window nobody could answer, and the quit came from the terminal.
    const windows = mainWindow.current || !platform.showInTab ? platform.windows : undefined
    let editor: string | undefined
    try {
      editor = await daemon?.prepareEditorShutdown()
    } catch (error) {
      const message = labels.editorCheckFailed ?? EDITOR_CHECK_FAILED
      const buttons = [labels.cancel ?? 'Cancel', labels.stopService ?? 'Stop service']
      const answer = await windows?.showMessage(
        { type: 'warning', message, buttons, cancelId: 0 },
        mainWindow.current,
      )
      return answer === 0 ? errorMessage(error) : undefined
    }
    if (editor === undefined) return undefined

    const message = labels.closeNativeEditor ?? CLOSE_NATIVE_EDITOR
    if (windows)
      await windows.showMessage(
        { type: 'info', message, detail: editor, buttons: [labels.ok ?? 'OK'], cancelId: 0 },
        mainWindow.current,
      )
    else console.warn(`${editor} — ${message}`)
    return message
  }

  /** Shared by all callers: nothing may end before the services have. */
  stopServices(): Promise<void> {
    return (this.#stopping ??= this.#stopServices().finally(() => (this.#isDone = true)))
  }

  async #stopServices() {
    const { updates, notifications, games, daemon, signIn, clearRunningMark, logs } = this.#shell
    updates.stopChecks()
    notifications.agent.stop()
    for (const game of games) await game.close()
    await Promise.all([daemon?.stop(), signIn.cancel()])
    await clearRunningMark?.().catch(() => {}) // a launcher also notices that this process has ended
    await Promise.all([logs.daemon.close(), logs.main.close()])
  }

  async #quit() {
    const { platform, mainWindow } = this.#shell
    this.quitPending = true
    try {
      await this.prepareShutdown()
    } catch {
      // The page or a dialog has told the person why.
      this.quitPending = this.restartPending = false
      platform.application.emit('quit-cancelled')
      return await mainWindow.show()
    }
    this.#end()
  }

  #end() {
    const { application } = this.#shell.platform
    if (this.restartPending) application.relaunch()
    application.quit()
  }

  async #prepare(forUpdate: boolean) {
    try {
      await this.#saveWork()
    } catch (error) {
      throw forUpdate ? new DesktopUpdatePreparationError('save', error) : error
    }
    this.quitting = true
    // A paid order may hold the service for ten seconds. Before a restart the page says meanwhile that it saves.
    if (!forUpdate && !this.restartPending) this.#shell.mainWindow.current?.page.destroy()
    try {
      await this.stopServices()
    } catch (error) {
      console.error('Could not stop desktop services', error)
      if (forUpdate) throw new DesktopUpdatePreparationError('shutdown', error) // the updater resumes them
    }
  }

  async #saveWork() {
    const { mainWindow } = this.#shell
    await mainWindow.save()
    if (this.quitting) return // forced meanwhile
    try {
      const refusal = await this.editorShutdownRefusal()
      if (refusal !== undefined) throw new Error(refusal)
    } catch (error) {
      mainWindow.send('brivalto:cancel-close')
      throw error
    }
  }
}
