/*
 * Measures what the MCP launcher costs an outside agent: the time and memory up to its first list
 * of tools, beside an empty server, and the delay it adds to a tool call. firstList speaks the
 * protocol by hand to a new process for each start. callTime uses the SDK's client over a given
 * transport, once through the launcher and once straight to the service's endpoint. The service
 * lives until the bench function ends, so all of this finds it running.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Bench } from './run.ts'
import { startBenchService } from './support/bench-service.ts'
import { median, timed } from './support/timing.ts'

const LAUNCHER = join(import.meta.dirname, '..', 'desktop', 'launcher', 'main.mjs')
const EMPTY_SERVER = join(import.meta.dirname, 'support', 'empty-mcp-server.mjs')
const STARTS = 9
const CALLS = 200

/** The command that outside agents start, beside an empty server made with the protocol's own SDK. */
const bench: Bench = async () => {
  await using service = await startBenchService()
  // Has to come before the endpoint file is read, since that file provides the address and token
  // used for the direct calls.
  await service.send('/settings/external-agents', { enabled: true }, 'PUT')
  const folder = join(service.dataDirectory, 'external-mcp')
  const endpoint = JSON.parse(await readFile(join(folder, 'endpoint.json'), 'utf8'))
  const command = [LAUNCHER, '--data-dir', service.dataDirectory]

  const ours: FirstList[] = []
  const reference: FirstList[] = []
  await firstList(command) // builds the program
  // Starts alternate, so a slow spell of the machine touches both sides.
  for (let round = 0; round < STARTS; round++) {
    ours.push(await firstList(command))
    reference.push(await firstList([EMPTY_SERVER]))
  }
  // The median of one field over all starts, so time and memory may come from different starts.
  const of = (starts: FirstList[], part: keyof FirstList) => median(starts.map((start) => start[part]))
  const compared = { referenceName: 'empty SDK server', limit: 1 }

  // Both transports lead to the same service. With medians of 5 ms through the command and 3 ms
  // directly, the command adds 2 ms.
  const through = new StdioClientTransport({ command: process.execPath, args: command })
  const headers = { authorization: `Bearer ${endpoint.token}` }
  const direct = new StreamableHTTPClientTransport(new URL(endpoint.url), { requestInit: { headers } })
  return [
    {
      what: 'First list of tools from the MCP command',
      ours: of(ours, 'time'),
      reference: of(reference, 'time'),
      ...compared,
    },
    {
      what: 'Its memory then',
      ours: of(ours, 'memory'),
      reference: of(reference, 'memory'),
      unit: 'MB',
      ...compared,
    },
    {
      what: 'What the command adds to a call',
      ours: (await callTime(through)) - (await callTime(direct)),
      limit: 3,
    },
  ]
}
export default bench

interface FirstList {
  time: number
  /** In megabytes. */
  memory: number
}

/**
 * The clock starts before the process does, so the start of Node counts on both sides.
 */
async function firstList(args: string[]): Promise<FirstList> {
  const start = performance.now()
  const server = spawn(process.execPath, args, { stdio: ['pipe', 'pipe', 'inherit'] })
  const params = { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 'b', version: '1' } }
  const messages = [
    { id: 1, method: 'initialize', params },
    { method: 'notifications/initialized' },
    { id: 2, method: 'tools/list' },
  ]
  // Sends all three messages at once, one JSON object to a line, without waiting for the answer to
  // the first. The notification has no id because it expects no answer.
  for (const message of messages) server.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
  // Passes over the answer to id 1 and stops at the list of tools.
  for await (const line of createInterface(server.stdout)) if (JSON.parse(line).id === 2) break
  const time = performance.now() - start
  // Read while the server is still alive, as ps finds nothing afterwards. It prints kilobytes, so
  // 81,920 becomes 80 MB.
  const kilobytes = execFileSync('ps', ['-o', 'rss=', '-p', String(server.pid)], { encoding: 'utf8' })
  server.stdin.end()
  server.kill()
  // The next start waits for this exit, so two servers never compete.
  await once(server, 'exit')
  return { time, memory: Number(kilobytes) / 1024 }
}

/**
 * Connecting is not timed. Closing the client also closes its transport, so each transport serves
 * for one call of this function.
 */
async function callTime(transport: StdioClientTransport | StreamableHTTPClientTransport) {
  const client = new Client({ name: 'bench', version: '1' })
  await client.connect(transport)
  const times = []
  for (let call = 0; call < CALLS; call++)
    times.push(await timed(() => client.callTool({ name: 'list_projects', arguments: {} })))
  await client.close()
  return median(times)
}
