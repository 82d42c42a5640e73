/*
 * Carries out what a runtime event means for the window beyond the conversation's turns: toasts,
 * panels, lists, revisions and fresh reads from the service. `apply` picks the case by type and
 * doesn't wait for requests. Their answers come later through `#read`, which drops them once the
 * signal is aborted. Counters on the instance tell whether an answer has been overtaken, so one
 * instance has to serve a whole subscription. `readRunning` asks for what was already going on
 * before the events began, and is called again after a reset.
 */
import type { RuntimeEventData } from '#shared/core/event-data.ts'
import type { RuntimeEvent } from '#shared/core/events.ts'
import { getUnfinishedCheckpoint } from '../../client/requests/checkpoints.ts'
import { listConversations } from '../../client/requests/conversations.ts'
import { listRunningCommands } from '../../client/requests/plugin-pages.ts'
import { getProject } from '../../client/requests/projects.ts'
import { getPublishState } from '../../client/requests/publishing.ts'
import { setWorkspaceVersion } from '../../client/workspace-versions.ts'
import { t } from '../../i18n/translate.ts'
import { refreshModelCatalogs } from '../../widgets/models/model-catalog-store.ts'
import '../frame/texts.ts'
import '../texts.ts'
import { focusComposer } from '../commands/next-message.ts'
import { rateLimiter } from '../plugins/rate-limiter.ts'
import { cancelServiceRequest, takeServiceRequest } from '../plugins/service-requests/index.ts'
import { openPluginPanel } from '../plugins/window-panels.ts'
import type { FileChange, ProjectWindow } from '../window/project-window.ts'

const NOTICE_LIMIT = { count: 5, time: 10_000 }
const MAX_CHANGED_PATHS = 200
const MAX_LINK_LENGTH = 2000
const MAX_PICKS = 6

/** The side effects of events on the window, outside the conversation's state. */
export class EventEffects {
  #window: ProjectWindow
  #stopped: AbortSignal
  /**
   * Each plugin gets its own limiter at its first notice, so that a talkative one doesn't use up
   * the share of the others.
   */
  #noticeLimits = new Map<string, () => boolean>()
  /**
   * The file and values of the latest tuning event, as JSON. It starts undefined, so the first
   * such event raises the workspace revision.
   */
  #savedTuning: string | undefined
  #publishEnds = 0
  #listReads = 0
  /**
   * Raised by events and by reads alike, so that an answer counts only if neither has come since
   * it was asked for.
   */
  #commandReads = 0

  constructor(projectWindow: ProjectWindow, stopped: AbortSignal) {
    this.#window = projectWindow
    this.#stopped = stopped
  }

