import type { ProjectRecord } from '#shared/projects/project-record.ts'

/** Builds the web version of a project whose plugin can; nothing when the plugin makes none. */
export type BuildWebVersion = (
  project: ProjectRecord,
  signal: AbortSignal,
  log: (message: string) => void,
) => Promise<{ directory: string; entry: string } | undefined>

/** Plugins' builds of web versions. One that was cancelled runs until its plugin lets go of the files. */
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
