import type { ProjectRecord } from '#shared/projects/project-record.ts'

/** Builds a project's web version through its plugin; `undefined` when the plugin has no web build. */
export type BuildWebVersion = (
  project: ProjectRecord,
  signal: AbortSignal,
  log: (message: string) => void,
) => Promise<{ directory: string; entry: string } | undefined>

/** Plugins' web builds. A cancelled build counts as running until its plugin has stopped writing. */
export class WebBuilds {
  #build: BuildWebVersion
  #running = new Map<string, Promise<unknown>>()

  constructor(build: BuildWebVersion) {
    this.#build = build
  }

  run(...request: Parameters<BuildWebVersion>): ReturnType<BuildWebVersion> {
    const { id } = request[0]
    const building = this.#build(...request)
    this.#running.set(id, building)
    const settled = () => {
      if (this.#running.get(id) === building) this.#running.delete(id)
    }
    building.then(settled, settled)
    return building
  }

  async settled({ id }: ProjectRecord): Promise<void> {
    while (this.#running.has(id)) await this.#running.get(id)!.catch(() => {})
  }
}
