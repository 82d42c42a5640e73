import { randomUUID } from 'node:crypto'

const ANSWER_TIMEOUT = 10_000

/** Asks the desktop shell, which alone can look up the system's proxy, for its rules. */
export function requestSystemProxy(): Promise<string> {
  if (!process.connected || !process.send) {
    return Promise.reject(new Error('System proxy detection requires the desktop app'))
  }
  const id = randomUUID()
  const answer = Promise.withResolvers<string>()
  const listen = (message: unknown) => {
    const reply = message as { channel?: string; id?: string; result?: unknown; error?: unknown }
    if (reply.channel !== 'brivalto:system-proxy:result' || reply.id !== id) return
    if (typeof reply.error === 'string') answer.reject(new Error(reply.error))
    else if (typeof reply.result === 'string') answer.resolve(reply.result)
  }
  const leave = () => answer.reject(new Error('The desktop proxy service disconnected'))
  const timer = setTimeout(() => answer.reject(new Error('System proxy detection timed out')), ANSWER_TIMEOUT)
  process.on('message', listen).once('disconnect', leave)
  process.send({ channel: 'brivalto:system-proxy:resolve', id }, undefined, undefined, (error) => {
    if (error) answer.reject(error)
  })
  return answer.promise.finally(() => {
    clearTimeout(timer)
    process.off('message', listen).off('disconnect', leave)
  })
}
