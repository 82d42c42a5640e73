import type { Readable } from 'node:stream'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { asList, asRecord } from '#shared/core/record.ts'
import { outputDecoder } from '../../core/processes/output-decoder.ts'
import { settlesWithin } from '../../core/settles-within.ts'
import type { ClientClass, ClientRequest } from './answer-limits.ts'

/** At its first start, a command such as `npx` downloads the server. Until one has started, others may have to wait. */
export const START_TIMEOUT = 3 * 60_000

const OUTPUT_LINES = 20
/** Longer lines are left out whole: one that is cut could end in half a secret, which nothing would recognise. */
const MAX_OUTPUT_LINE = 500_000

/** The SDK's codes for a call whose server went on, or died, without an answer. */
const UNANSWERED = ['REQUEST_TIMEOUT', 'CONNECTION_CLOSED']
const MAY_BE_DONE = 'It may have done its work, or still do it: look before you call it again.'

interface Options {
  timeout?: number
}

interface Transport {
  /** Of a server that is a process. */
  stderr?: Readable | null
  onmessage?: (message: object) => void
  onerror?: (error: Error) => void
  send(
    message: { id?: number | string; method?: string },
    options?: { onRequestStreamEnd?: () => void },
  ): Promise<void>
  close(): Promise<void>
}

/**
 * The MCP SDK's client, which gives a start less time than a call, takes every answer as it comes, and whose requests fail
 * once nothing can bring one any more. The SDK notices the end of a process, but after a lost connection it waits for the
 * whole timeout.
 */
export function patientClient(Client: ClientClass, SseError: new (...args: never[]) => Error): ClientClass {
  return class extends Client {
    override async connect(transport: Transport, options?: Options) {
      const send = transport.send.bind(transport)
      transport.send = (message, sendOptions) => {
        const { id, method } = message
        if (id === undefined || method === undefined) return send(message, sendOptions)
        // The stream of a single request ends after its answer, too. The SDK ignores a second one.
        const onRequestStreamEnd = () => {
          sendOptions?.onRequestStreamEnd?.()
          const message = `The connection to the MCP server broke off before it answered. ${MAY_BE_DONE}`
          transport.onmessage?.({ jsonrpc: '2.0', id, error: { code: -32000, message } })
        }
        return send(message, { ...sendOptions, onRequestStreamEnd })
      }
      // The older transport has one stream for all answers, and opens another session after it.
      transport.onerror = (error) => {
        if (error instanceof SseError) void transport.close()
      }
      const start = startOptions(options)
      const lastOutput = transport.stderr ? followOutput(transport.stderr) : () => ''
      const connect = async () => {
        // The older transport has no limit of its own for opening its stream.
        if (!(await settlesWithin(super.connect(transport, start), start.timeout)))
          throw new Error("The MCP server didn't answer in time")
      }
      await connect().catch(async (error: Error) => {
        await nextTurn() // the end of the output may come just after that of the process
        error.message = [error.message, lastOutput()].filter(Boolean).join('\n')
        throw error
      })
    }

    override async request(request: ClientRequest, options?: Options, ...rest: unknown[]) {
      const isStart = request.method.endsWith('/list')
      const asked = super.request(request, isStart ? startOptions(options) : options, ...rest)
      const answer = await asked.catch((error: Error & { code?: string }) => {
        if (request.method === 'tools/call' && UNANSWERED.includes(error.code ?? ''))
          error.message += `. ${MAY_BE_DONE}`
        throw error
      })
      // The SDK would throw away what a call brought, and was paid for, when it doesn't fit this schema.
      if (request.method === 'tools/list')
        for (const tool of asList(answer.tools)) delete asRecord(tool).outputSchema
      return answer
    }
  }
}

/** The adapter itself would repeat the last three lines. npm and Node say what is wrong further up. */
function followOutput(output: Readable) {
  let lines: string[] = []
  let rest = ''
  const decode = outputDecoder()
  const isKept = (line: string) => line.trim() !== '' && line.length <= MAX_OUTPUT_LINE
  output.removeAllListeners('data').on('data', (chunk: Buffer) => {
    const read = (rest + decode(chunk)).split(/\r?\n/)
    rest = read.pop()!.slice(0, MAX_OUTPUT_LINE + 1)
    lines = [...lines, ...read.filter(isKept)].slice(-OUTPUT_LINES)
  })
  return () => [...lines, rest].filter(isKept).join('\n').trim()
}

function startOptions(options?: Options) {
  return { ...options, timeout: Math.min(options?.timeout ?? START_TIMEOUT, START_TIMEOUT) }
}