  apply(event: RuntimeEvent) {
    const projectWindow = this.#window
    switch (event.type) {
      case 'project.removed':
        if (projectWindow.state.removing) return // it leaves for Home
        return projectWindow.dispatch({ type: 'fatal', message: t('projectShell.removed') })
      case 'project.plugins.changed':
        return projectWindow.raisePluginsRevision()
      case 'project.files.changed':
        return projectWindow.set({
          changedFiles: mergeChangedPaths(projectWindow.state.changedFiles, event.data),
        })
      case 'plugin.notice':
        return this.#showNotice(event.data)
      case 'plugin.panel.open': {
        const { plugin, panel, state, expires } = event.data
        // A panel is opened only while the request is still current: an event handled after
        // `expires` does nothing.
        return Date.now() <= expires ? void openPluginPanel(projectWindow, plugin, panel, state) : undefined
      }
      case 'plugin.panel.capture':
      case 'plugin.draft.capture':
      case 'plugin.page.tool':
        return void takeServiceRequest(projectWindow, event)
      case 'plugin.panel.capture.cancel':
      case 'plugin.page.tool.cancel':
        return cancelServiceRequest(event.data.request)
      case 'plugin.command.progress': {
        const { command, message, url } = event.data
        projectWindow.set({ commandProgress: { command, message } })
        // The progress line is shown in either case; the link is added only if it passes the
        // check.
        return url && isOpenableLink(url) ? projectWindow.set({ openLink: { url, message } }) : undefined
      }
      case 'plugin.commands.running': {
        // Makes any answer to `listRunningCommands` that is still on its way stale, as this list
        // is newer.
        this.#commandReads++
        const { commands } = event.data
        // Has to be worked out before `set` replaces the old list. Going from 2 commands to 1
        // counts as an end.
        const hasEnded = commands.length < projectWindow.state.runningCommands.length
        projectWindow.set({ runningCommands: commands })
        // What was drawn meanwhile couldn't be saved. The panel shows a failure itself.
        if (hasEnded) projectWindow.savePanel?.()?.catch(() => {})
        return
      }
      case 'plugin.command.ended':
        return void import('../plugins/commands/run-command.ts').then(({ reportCommandEnd }) =>
          reportCommandEnd(projectWindow, event.data),
        )
      case 'workspace.restored':
        return this.#workspaceRestored(event)
      case 'preview.tuning': {
        // The window gets every tuning state, but the workspace revision rises only when the file
        // or the values differ from the last ones. Other changes in the state don't touch it.
        projectWindow.set({ tuning: event.data })
        const { file, values } = event.data
        const saved = JSON.stringify([file, values])
        if (saved !== this.#savedTuning) projectWindow.raiseWorkspaceRevision()
        this.#savedTuning = saved
        return
      }
      case 'preview.picked':
        return this.#picked(event.data)
      case 'publish.started':
        return projectWindow.set({ publishing: true })
      case 'publish.completed':
      case 'publish.error':
        // A failure shares the steps below but gets no toast here.
        if (event.type === 'publish.completed' && !this.#tellsOfPublication())
          projectWindow.host.toast({ title: t('workspace.published'), tone: 'success' })
        this.#publishEnds++
        return projectWindow.set({ publishing: false })
      case 'conversation.renamed': {
        const { conversation } = event.data
        const conversations = projectWindow.state.conversations.map((each) =>
          each.id === conversation.id ? conversation : each,
        )
        // The new name shows at once from the event's own data; the read that follows brings the
        // rest of the list up to date.
        projectWindow.set({ conversations })
        return this.#readConversations()
      }
      case 'conversations.changed':
        return this.#readConversations()
      case 'item.completed':
        // A model that refused an image is asked again without it, and listed as one that sees none.
        return event.data.item.type === 'retry' ? refreshModelCatalogs() : undefined
      case 'agent.completed':
      case 'agent.cancelled':
      case 'agent.error':
        // The provider or another window may have changed the list, from which a replacement is offered.
        if (event.type === 'agent.error' && event.data.code === 'model_unavailable') refreshModelCatalogs()
        projectWindow.raiseWorkspaceRevision()
        return this.#readConversations()
      case 'agent.started':
        return this.#readConversations()
      default:
        return
    }
  }

  /** A publication and a plugin's command go on without the window that began them. */
  readRunning() {
    const projectWindow = this.#window
    // Remembered before asking. If a publication ends while the answer is on its way, the count
    // goes from 2 to 3, say, and the answer can't set `publishing` back to true. A window that
    // publishes itself keeps its own state too.
    const ends = this.#publishEnds
    this.#read(getPublishState(projectWindow.projectId), ({ publishing }) => {
      if (ends === this.#publishEnds && !projectWindow.state.publishesHere) projectWindow.set({ publishing })
    })
    const read = ++this.#commandReads
    this.#read(listRunningCommands(projectWindow.projectId), (runningCommands) => {
      if (read === this.#commandReads) projectWindow.set({ runningCommands })
    })
  }

