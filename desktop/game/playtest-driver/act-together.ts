/*
 * Plays several game sessions at once and can sample their states on the way. The two checks are
 * separate from `actTogether`, so that a caller can refuse a request before it touches a session.
 * During play, the players and the sampler share one stop signal, which fires when the caller
 * cancels or when one of them fails. Once all have come to rest, the result is either an error
 * that reports on every player or a final snapshot of each session with the timing.
 */
import { errorMessage } from '#shared/core/error-message.ts'
import type { PlaytestAction } from '#shared/game/playtest-actions.ts'
import {
  ACT_TOGETHER_MAX_PLAYERS,
  ACT_TOGETHER_MAX_SAMPLE_MS,
  ACT_TOGETHER_MAX_SAMPLES,
  ACT_TOGETHER_MIN_PLAYERS,
  type PlayedTogether,
  type Player,
  type StateSample,
} from '#shared/game/playtest.ts'
import { abortableDelay } from '../page-input/index.ts'
import { act, checkActionCount, isWhole } from './actions.ts'
import { inspect, readState } from './inspection.ts'
import type { PlaytestSession } from './session.ts'

interface Playing {
  session: PlaytestSession
  actions: PlaytestAction[]
}

export function checkPlayers(players: Player[]) {
  if (!isWhole(players.length, ACT_TOGETHER_MIN_PLAYERS, ACT_TOGETHER_MAX_PLAYERS))
    throw new Error(`actTogether takes ${ACT_TOGETHER_MIN_PLAYERS} to ${ACT_TOGETHER_MAX_PLAYERS} players`)
  // Two lists of actions on one session would mix their input.
  if (new Set(players.map(({ sessionId }) => sessionId)).size < players.length) {
    throw new Error('Each actTogether player needs its own game session')
  }
  for (const { actions } of players) checkActionCount(actions)
}

export function checkSamples(moments: number[]) {
  if (moments.length > ACT_TOGETHER_MAX_SAMPLES)
    throw new Error(`actTogether takes at most ${ACT_TOGETHER_MAX_SAMPLES} samples`)
  // Each moment must be at least one more than the one before, and the first at least 0. In `[0,
  // 100, 100]` the last needs 101 or more, so the list is refused.
  if (
    !moments.every((moment, index) =>
      isWhole(moment, (moments[index - 1] ?? -1) + 1, ACT_TOGETHER_MAX_SAMPLE_MS),
    )
  ) {
    throw new Error(
      `actTogether samples are increasing whole milliseconds from 0 to ${ACT_TOGETHER_MAX_SAMPLE_MS}`,
    )
  }
}

/** All players start at the same moment, and the first failure stops the others. It lasts until the last sample. */
export async function actTogether(
  players: Playing[],
  moments: number[],
  signal: AbortSignal,
): Promise<PlayedTogether> {
  const sessions = players.map(({ session }) => session)
  // Found out before anyone plays, rather than after a run with empty samples. One session that
  // answers is enough to go on.
  if (moments.length > 0 && Object.keys(await readStates(sessions, signal)).length === 0) {
    throw new Error(
      "samples need the game's playtest bridge: expose globalThis.__BRIVALTO_PLAYTEST__.snapshot() returning each player's state",
    )
  }

  // Kept apart from the caller's signal, so that a cancel and a player's failure can be told apart
  // at the end.
  const failure = new AbortController()
  const stop = AbortSignal.any([signal, failure.signal])
  const start = performance.now()
  const elapsed = () => Math.round(performance.now() - start)
  const play = async ({ session, actions }: Playing, index: number) => {
    // Turns a failure into an outcome instead of rejecting, so that `Promise.all` below waits for
    // every player and the report can name them all.
    const outcome = await act(session, actions, stop).then(
      () => 'completed',
      (error: unknown) => {
        // Tested before `failure` is aborted, so only the first to fail is `failed`; those it
        // interrupts are `stopped`.
        if (stop.aborted) return 'stopped'
        failure.abort(new Error(`Player ${index + 1} (${session.id}): ${errorMessage(error)}`))
        return 'failed'
      },
    )
    return { outcome, sessionId: session.id, elapsedMs: elapsed() }
  }
  const samples: StateSample[] = []
  const sample = async () => {
    for (const moment of moments) {
      // Counted from the common start, so delays don't add up: a sample due at 200 ms waits 50 ms
      // when 150 have passed, and none when a slow reading has overrun it. `atMs` tells the actual
      // time.
      await abortableDelay(Math.max(0, moment - elapsed()), stop)
      samples.push({ atMs: elapsed(), states: await readStates(sessions, stop) })
    }
  }
  // Each player starts without waiting for the one before. If sampling fails after a player did,
  // the second abort has no effect and the first reason stays.
  const [played] = await Promise.all([
    Promise.all(players.map(play)),
    sample().catch((error) => failure.abort(error)),
  ])

  signal.throwIfAborted()
  if (failure.signal.aborted) {
    const report = played.map(
      ({ outcome, elapsedMs }, index) => `player ${index + 1} ${outcome} after ${elapsedMs} ms`,
    )
    throw new Error(`${errorMessage(failure.signal.reason)} (${report.join(', ')}; ${elapsed()} ms in all)`)
  }
  const timing = {
    elapsedMs: elapsed(),
    players: played.map(({ sessionId, elapsedMs }) => ({ sessionId, elapsedMs })),
  }
  const snapshots = await Promise.all(sessions.map((session) => inspect(session, signal)))
  return { snapshots, timing, ...(moments.length > 0 && { samples }) }
}

/** By session id, of those whose game answers. */
async function readStates(sessions: PlaytestSession[], signal: AbortSignal) {
  // Being async, it turns even an immediate throw into a rejection, which becomes `undefined`
  // below. A session that can't be read is then left out instead of spoiling the sample.
  const read = async (session: PlaytestSession) => await readState(session.page, signal)
  const states = await Promise.all(sessions.map((session) => read(session).catch(() => undefined)))
  return Object.fromEntries(
    states.flatMap((state, index) => (state ? [[sessions[index]!.id, state.gameState]] : [])),
  )
}
