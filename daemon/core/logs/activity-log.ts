import type { FastifyBaseLogger } from 'fastify'
import type { ThreadItem } from '#shared/agent/turns.ts'
import type { RuntimeEventData } from '#shared/core/event-data.ts'
import type { RuntimeEvent } from '#shared/core/events.ts'
import type { LogRedactor } from '#shared/core/redaction/log-redaction.ts'
import type { PreviewState } from '#shared/preview/preview-state.ts'

const MAX_DETAIL_LENGTH = 1000
const MAX_PREVIEW_OUTPUT = 2000
const MAX_TOOL_ERROR = 500

/** Logs what agents, previews and publishing did, but never prompts or file contents. */
export class ActivityLog {
  #logger: Pick<FastifyBaseLogger, 'info' | 'warn'>
  #redact: LogRedactor
  #now: () => number
  #turnStarts = new Map<string, number>()
  #previewStatus = new Map<string, string>()

  constructor(logger: Pick<FastifyBaseLogger, 'info' | 'warn'>, redact: LogRedactor, now = Date.now) {
    this.#logger = logger
    this.#redact = redact
    this.#now = now
  }

  /** Runs inside event publishing, so it never throws. */
  event(event: RuntimeEvent) {
    try {
      this.#record(event)
    } catch (error) {
      try {
        this.#logger.warn({ err: error, type: event.type }, 'Could not log activity')
      } catch {
        // A logging failure must not keep the event from its other listeners.
      }
    }
  }

  #record(event: RuntimeEvent) {
    const { projectId, conversationId, turnId, type, data } = event
    const scope = { projectId, ...(conversationId && { conversationId }), ...(turnId && { turnId }) }
    switch (type) {
      case 'agent.started':
        this.#turnStarts.set(turnKey(event), this.#now())
        return this.#logger.info({ ...scope, ...turnStart(data) }, 'Agent turn started')
      case 'agent.completed':
        return this.#logger.info({ ...scope, ...this.#duration(event) }, 'Agent turn completed')
      case 'agent.cancelled':
        return this.#logger.info({ ...scope, ...this.#duration(event) }, 'Agent turn cancelled')
      case 'agent.error': {
        const { code, diagnostics } = data
        const reason = {
          error: this.#detail(data.error),
          ...(code && { code }),
          ...(diagnostics ? { diagnostics } : {}),
        }
        return this.#logger.warn({ ...scope, ...this.#duration(event), ...reason }, 'Agent turn failed')
      }
      case 'conversation.model.changed': {
        const { provider, id } = data.item.model
        return this.#logger.info({ ...scope, model: `${provider}/${id}` }, 'Conversation model changed')
      }
      case 'item.started':
        return this.#retry(scope, data.item)
      case 'item.completed':
        return this.#failedTool(scope, data.item)
      case 'preview.updated':
        return this.#preview(projectId, data.preview)
      case 'publish.started':
        return this.#logger.info(scope, 'Publish started')
      case 'publish.completed':
        return this.#logger.info(scope, 'Publish completed')
      case 'publish.error':
        return this.#logger.warn({ ...scope, error: this.#detail(data.error) }, 'Publish failed')
      default:
    }
  }

  #retry(scope: object, item: ThreadItem) {
    if (item.type !== 'retry') return
    const { attempt, maxAttempts, delayMs } = item
    const { code, message } = item.error
    const fields = { attempt, maxAttempts, delayMs, ...(code && { code }), error: this.#detail(message) }
    this.#logger.warn({ ...scope, ...fields }, 'Model request will be retried')
  }

  #failedTool(scope: object, item: ThreadItem) {
    if ((item.type !== 'dynamicToolCall' && item.type !== 'mcpToolCall') || item.status !== 'failed') return
    const server = item.type === 'mcpToolCall' && item.server
    const error = this.#redact(item.output ?? '', { maxLength: MAX_TOOL_ERROR, tail: true })
    this.#logger.warn({ ...scope, tool: item.tool, ...(server && { server }), error }, 'Agent tool failed')
  }

  #preview(projectId: string, preview: PreviewState) {
    const { status, phase, manager, command, stopReason, error, logs } = preview
    if (this.#previewStatus.get(projectId) === status) return
    this.#previewStatus.set(projectId, status)
    const fields = {
      projectId,
      status,
      ...(manager && { manager }),
      ...(command && { command }),
      ...(stopReason && { stopReason }),
    }
    if (status !== 'error') return this.#logger.info(fields, `Preview ${status}`)
    const output = logs && this.#redact(logs, { maxLength: MAX_PREVIEW_OUTPUT, tail: true })
    this.#logger.warn(
      { ...fields, ...(phase && { phase }), error: this.#detail(error), ...(output && { output }) },
      'Preview failed',
    )
  }

  #duration(event: RuntimeEvent) {
    const key = turnKey(event)
    const started = this.#turnStarts.get(key)
    this.#turnStarts.delete(key)
    return started === undefined ? {} : { durationMs: this.#now() - started }
  }

  #detail(text = '') {
    const detail = this.#redact(text, { maxLength: MAX_DETAIL_LENGTH + 1 })
    return detail.length > MAX_DETAIL_LENGTH ? `${detail.slice(0, MAX_DETAIL_LENGTH)}…` : detail
  }
}

function turnKey({ projectId, conversationId = '' }: RuntimeEvent) {
  return `${projectId}/${conversationId}`
}

function turnStart({
  revision,
  initiator,
  images = [],
  attachments = [],
  mentions = [],
}: RuntimeEventData['agent.started']) {
  return {
    ...(revision !== undefined && { revision }),
    ...(initiator !== undefined && { initiator }),
    images: images.length,
    attachments: attachments.length,
    plugins: mentions.map(({ name }) => name),
  }
}
