import type { ExtensionAPI, ExtensionFactory, InputEventResult } from '@earendil-works/pi-coding-agent'
import { settlesWithin } from '../../core/settles-within.ts'
import { untilAborted } from '../../core/until-aborted.ts'

/** Enough for most servers, so that their tools are there for the first request. */
const SERVER_WAIT = 3000

type Handler = (...call: unknown[]) => Promise<InputEventResult | void>

/**
 * The MCP adapter holds each message until every server has answered, for up to half a minute. With this the message
 * goes on sooner, and at once when it is stopped. The tools of a slow server join the conversation when it answers.
 */
export function waitBriefly(connect: ExtensionFactory, stopped: () => AbortSignal): ExtensionFactory {
  return (agent) => {
    let patience = SERVER_WAIT
    const brief =
      (handler: Handler): Handler =>
      async (...call) => {
        const isAnswered = await settlesWithin(untilAborted(handler(...call), stopped()), patience)
        patience = isAnswered ? SERVER_WAIT : 0 // one such wait is enough
      }
    const on = (event: string, handler: Handler) =>
      agent.on(event as 'input', event === 'input' ? brief(handler) : handler)
    return connect({ ...agent, on: on as ExtensionAPI['on'] })
  }
}
