import type { ActivitySnapshot } from '#shared/projects/project-activity.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { readGeneralPreferences } from '../../client/general-preferences.ts'

/** Knows which projects have an agent at work, from one snapshot to the next. */
export class RunWatcher {
  #running: ReadonlySet<string> = new Set()
  /** What the shell was told last. */
  #keepsAwake: boolean | undefined
  #onFinished: (projectId: string, name: string | undefined) => void

  constructor(onFinished: (projectId: string, name: string | undefined) => void) {
    this.#onFinished = onFinished
  }

  receive({ activity, names }: ActivitySnapshot) {
    const running = new Set(activity.map(({ projectId }) => projectId))
    for (const projectId of this.#running.difference(running)) {
      this.#onFinished(projectId, names.find(({ id }) => id === projectId)?.name)
    }
    this.#running = running
    this.updateKeepAwake()
  }

  updateKeepAwake() {
    const wanted = this.#running.size > 0 && readGeneralPreferences().keepAwake
    if (wanted === this.#keepsAwake) return
    this.#keepsAwake = wanted
    void desktopBridge()
      ?.setKeepAwake?.(wanted)
      .catch(() => {}) // the computer may then fall asleep, as it does by itself
  }

  close() {
    this.#running = new Set()
    if (this.#keepsAwake) this.updateKeepAwake()
  }
}
