/** How many windows show each project: a project is open while one of its event streams is. */
export class OpenProjects {
  #windows = new Map<string, number>()
  #changed: (projectId: string) => void

  /** `changed` is called whenever a project is opened or closed. */
  constructor(changed: (projectId: string) => void) {
    this.#changed = changed
  }

  windows(projectId: string): number {
    return this.#windows.get(projectId) ?? 0
  }

  /** Counts one more window until the returned function is called. */
  opened(projectId: string): () => void {
    this.#count(projectId, 1)
    return () => this.#count(projectId, -1)
  }

  #count(projectId: string, change: number) {
    const windows = this.windows(projectId) + change
    if (windows === 0) this.#windows.delete(projectId)
    else this.#windows.set(projectId, windows)
    this.#changed(projectId)
  }
}
