import type { Protocol } from 'devtools-protocol'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

export type Commands = ProtocolMapping.Commands
export type Events = ProtocolMapping.Events

/** The DevTools protocol to one page, one frame in a process of its own, or a whole browser. */
export interface DevToolsSession {
  /** Rejects when the target is gone. It never settles while the page's script blocks: race it with a signal. */
  send<Method extends keyof Commands>(
    method: Method,
    ...parameters: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']>
  on<Name extends keyof Events>(name: Name, listener: (...event: Events[Name]) => void): () => void
}

/** The value of an expression in the page, awaited; what it throws there is thrown here. */
export async function evaluate<Value>(
  session: DevToolsSession,
  expression: string,
  options: Omit<Protocol.Runtime.EvaluateRequest, 'expression'> = {},
): Promise<Value> {
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
    ...options,
  })
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  return result.value as Value
}

/** For a command whose target may close at any moment, when nothing is left to do then. */
export function ignoreClosedTarget() {}
