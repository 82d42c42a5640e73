import { writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import Type from 'typebox'
import type { RuntimeEvent } from '#shared/core/events.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { parseJson } from '#shared/core/parse-json.ts'

const RunningTurn = Type.Object({
  projectId: Type.String(),
  conversationId: Type.String(),
})
export type RunningTurn = Type.Static<typeof RunningTurn>
const checkFile = jsonCheck(Type.Object({ turns: Type.Array(RunningTurn) }))

/** Remembers on disk which runs are open, so that the next start can close those that a crash cut off. */
export class RunningTurns {
  #path: string
  #warn: (message: string, error: unknown) => void
  #turns: RunningTurn[] = []
  /** Those of an earlier process that aren't closed yet. */
  #cutOff: RunningTurn[] = []

  constructor(dataDirectory: string, warn: (message: string, error: unknown) => void) {
    this.#path = join(dataDirectory, 'running-turns.json')
    this.#warn = warn
  }

  /** The runs that an earlier process left open, until `closedCutOff`. A file that can't be read tells of none. */
  async load(): Promise<RunningTurn[]> {
    const text = await readFile(this.#path, 'utf8').catch(() => '')
    return (this.#cutOff = checkFile(parseJson(text)).value?.turns ?? [])
  }

  closedCutOff(turn: RunningTurn) {
    this.#cutOff = this.#cutOff.filter((each) => each !== turn)
    this.#save(this.#turns)
  }

  event(event: RuntimeEvent) {
    const { projectId, conversationId } = event
    if (event.type !== 'checkpoint.created' || conversationId === undefined) return
    // A queued message goes on with the run.
    if (this.#turns.some((turn) => turn.conversationId === conversationId)) return
    this.#save([...this.#turns, { projectId, conversationId }])
  }

  closed(conversationId: string) {
    this.#save(this.#turns.filter((turn) => turn.conversationId !== conversationId))
  }

  /** Synchronous, since the agent may bring the service down at once. */
  #save(turns: RunningTurn[]) {
    this.#turns = turns
    try {
      writeFileSync(this.#path, JSON.stringify({ turns: [...this.#cutOff, ...turns] }))
    } catch (error) {
      this.#warn('Could not note which turns are running', error)
    }
  }
}