  /**
   * The window that publishes has its dialog, and may have had the answer before this event. Another one, or this one
   * after a reload, has no other word of it.
   */
  #tellsOfPublication() {
    const { publishesHere, publishDialog } = this.#window.state
    return publishesHere || publishDialog === 'success'
  }

  #showNotice({ plugin, message, tone }: RuntimeEventData['plugin.notice']) {
    // The limiter must be kept in the map, since a new one for each notice would never reach its
    // count. A notice over the limit is dropped, not shown later.
    const allows = this.#noticeLimits.get(plugin) ?? rateLimiter(NOTICE_LIMIT.count, NOTICE_LIMIT.time)
    this.#noticeLimits.set(plugin, allows)
    if (!allows()) return
    this.#window.host.toast({
      title: plugin,
      description: message,
      tone: tone === 'danger' ? 'danger' : undefined,
    })
  }

  #workspaceRestored({ data: { version } }: RuntimeEvent<'workspace.restored'>) {
    const projectWindow = this.#window
    const { projectId } = projectWindow
    // The version is also stored outside the window's state, from where the pump takes it again
    // after a reset.
    setWorkspaceVersion(projectId, version)
    projectWindow.set({ workspaceVersion: version })
    projectWindow.raiseWorkspaceRevision()
    this.#read(getProject(projectId), (project) =>
      projectWindow.dispatch({ type: 'project-updated', project }),
    )
    this.#read(getUnfinishedCheckpoint(projectId), (unfinishedRestore) =>
      projectWindow.set({ unfinishedRestore }),
    )
  }

  #picked({ client, pick }: RuntimeEventData['preview.picked']) {
    const { pickingClient, picks } = this.#window.state
    // A pick made for another client leaves this window's picking as it is.
    if (pickingClient !== client) return
    // Picking ends even when the event brings no pick; then the chat isn't opened and the list
    // stays.
    this.#window.set({ pickingClient: undefined })
    if (!pick) return
    // Path and selector together identify a pick. A known one isn't added twice, but still brings
    // the person to the composer.
    const isKnown = picks.some((kept) => kept.path === pick.path && kept.selector === pick.selector)
    // The newest are kept at the end, so a seventh pick pushes out the oldest.
    if (!isKnown) this.#window.set({ picks: [...picks, pick].slice(-MAX_PICKS) })
    this.#window.host.showPanel('chat')
    focusComposer(this.#window)
  }

  /** An answer that a later event has overtaken is dropped: it may lack what that event told. */
  #readConversations() {
    // If reads 4 and 5 are both under way and the answer to 4 comes last, it finds the counter at
    // 5 and is ignored.
    const read = ++this.#listReads
    this.#read(listConversations(this.#window.projectId), (conversations) => {
      if (read === this.#listReads) this.#window.set({ conversations })
    })
  }

  /** A failed read is ignored: the next event or reset reads again. */
  #read<Value>(reading: Promise<Value>, use: (value: Value) => void) {
    // The signal is looked at when the answer arrives, not when the request is made, so a window
    // that has moved on isn't changed.
    void reading.then(
      (value) => this.#stopped.aborted || use(value),
      () => {},
    )
  }
}

export function mergeChangedPaths(
  accumulated: FileChange | undefined,
  { paths, truncated = false }: RuntimeEventData['project.files.changed'],
): FileChange {
  // The first batch is copied in the order it came, with its own flag; sorting and the limit apply
  // once a second one is merged.
  if (!accumulated) return { paths: [...paths], truncated }
  // With 150 paths kept and 100 new ones, 20 of them shared, the union has 230. The first 200 in
  // sorted order stay and `truncated` becomes true. Once true, it stays so through later merges.
  const union = [...new Set([...accumulated.paths, ...paths])].toSorted()
  return {
    paths: union.slice(0, MAX_CHANGED_PATHS),
    truncated: accumulated.truncated || truncated || union.length > MAX_CHANGED_PATHS,
  }
}

function isOpenableLink(url: string) {
  // The length is checked first, so an overlong text isn't parsed. `URL.parse` gives null for what
  // isn't a URL, which makes the comparison false instead of throwing.
  return url.length <= MAX_LINK_LENGTH && URL.parse(url)?.protocol === 'https:'
}
