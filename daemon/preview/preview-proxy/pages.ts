import type { ServerResponse } from 'node:http'
import { sameJson } from '#shared/core/same-json.ts'
import type { GameTuningValue } from '#shared/preview/game-tuning.ts'
import type { PreviewPick } from '#shared/preview/preview-element-context.ts'
import type { GamepadKeyMap } from '#shared/preview/preview-input.ts'
import { previewPagePath } from '#shared/preview/preview-page.ts'
import type { PreviewDiagnostic, PreviewSource } from '#shared/preview/preview-state.ts'
import { isPagePath, type BridgeMessage } from './bridge-message.ts'
import { DEFAULT_CLIENT, PageDiagnostics, type OnDiagnostic } from './page-diagnostics.ts'

const MAX_PAGES = 64
const MAX_RESOURCES = 512

/** One load of a page of the game. */
export interface PageContext {
  /** Where it is shown: an editor's panel, a Play window, a playtest. */
  client: string
  source: PreviewSource
  path: string
  /** An agent is playing: the person's tuning values and input map don't apply. */
  playtest: boolean
  /** The reload revision when the page loaded. Files may change again before its stream connects. */
  reload: number
}

export interface PageListener {
  onDiagnostic: OnDiagnostic
  /** Whether the page is alive, by its number. */
  onActivity?(page: string, active: boolean): void
  /** No pick: the person chose nothing. */
  onPick?(client: string, pick?: PreviewPick): void
  onNavigation?(client: string, source: PreviewSource, path: string): void
  /** Whether any page's game takes tuning values. */
  onTuningConnected?(connected: boolean): void
}

/**
 * The pages of a preview, numbered as they load. Only a client's newest page counts: messages of an earlier one are
 * acknowledged and ignored, unless the browser restores it from its back/forward cache. Pages without a client all
 * count, since each may be another player's.
 */
export class PreviewPages {
  #listener: PageListener
  #diagnostics: PageDiagnostics
  #pages = new Map<number, PageContext>()
  #current = new Map<string, number>()
  /** Which page requested each URL. Nested requests from scripts and styles have only that URL as their referrer. */
  #resources = new Map<string, number>()
  #streams = new Map<number, ServerResponse>()
  #picking = new Set<string>()
  #listening = new Set<number>()
  #tuning: Record<string, GameTuningValue> = {}
  #inputMap: GamepadKeyMap | null = null
  #isClosed = false
  /** 0 before any page. */
  newest = 0
  /** Rises with every reload that pages are asked for. */
  revision: number

  constructor(listener: PageListener, revision: number) {
    this.#listener = listener
    this.revision = revision
    this.#diagnostics = new PageDiagnostics((...problems) => listener.onDiagnostic(...problems))
  }

  get(page: number): PageContext | undefined {
    return this.#pages.get(page)
  }

  currentOf(client: string | undefined): number | undefined {
    return client === undefined ? undefined : this.#current.get(client)
  }

  whichAskedFor(resource: string): number | undefined {
    return this.#resources.get(resource)
  }

