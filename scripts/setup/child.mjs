import { once } from 'node:events'

const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP']

/**
 * Resolves to the child's exit code. When this process is interrupted, it passes `signal` on and ends after the child,
 * which would otherwise disturb the next start.
 */
export async function exitOf(child, signal = 'SIGTERM') {
  let isInterrupted = false
  const interrupt = () => {
    isInterrupted = true
    child.kill(signal)
  }
  for (const name of SIGNALS) process.on(name, interrupt)
  const [code] = await once(child, 'exit')
  if (isInterrupted) process.exit(130)
  for (const name of SIGNALS) process.off(name, interrupt)
  return code
}
