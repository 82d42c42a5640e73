import { constants } from 'node:fs'
import { copyFile, mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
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
}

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
    const names = await readdir(this.#folder).catch(ifMissing([]))
    const ids = names.filter((name) => name.endsWith('.json')).map((name) => name.slice(0, -5))
    return (await Promise.all(ids.map((id) => this.read(id)))).filter((order) => order !== undefined)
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
