import { readFile, realpath } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'
import { sizeText } from '#shared/core/limit-text.ts'
import { isRecord } from '#shared/core/record.ts'
import { PLUGIN_MEDIA_ADAPTER_MAX_BYTES, type PluginMediaKind } from '#shared/plugins/manifest/index.ts'
import type { MediaError } from '../../media/media-error.ts'
import type { AdapterNetwork } from './network/index.ts'
import type { MediaInputFiles } from './network/input-files.ts'
import { providerName, type MediaProviderItem } from './provider-items.ts'
import { runMediaAdapter, type MediaAdapterCall } from './sandbox/index.ts'

const ERROR_MAX_CHARACTERS = 1000

/** The error of one kind of media. Without a status it is a 502. */
export type FailureClass = new (message: string, statusCode?: number, options?: ErrorOptions) => MediaError

export interface AdapterStep extends Omit<MediaAdapterCall, 'source' | 'file' | 'log'> {
  /** For an adapter that can't be read. */
  Failure: FailureClass
}

interface Query {
  kind: PluginMediaKind
  step: string
  input: object
  /** How messages call the question and its answer. */
  names: { query: string; answer: string }
  timeoutMs: number
  /** The refusal of every request that isn't a plain read. */
  readOnly?: string
  files?: MediaInputFiles
  Failure: FailureClass
}

/** Reads the adapters of plugins and runs their steps. */
export class MediaAdapters {
  #network: AdapterNetwork
  #log: (pluginId: string, line: string) => void
  /** By package and file. A new version has another digest. */
  #sources = new Map<string, Promise<string>>()

  constructor(network: AdapterNetwork, log: (pluginId: string, line: string) => void) {
    this.#network = network
    this.#log = log
  }

  async run(item: MediaProviderItem, { Failure, ...step }: AdapterStep): Promise<unknown> {
    const source = await this.source(item, Failure)
    const log = (line: string) => this.#log(item.entry.id, line)
    return runMediaAdapter({ ...step, source, file: item.media.adapter, log })
  }

  /** Asks a question outside a generation: one step, with a time limit for it and for each of its requests. */
  async ask(item: MediaProviderItem, query: Query, signal?: AbortSignal): Promise<unknown> {
    const { kind, step, input, names, timeoutMs, readOnly, files, Failure } = query
    const name = providerName(item)
    const limit = AbortSignal.timeout(timeoutMs)
    await this.source(item, Failure)
    const call: AdapterStep = {
      kind,
      step,
      args: [input],
      readOnly,
      fetch: (request, stopped) => this.#network.fetch(item, request, { signal: stopped, timeoutMs, files }),
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
      callMs: 2 * timeoutMs, // the limit above comes first, and has its own message
      Failure,
    }
    const answer = await this.run(item, call).catch((cause: unknown) => {
      signal?.throwIfAborted()
      if (limit.aborted) throw new Failure(`${name} ${names.query} timed out`, 504)
      throw new Failure(`${name} ${names.answer}: ${errorMessage(cause)}`, 502, { cause })
    })
    if (isRecord(answer) && typeof answer.error === 'string')
      throw new Failure(`${name}: ${answer.error.slice(0, ERROR_MAX_CHARACTERS)}`, 502)
    return answer
  }

  /** The adapter's text. */
  async source(item: MediaProviderItem, Failure: FailureClass): Promise<string> {
    const { root, digest } = item.entry
    const { adapter } = item.media
    const key = [root, digest, adapter].join('\0')
    const reading = this.#sources.get(key) ?? readAdapter(root, adapter)
    this.#sources.set(key, reading)
    return reading.catch((cause: unknown) => {
      this.#sources.delete(key)
      throw new Failure(`${providerName(item)}: ${errorMessage(cause)}`, 503, { cause })
    })
  }
}

async function readAdapter(root: string, adapter: string): Promise<string> {
  const [folder, path] = await Promise.all([realpath(root), realpath(join(root, adapter))])
  if (!path.startsWith(folder + sep)) throw new Error(`${adapter} is outside the package`)
  const bytes = await readFile(path)
  if (bytes.length > PLUGIN_MEDIA_ADAPTER_MAX_BYTES)
    throw new Error(`${adapter} is larger than ${sizeText(PLUGIN_MEDIA_ADAPTER_MAX_BYTES)}`)
  return bytes.toString()
}
