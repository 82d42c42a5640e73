/*
 * Turns a plugin's unchecked request into an answer about projects, conversations and turns.
 * `handle` validates the input, then narrows step by step: the project list needs no lookup, some
 * operations need only a project, and the rest go to `#inConversation` with caller, project,
 * conversation and signal bundled as one call. Since these steps can wait, operations that change
 * something ask for authorization again late, close to the change. The instance keeps just its
 * services and one event feed, whose cursor links `read` to `events`.
 */
import type { RuntimeEventBus } from '#shared/core/events.ts'
import { textStart } from '#shared/core/text-start.ts'
import { isSameModel, type ModelRef } from '#shared/models/model-ref.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { currentItems, readSettledBranch } from '../../agent/conversation-view.ts'
import type { StoredConversation } from '../../agent/conversations/index.ts'
import type { MessageIntake } from '../../agent/message-intake/index.ts'
import type { ProjectManager } from '../../projects/project-manager/index.ts'
import { conversationPluginSettings, type SettingsSources } from './conversation-settings.ts'
import { EventFeed } from './event-feed.ts'
import { recentMessages } from './recent-messages.ts'
import { validateRequest, type ConversationRequest } from './session-request.ts'

/**
 * Caps the project list and the conversation list alike: of 501 entries the first 500 are returned
 * with `truncated: true`.
 */
const MAX_LISTED = 500
const MAX_NAME = 500

interface Services extends SettingsSources {
  projects: Pick<ProjectManager, 'list' | 'get'>
  intake: Pick<MessageIntake, 'preparePluginMessage'>
  events: RuntimeEventBus
}

interface Caller {
  plugin: string
  /** Rejects once the plugin may no longer use sessions. It runs again just before every change. */
  authorize: () => Promise<void>
}

interface Call extends Caller {
  project: ProjectRecord
  conversation: StoredConversation
  signal: AbortSignal
}

/** Answers a plugin's requests about the person's conversations. A turn, once accepted, belongs to the service. */
export class PluginSessions {
  readonly #services: Services
  /**
   * Shared by all requests, because a cursor carries its feed's epoch: a feed made per request
   * would answer every earlier cursor with a reset.
   */
  readonly #feed: EventFeed

  constructor(services: Services) {
    this.#services = services
    this.#feed = new EventFeed(services.events)
  }

  async handle(caller: Caller, input: unknown, signal: AbortSignal): Promise<object> {
    const { projects, conversations } = this.#services
    const request = validateRequest(input)
    signal.throwIfAborted()
    if (request.operation === 'projects') {
      const all = projects.list()
      const listed = all.slice(0, MAX_LISTED).map(({ id, name }) => ({ id, name: textStart(name, MAX_NAME) }))
      return { projects: listed, truncated: all.length > MAX_LISTED }
    }

    const project = projects.get(request.projectId)
    if (!project) throw new Error('Project not found')
    if (request.operation === 'events') return this.#feed.read(project.id, request, signal)
    if (request.operation === 'conversations') {
      const all = await conversations.list(project)
      const listed = all
        .slice(0, MAX_LISTED)
        .map(({ id, title }) => ({ id, title: textStart(title, MAX_NAME) }))
      return { conversations: listed, truncated: all.length > MAX_LISTED }
    }
    if (request.operation === 'create') {
      await caller.authorize()
      return { id: (await conversations.create(project)).summary.id }
    }

    const conversation = await conversations.get(project, request.conversationId)
    if (!conversation) throw new Error('Conversation not found or archived')
    return this.#inConversation({ ...caller, project, conversation, signal }, request)
  }

  async #inConversation(call: Call, request: ConversationRequest): Promise<object> {
    const { settings } = this.#services
    const { project, conversation } = call
    // Passed along with the change, since `#assertCanChoose` has waited by then and the project or
    // the plugin's access may differ.
    const authorize = () => this.#recheck(call, 'Project changed')
    switch (request.operation) {
      case 'read':
        return this.#read(call)
      case 'send':
        return this.#send(call, request.text)
      case 'stop':
        return this.#stop(call, request.turnId)
      case 'settings':
        return conversationPluginSettings(this.#services, project, conversation)
      case 'model':
        await this.#assertCanChoose(call, request.model)
        await settings.changeModel(project, conversation, request.model, authorize)
        return { changed: true }
      case 'reasoning':
        await this.#assertCanChoose(call, request.model)
        // A level is chosen with a certain model in mind, so that model goes along as `expected`.
        await settings.changeReasoning(project, conversation, request.level, {
          authorize,
          expected: request.model,
        })
        return { changed: true }
    }
  }

  async #read({ project, conversation }: Call) {
    const { agents } = this.#services
    const { cursor } = this.#feed // before the read: a replay from it may repeat a change, but never skips one
    const branch = await readSettledBranch(this.#services, project, conversation)
    const items = currentItems(agents, { project, conversation }, branch)
    return {
      ...recentMessages(items),
      status: agents.agentState(conversation).status,
      needsApproval: items.some((item) => item.type === 'approvalRequest' && item.status === 'inProgress'),
      cursor,
    }
  }

  async #send(call: Call, text: string) {
    const { agents, intake } = this.#services
    const { plugin, project, conversation } = call
    if (agents.isProjectBusy(project.id)) throw new Error('Project is busy; plugin messages are not queued')
    const send = await intake.preparePluginMessage(project, conversation)
    await this.#recheck(call, 'Project changed while sending')
    // Nothing is awaited between the recheck and this call, so no other code can run in between
    // and change the project.
    return { turnId: send(plugin, text) }
  }

  /**
   * Authorization comes first because it waits; the running turn is looked up afterwards, and that
   * same id is compared and cancelled. Without a `turnId`, whatever runs is stopped. Asking for
   * `t1` while `t2` runs stops nothing and returns `stopped: false`.
   */
  async #stop({ project, conversation: { summary }, authorize }: Call, turnId: string | undefined) {
    const { agents } = this.#services
    await authorize()
    const running = agents.activeTurnId(project.id, summary.id)
    if (!running || (turnId !== undefined && turnId !== running)) return { stopped: false }
    await agents.cancel(project.id, summary.id, running)
    return { stopped: true }
  }

  /**
   * Tests against the capped list that plugins see, so a model beyond its first 500 entries is
   * refused.
   */
  async #assertCanChoose({ project, conversation }: Call, model: ModelRef) {
    const { busy, models } = await conversationPluginSettings(this.#services, project, conversation)
    if (busy) throw new Error('Project is busy')
    if (!models.some((each) => isSameModel(each, model))) throw new Error('Model is not available')
  }

  /** The plugin may have been turned off, and the project removed, while the request waited. */
  async #recheck({ project, authorize, signal }: Call, projectChanged: string) {
    signal.throwIfAborted()
    await authorize()
    // Authorization waits too; without this second check, an abort during it would not keep the
    // change from going ahead.
    signal.throwIfAborted()
    // Compares by identity, so a record replaced under the same id counts as changed, just like a
    // removed one.
    if (this.#services.projects.get(project.id) !== project) throw new Error(projectChanged)
  }
}
