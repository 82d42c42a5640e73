import type { PreviewDiagnostic, PreviewSource } from '#shared/preview/preview-state.ts'

const MAX_DIAGNOSTICS = 32
/** Stands for every page that was opened without a client. */
export const DEFAULT_CLIENT = 'default'

/** `diagnostics` is given while any of them belongs to a named client. */
export type OnDiagnostic = (diagnostic?: PreviewDiagnostic, diagnostics?: PreviewDiagnostic[]) => void

interface Page {
  client: string
  source: PreviewSource
  path: string
}

/** The problems that a preview shows now: at most one for each path of a client. */
export class PageDiagnostics {
  #problems = new Map<string, PreviewDiagnostic>()
  #publish: OnDiagnostic

  constructor(publish: OnDiagnostic) {
    this.#publish = publish
  }

  /** Sets the problem of a path, in the place of its earlier one. */
  set(page: Page | undefined, pathname: string, problem: PreviewDiagnostic) {
    const client = page?.client ?? DEFAULT_CLIENT
    const named = page && client !== DEFAULT_CLIENT && { client, source: page.source, path: page.path }
    this.#problems.set(`${client}:${pathname}`, { ...problem, ...named })
    if (this.#problems.size > MAX_DIAGNOSTICS) this.#problems.delete(this.#problems.keys().next().value!)
    this.#announce()
  }

  clear(client: string, pathname: string) {
    if (this.#problems.delete(`${client}:${pathname}`)) this.#announce()
  }

  clearClient(client: string) {
    const keys = [...this.#problems.keys()].filter((key) => key.startsWith(`${client}:`))
    for (const key of keys) this.#problems.delete(key)
    if (keys.length > 0) this.#announce()
  }

  /** The client's page is shown in another place now. */
  move(client: string, source: PreviewSource) {
    for (const [key, problem] of this.#problems) {
      if (problem.client === client) this.#problems.set(key, { ...problem, source })
    }
    this.#announce()
  }

  #announce() {
    const problems = [...this.#problems.values()]
    if (problems.some(({ client }) => client !== undefined)) this.#publish(problems.at(-1), problems)
    else this.#publish(problems.at(-1))
  }
}
