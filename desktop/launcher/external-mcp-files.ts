import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import { EXTERNAL_MCP_FILES, EXTERNAL_MCP_FOLDER } from '#shared/mcp/external-mcp.ts'

export interface Endpoint {
  url: string
  token: string
}

export interface ToolCatalogue {
  instructions: string | undefined
  tools: object[]
}

/** What the service and the shell left in the data folder. Everything is read afresh, and nothing written. */
export class ExternalMcpFiles {
  readonly #dataDirectory: string
  readonly #isAlive: (pid: number) => boolean

  constructor(dataDirectory: string, isAlive: (pid: number) => boolean = isProcessAlive) {
    this.#dataDirectory = dataDirectory
    this.#isAlive = isAlive
  }

  /** `undefined` before the server has ever been on. */
  async catalogue(): Promise<ToolCatalogue | undefined> {
    const { version, tools, instructions } = await this.#read('catalogue')
    if (version !== 1 || !Array.isArray(tools)) return undefined
    return { tools, instructions: typeof instructions === 'string' ? instructions : undefined }
  }

  /** A service that crashed leaves its file behind, but not its process. */
  async endpoint(): Promise<Endpoint | undefined> {
    const { version, url, token, pid } = await this.#read('endpoint')
    if (version !== 1 || typeof url !== 'string' || typeof token !== 'string') return undefined
    return url && token && this.#names(pid) ? { url, token } : undefined
  }

  async isTurnedOn(): Promise<boolean> {
    return (await this.#read('settings')).enabled === true
  }

  async isAppRunning(): Promise<boolean> {
    return this.#names((await this.#read('app')).pid)
  }

  #names(pid: unknown) {
    return typeof pid === 'number' && pid > 0 && this.#isAlive(pid)
  }

  async #read(file: keyof typeof EXTERNAL_MCP_FILES) {
    const path = join(this.#dataDirectory, EXTERNAL_MCP_FOLDER, EXTERNAL_MCP_FILES[file])
    return asRecord(parseJson(await readFile(path, 'utf8').catch(() => '')))
  }
}

function isProcessAlive(pid: number) {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM' // it exists, but belongs to another user
  }
}
