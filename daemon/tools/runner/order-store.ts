import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import Type from 'typebox'
import { TOOL_IDS, type ToolId } from '#shared/core/contracts.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import type { ToolRun } from '#shared/media/tool-run.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { TASK_ID } from '../../media/jobs/media-task-journal/record.ts'
import type { ToolRequest } from './tool-request.ts'

/** What it takes to go on with a paid generation after the service was closed or killed. */
export interface Order {
  toolId: ToolId
  projectId: string
  request: ToolRequest
  /** Once the result is stored. It only has to reach the project. */
  run?: ToolRun
  /** It only adds what an earlier result lacked. */
  isCompletion?: true
  /** Its result couldn't be fetched, such as with a key that was withdrawn. It is tried once more, then given up. */
  isUnfetched?: true
}

const checkOrder = jsonCheck(
  Type.Object({
    toolId: Type.Enum(TOOL_IDS),
    projectId: Type.String(),
    request: Type.Object({}),
    run: Type.Optional(Type.Object({ id: Type.String(), files: Type.Array(Type.Object({})) })),
  }),
)

/** One file for each order, named by its recovery id. */
export class OrderStore {
  #folder: string

  constructor(folder: string) {
    this.#folder = folder
  }

  write(recoveryId: string, order: Order): Promise<void> {
    return writeFileAtomic(this.#path(recoveryId), JSON.stringify(order))
  }

  /** The id can come from a job file that someone else wrote. */
  async read(recoveryId: string): Promise<Order | undefined> {
    if (!TASK_ID.test(recoveryId)) return undefined
    const text = await readFile(this.#path(recoveryId), 'utf8').catch(ifMissing(undefined))
    return text === undefined ? undefined : (checkOrder(parseJson(text)).value as Order | undefined)
  }

  async all(): Promise<Order[]> {
    const names = await readdir(this.#folder).catch(ifMissing([]))
    const ids = names.filter((name) => name.endsWith('.json')).map((name) => name.slice(0, -5))
    return (await Promise.all(ids.map((id) => this.read(id)))).filter((order) => order !== undefined)
  }

  remove(recoveryId: string): Promise<void> {
    return rm(this.#path(recoveryId), { force: true })
  }

  #path(recoveryId: string) {
    return join(this.#folder, `${recoveryId}.json`)
  }
}
