import { constants } from 'node:fs'
import { copyFile, mkdir, readdir, readFile, rm, stat } from 'node:fs/promises'
import { join, parse } from 'node:path'
import Type from 'typebox'
import { TOOL_IDS, type ToolId } from '#shared/core/contracts.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { ownEntry } from '#shared/core/record.ts'
import type { ToolRun } from '#shared/media/tool-run.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { TASK_ID } from '../../media/jobs/media-task-journal/record.ts'
import { requestPaths, type Execution, type ToolRequest } from './tool-request.ts'

type ProjectFile = Awaited<ReturnType<Execution['projectFile']>>

/** What it takes to go on with a paid generation after the service was closed or killed. */
export interface Order {
  toolId: ToolId
  projectId: string
  request: ToolRequest
  /** What the request's paths named when it was ordered, by path. Their copies have the order's id and this position. */
  inputs?: Record<string, Omit<ProjectFile, 'absolutePath'> & { position: number }>
  /** Once the result is stored. It only has to reach the project. */
  run?: ToolRun
  /** It only adds what an earlier result lacked. */
  isCompletion?: true
  /** It failed with its task at the vendor, such as with a key that was withdrawn. It is tried once more, then given up. */
  isUnfetched?: true
  /** The person stopped it while its vendor went on. A second "Stop" gives it up: it may hang. */
  isStopped?: true
}

/** No vendor keeps a result for that long. */
const MAX_AGE_MS = 30 * 24 * 60 * 60_000

const checkOrder = jsonCheck(
  Type.Object({
    toolId: Type.Enum(TOOL_IDS),
    projectId: Type.String(),
    request: Type.Object({}),
    run: Type.Optional(Type.Object({ id: Type.String(), files: Type.Array(Type.Object({})) })),
  }),
)

/** One file for each order, named by its recovery id, and a folder with copies of the project's files that it needs. */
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
    return (await this.#entries()).map(([, order]) => order)
  }

  async removeOf(projectId: string): Promise<void> {
    for (const [id, order] of await this.#entries()) if (order.projectId === projectId) await this.remove(id)
  }

  /** Removes orders that nobody has taken up. One whose result is here still waits for its project. */
  async sweep(): Promise<void> {
    for (const name of await readdir(this.#folder).catch(ifMissing([]))) {
      const path = join(this.#folder, name)
      if ((await stat(path)).mtimeMs > Date.now() - MAX_AGE_MS) continue
      const waitsForProject = name.endsWith('.json') && (await this.read(parse(name).name))?.run
      if (!waitsForProject) await rm(path, { recursive: true })
    }
  }

  /**
   * Copies the project's files that a request names: the person may change or delete them before its result is there.
   * One that can't be read is left out, and the run refuses it.
   */
  async keepInputs(recoveryId: string, request: ToolRequest, projectFile: Execution['projectFile']) {
    const inputs: Order['inputs'] = {}
    for (const [position, path] of requestPaths(request).entries()) {
      const file = await projectFile(path).catch(() => undefined)
      if (!file) continue
      const { absolutePath, ...facts } = file
      await mkdir(this.#inputFolder(recoveryId), { recursive: true })
      await copyFile(absolutePath, this.#inputPath(recoveryId, position), constants.COPYFILE_FICLONE)
      inputs[path] = { ...facts, position }
    }
    return inputs
  }

  input(recoveryId: string, { inputs }: Order, path: string): ProjectFile | undefined {
    const input = ownEntry(inputs, path)
    if (!input) return undefined
    const { position, ...facts } = input
    return { ...facts, absolutePath: this.#inputPath(recoveryId, position) }
  }

  async remove(recoveryId: string): Promise<void> {
    await rm(this.#path(recoveryId), { force: true })
    await rm(this.#inputFolder(recoveryId), { recursive: true, force: true })
  }

  async #entries() {
    const names = await readdir(this.#folder).catch(ifMissing([]))
    const ids = names.filter((name) => name.endsWith('.json')).map((name) => name.slice(0, -5))
    const entries = await Promise.all(ids.map(async (id) => [id, await this.read(id)] as const))
    return entries.filter((entry): entry is [string, Order] => entry[1] !== undefined)
  }

  #path(recoveryId: string) {
    return join(this.#folder, `${recoveryId}.json`)
  }

  #inputFolder(recoveryId: string) {
    return join(this.#folder, `${recoveryId}.inputs`)
  }

  #inputPath(recoveryId: string, position: number) {
    return join(this.#inputFolder(recoveryId), String(position))
  }
}
