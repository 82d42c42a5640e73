import { setTimeout as delay } from 'node:timers/promises'

const LOOK_INTERVAL = 200

/**
 * Asks a model while no agent works, and anew when a turn has begun meanwhile. Most servers on one's own computer answer
 * one request at a time, and the person's message goes first.
 */
export async function betweenTurns<Answer>(
  isAgentWorking: () => boolean,
  ask: (signal: AbortSignal) => Promise<Answer>,
  signal: AbortSignal,
): Promise<Answer> {
  for (;;) {
    while (isAgentWorking()) await delay(LOOK_INTERVAL, undefined, { signal })
    const turn = new AbortController()
    const watch = setInterval(() => isAgentWorking() && turn.abort(), LOOK_INTERVAL)
    const answer = await ask(AbortSignal.any([signal, turn.signal])).finally(() => clearInterval(watch))
    if (!turn.signal.aborted) return answer
  }
}
