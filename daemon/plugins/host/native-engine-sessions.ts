import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { realpath } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { EngineStartOptions } from '#shared/plugins/host/extension-host-protocol.ts'
import { isInside } from '../../core/files/contained-path.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { registerProjectProcess, terminateProjectProcess } from '../../core/processes/process-lifecycle.ts'
import { projectProcessEnvironment } from '../../core/processes/project-environment.ts'

export class OpenEditorError extends RequestError {
  readonly editor: string

  constructor(editor: string) {
    super(409, `Save your work and close ${editor} before removing this project.`, { editor })
    this.editor = editor
  }
}

/** The extension host that asked for an engine. */
interface Owner {
  hold(): () => void
}

interface EngineSession {
  owner: Owner
  project: string
  plugin: string
  /** The number that the host gave the session. */
  id: number
}

interface Engine extends EngineSession {
  label: string
  stop(): Promise<void>
}

/**
 * The long-running programs that plugins open for the person, such as a game engine's editor. They may hold unsaved
 * work, so their project can't be removed and the application can't quit while one runs.
 */
export class NativeEngineSessions {
  #environment: NodeJS.ProcessEnv
  #engines = new Set<Engine>()
  #removals = new Set<{ root: string }>()
  #isShuttingDown = false

  constructor(environment: NodeJS.ProcessEnv) {
    this.#environment = environment
  }

  /** Resolves once the program has started. */
  async start(session: EngineSession, { executable, args, cwd, label }: EngineStartOptions): Promise<void> {
    const { owner, project, plugin } = session
    if (this.#isShuttingDown || this.#removals.values().some(({ root }) => isInside(project, root)))
      throw new Error('The project is closing')
    const running = this.#find((engine) => engine.project === project && engine.plugin === plugin)
    if (running) throw new Error(`${running.label} is already running for this plugin`)

    const child = spawn(executable, args, {
      cwd: cwd ?? project,
      env: projectProcessEnvironment(this.#environment),
      stdio: 'ignore',
      detached: process.platform !== 'win32',
    })
    registerProjectProcess(child)
    const release = owner.hold()
    let stopping: Promise<void> | undefined
    const engine: Engine = {
      ...session,
      label: label || 'A native engine',
      stop: () =>
        (stopping ??= terminateProjectProcess(child).catch((error: unknown) => {
          stopping = undefined
          throw error
        })),
    }
    // Listed before the spawn is confirmed, so that an overlapping start finds it.
    this.#engines.add(engine)
    const forget = () => {
      this.#engines.delete(engine)
      release()
    }
    child.once('close', forget)
    await once(child, 'spawn').catch((error: unknown) => {
      forget()
      throw error
    })
  }

  /** What is left out matches every engine. */
  async stop(owner?: Owner, plugin?: string, id?: number): Promise<void> {
    const matching = [...this.#engines].filter(
      (engine) =>
        engine.owner === (owner ?? engine.owner) &&
        engine.plugin === (plugin ?? engine.plugin) &&
        engine.id === (id ?? engine.id),
    )
    await Promise.all(matching.map((engine) => engine.stop()))
  }

  /** Throws while an engine runs in the folder or below it. Otherwise none starts there until the result is called. */
  async guardRemoval(folder: string): Promise<() => void> {
    const removal = { root: await realpath(folder).catch(ifMissing(resolve(folder))) }
    const open = this.#find(({ project }) => isInside(project, removal.root))
    if (open) throw new OpenEditorError(open.label)
    this.#removals.add(removal)
    return () => void this.#removals.delete(removal)
  }

  /** The label of an engine that still runs. When there is none, none starts until `cancelShutdown`. */
  prepareShutdown(): string | undefined {
    const [open] = this.#engines
    if (!open) this.#isShuttingDown = true
    return open?.label
  }

  cancelShutdown() {
    this.#isShuttingDown = false
  }

  #find(matches: (engine: Engine) => boolean) {
    return this.#engines.values().find(matches)
  }
}
