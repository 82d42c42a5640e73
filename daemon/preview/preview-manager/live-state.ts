import type { RuntimeEventBus } from '#shared/core/events.ts'
import { definedOnly } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import type { PreviewDiagnostic, PreviewSource, PreviewState } from '#shared/preview/preview-state.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { OutputTail } from './project-program.ts'

/** Throttles log events to four a second. */
const LOG_DELAY = 250
const MAX_PAGES = 32

/** The preview's state on the project's record; every change is published whole. */
export class LiveState {
  #project: ProjectRecord
  #events: Pick<RuntimeEventBus, 'publish'>
  #output = new OutputTail()
  #logTimer: NodeJS.Timeout | undefined

  constructor(project: ProjectRecord, events: Pick<RuntimeEventBus, 'publish'>) {
    this.#project = project
    this.#events = events
  }

  /** Resets the state for a new run. */
  begin(directory: string) {
    this.#output = new OutputTail()
    this.#project.preview = {
      status: 'starting',
      phase: 'checking',
      startedAt: new Date().toISOString(),
      directory,
      logs: '',
    }
    this.#publish()
  }

  /** A field set to `undefined` is removed. */
  update(changes: Partial<PreviewState>) {
    this.#project.preview = definedOnly({ ...this.#project.preview, ...changes })
    this.#publish()
  }

  log(text: string) {
    this.#output.add(text)
    this.#logTimer ??= setTimeout(() => this.#publish(), LOG_DELAY).unref()
  }

  showProblems(diagnostic?: PreviewDiagnostic, diagnostics?: PreviewDiagnostic[]) {
    const { status, ...shown } = this.#project.preview
    const isShown = sameJson(diagnostics ?? diagnostic, shown.diagnostics ?? shown.diagnostic)
    if (status === 'ready' && !isShown) this.update({ diagnostic, diagnostics })
  }

  /** Records the path that one of the game's clients is showing. */
  showPage(client: string, source: PreviewSource, path: string) {
    const { status, pages = [] } = this.#project.preview
    if (status !== 'ready' || pages.some((page) => page.client === client && page.path === path)) return
    const others = pages.filter((page) => page.client !== client)
    this.update({ pages: [...others, { client, source, path }].slice(-MAX_PAGES) })
  }

  close() {
    clearTimeout(this.#logTimer)
    this.#logTimer = undefined
  }

  #publish() {
    this.close()
    const { preview } = this.#project
    if (preview.logs !== undefined) preview.logs = this.#output.toString()
    this.#events.publish(this.#project.id, 'preview.updated', { preview: structuredClone(preview) })
  }
}