  remember(resource: string, page: number) {
    this.#resources.set(resource, page)
    if (this.#resources.size > MAX_RESOURCES) this.#resources.delete(this.#resources.keys().next().value!)
  }

  /** Registers a page load, which supersedes the client's earlier page. */
  open(context: PageContext): number {
    const earlier = context.client === DEFAULT_CLIENT ? undefined : this.#current.get(context.client)
    if (earlier !== undefined) this.#leave(earlier)
    const page = ++this.newest
    this.#pages.set(page, context)
    this.#current.set(context.client, page)
    this.#listener.onActivity?.(String(page), true)
    if (this.#pages.size > MAX_PAGES) this.#evict(this.#pages.keys().next().value!)
    return page
  }

  report(page: number, pathname: string, problem: PreviewDiagnostic) {
    if (this.#mayReport(page)) this.#diagnostics.set(this.#pages.get(page), pathname, problem)
  }

  clearReport(page: number, pathname: string) {
    if (this.#mayReport(page))
      this.#diagnostics.clear(this.#pages.get(page)?.client ?? DEFAULT_CLIENT, pathname)
  }

  /** Registers a page's event stream. Returns false for a superseded page. */
  connect(page: number, stream: ServerResponse): boolean {
    const context = this.#pages.get(page)
    if (this.#isClosed || !context || !this.#isCurrent(page)) return false
    this.#disconnect(page)
    stream.writeHead(200, {
      'content-type': 'text/event-stream',
      'cache-control': 'no-store',
      connection: 'keep-alive',
    })
    send(stream, {
      reload: this.revision,
      pick: this.#picking.has(context.client),
      ...(!context.playtest && { tuning: this.#tuning, inputMap: this.#inputMap }),
    })
    this.#streams.set(page, stream)
    stream.once('close', () => {
      if (this.#streams.get(page) === stream) this.#disconnect(page)
    })
    return true
  }

  receive(page: number, message: BridgeMessage, bridgePath: string) {
    const context = this.#pages.get(page)
    if (!context) return
    if (message.type === 'resume') {
      this.#current.set(context.client, page)
      // Its frames may have loaded since, and are evicted first.
      this.#pages.delete(page)
      this.#pages.set(page, context)
    }
    if (this.#isClosed || !this.#isCurrent(page)) return

    const { client } = context
    this.#listener.onActivity?.(String(page), message.type !== 'close')
    if (message.type === 'source') {
      context.source = message.source
      this.#diagnostics.move(client, message.source)
    }
    if (message.type === 'pick' && this.#picking.delete(client))
      this.#listener.onPick?.(client, message.pick ?? undefined)
    if (message.type === 'tuning') this.#listen(page, context)
    if (message.type === 'diagnostic') {
      if (message.diagnostic) this.report(page, bridgePath, message.diagnostic)
      else if (message.diagnostic === null) this.#diagnostics.clearClient(client)
    }
    if (message.path !== undefined && isPagePath(message.path)) {
      context.path = previewPagePath(message.path)
      this.#listener.onNavigation?.(client, context.source, context.path)
    }
    if (message.type === 'close') {
      this.#diagnostics.clearClient(client)
      this.#disconnect(page)
    }
  }

  setPicking(client: string, active: boolean) {
    if (active) this.#picking.add(client)
    else this.#picking.delete(client)
    const stream = this.#streams.get(this.#current.get(client) ?? 0)
    if (stream) send(stream, { reload: this.revision, pick: active })
  }

  setTuning(values: Record<string, GameTuningValue>) {
    if (sameJson(values, this.#tuning)) return
    this.#tuning = values
    this.#tellPlayers({ tuning: values })
  }

  setInputMap(map: GamepadKeyMap | null) {
    if (sameJson(map, this.#inputMap)) return
    this.#inputMap = map
    this.#tellPlayers({ inputMap: map })
  }

  reload() {
    this.revision++
    for (const stream of this.#streams.values()) send(stream, { reload: this.revision })
  }

  close() {
    this.#isClosed = true
    for (const page of this.#streams.keys()) this.#disconnect(page)
    for (const page of this.#pages.keys()) this.#listener.onActivity?.(String(page), false)
  }

  #isCurrent(page: number) {
    const context = this.#pages.get(page)
    if (!context) return false
    return context.client === DEFAULT_CLIENT || this.#current.get(context.client) === page
  }

  /** Until a page has loaded, everything belongs to page 0. */
  #mayReport(page: number) {
    return !this.#isClosed && (page === 0 || this.#isCurrent(page))
  }

  #leave(page: number) {
    if (this.#isCurrent(page)) this.#diagnostics.clearClient(this.#pages.get(page)!.client)
    this.#disconnect(page)
    this.#listener.onActivity?.(String(page), false)
  }

  #evict(page: number) {
    this.#leave(page)
    if (this.#isCurrent(page)) this.#current.delete(this.#pages.get(page)!.client)
    this.#pages.delete(page)
  }

  #disconnect(page: number) {
    const stream = this.#streams.get(page)
    this.#streams.delete(page)
    stream?.end()
    if (this.#listening.delete(page) && this.#listening.size === 0) this.#listener.onTuningConnected?.(false)
  }

  #listen(page: number, { playtest }: PageContext) {
    if (playtest || !this.#streams.has(page) || this.#listening.has(page)) return
    this.#listening.add(page)
    if (this.#listening.size === 1) this.#listener.onTuningConnected?.(true)
  }

  /** Sends a change to every page except those that an agent plays. */
  #tellPlayers(change: Record<string, unknown>) {
    for (const [page, stream] of this.#streams) {
      if (!this.#pages.get(page)?.playtest) send(stream, { reload: this.revision, ...change })
    }
  }
}

function send(stream: ServerResponse, frame: Record<string, unknown>) {
  stream.write(`data: ${JSON.stringify(frame)}\n\n`)
}
