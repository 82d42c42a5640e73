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
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { TASK_ID } from '../../media/jobs/media-task-journal/record.ts'
import { requestPaths, type Execution, type ToolRequest } from './tool-request.ts'

type ProjectFile = Awaited<ReturnType<Execution['projectFile']>>

/** The node that an order is for, and the hash of what it was asked for. */
export interface OrderedNode {
  boardId: string
  nodeId: string
  inputRevision: string
}

/** What it takes to go on with a paid generation after the service was closed or killed. */
export interface Order {
  toolId: ToolId
  projectId: string
  /** Older versions left it to the node's job, which is forgotten sooner. */
  node?: OrderedNode
  request: ToolRequest
  /** What the request's paths named when it was ordered, by path. Their copies have the order's id and this position. */
  inputs?: Record<string, Omit<ProjectFile, 'absolutePath'> & { position: number }>
  /** Once the result is stored. It only has to reach the project. */
  run?: ToolRun
  /** It failed with its task at the vendor, such as when its file was gone. It is tried once more, then given up. */
  isUnfetched?: true
}

/** No vendor keeps a result for that long. */
const MAX_AGE_MS = 30 * 24 * 60 * 60_000

/** A request can hold large pictures, so it stays on disk. */
type KnownOrder = Omit<Order, 'request' | 'inputs'>

const checkOrder = jsonCheck(
  Type.Object({
    toolId: Type.Enum(TOOL_IDS),
    projectId: Type.String(),
    node: Type.Optional(
      Type.Object({ boardId: Type.String(), nodeId: Type.String(), inputRevision: Type.String() }),
    ),
    request: Type.Object({}),
    run: Type.Optional(Type.Object({ id: Type.String(), files: Type.Array(Type.Object({})) })),
  }),
)

/** One file for each order, named by its recovery id, and a folder with copies of the project's files that it needs. */
export class OrderStore {
  #folder: string
  #known = new Map<string, KnownOrder>()
  #queue = new KeyedQueue()

  constructor(folder: string) {
    this.#folder = folder
  }

  /** Reads what is there, and removes orders that nobody has taken up. One whose result is here waits for its project. */
  async load(): Promise<void> {
    const names = await readdir(this.#folder).catch(ifMissing([]))
    for (const { name, ext } of names.map((each) => parse(each))) {
      const order = ext === '.json' ? await this.read(name) : undefined
      if (order) this.#know(name, order)
    }
    for (const name of names) {
      const path = join(this.#folder, name)
      const id = parse(name).name
      if (this.#known.get(id)?.run || (await stat(path)).mtimeMs > Date.now() - MAX_AGE_MS) continue
      await rm(path, { recursive: true })
      this.#known.delete(id)
    }
  }

  /** By recovery id. */
  known(): [string, KnownOrder][] {
    return [...this.#known]
  }

  /** The project that an order is for now. */
  projectOf(recoveryId: string): string | undefined {
    return this.#known.get(recoveryId)?.projectId
  }

  write(recoveryId: string, order: Order): Promise<void> {
    this.#know(recoveryId, order) // at once, so that a removal of its project that begins now finds it
    return this.#queue.run(recoveryId, () => this.#write(recoveryId, order))
  }

  /** Does nothing for an order that has ended. */
  change(recoveryId: string, change: Partial<Order>): Promise<void> {
    return this.#queue.run(recoveryId, async () => {
      const order = await this.read(recoveryId)
      if (order) await this.#write(recoveryId, { ...order, ...change })
    })
  }

  /** The id can come from a job file that someone else wrote. */
  async read(recoveryId: string): Promise<Order | undefined> {
    if (!TASK_ID.test(recoveryId)) return undefined
    const text = await readFile(this.#path(recoveryId), 'utf8').catch(ifMissing(undefined))
    return text === undefined ? undefined : (checkOrder(parseJson(text)).value as Order | undefined)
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

  remove(recoveryId: string): Promise<void> {
    return this.#queue.run(recoveryId, async () => {
      await rm(this.#path(recoveryId), { force: true })
      this.#known.delete(recoveryId)
      await rm(this.#inputFolder(recoveryId), { recursive: true, force: true })
    })
  }

  async #write(recoveryId: string, order: Order) {
    await writeFileAtomic(this.#path(recoveryId), JSON.stringify(order))
    this.#know(recoveryId, order)
  }

  #know(recoveryId: string, { request: _request, inputs: _inputs, ...order }: Order) {
    this.#known.set(recoveryId, order)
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
