import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import Type from 'typebox'
import type { RuntimeEvent } from '#shared/core/events.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { writeFileAtomic } from '../core/files/atomic-file.ts'

const RunningTurn = Type.Object({
  projectId: Type.String(),
  conversationId: Type.String(),
  /** The checkpoint with which the run began. */
  begun: Type.String(),
})
export type RunningTurn = Type.Static<typeof RunningTurn>
const checkFile = jsonCheck(Type.Object({ turns: Type.Array(RunningTurn) }))

/** Remembers on disk which runs are open, so that the next start can close those that a crash cut off. */
export class RunningTurns {
  #path: string
  #warn: (message: string, error: unknown) => void
  #turns: RunningTurn[] = []
  #saves: Promise<void> = Promise.resolve()

  constructor(dataDirectory: string, warn: (message: string, error: unknown) => void) {
    this.#path = join(dataDirectory, 'running-turns.json')
    this.#warn = warn
  }

  /** Returns the runs that an earlier process left open; a file that can't be read tells of none. */
  async load(): Promise<RunningTurn[]> {
    const text = await readFile(this.#path, 'utf8').catch(() => '')
    return checkFile(parseJson(text)).value?.turns ?? []
  }

  event(event: RuntimeEvent) {
    const { projectId, conversationId } = event
    if (event.type !== 'checkpoint.created' || conversationId === undefined) return
    // A queued message goes on with the run.
    if (this.#turns.some((turn) => turn.conversationId === conversationId)) return
    this.#save([...this.#turns, { projectId, conversationId, begun: event.data.checkpointId }])
  }

  closed(conversationId: string) {
    this.#save(this.#turns.filter((turn) => turn.conversationId !== conversationId))
  }

  #save(turns: RunningTurn[]) {
    this.#turns = turns
    this.#saves = this.#saves
      .then(() => writeFileAtomic(this.#path, JSON.stringify({ turns })))
      .catch((error: unknown) => this.#warn('Could not note which turns are running', error))
  }
}
