import { existsSync } from 'node:fs'
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { isProcessRunning } from '../../../tests/support/processes.ts'
import { folderWith, temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { LineReader } from '../../core/processes/line-reader.ts'
import { JsonRpcProcess, rpcErrorCode, type JsonRpcHandlers } from './json-rpc-process.ts'
import { npmShimTarget } from './npm-shim.ts'
import { processIdentity } from './process-identity.ts'
import { privateFolder, recoverAgentDirectories, recoverAgentProcesses } from './process-recovery.ts'

/** Runs the `params` of each request as code, and tells of every answer that it gets. */
const OBEDIENT_TOOL = `
  const send = (message) => console.log(JSON.stringify(message))
  require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, params, ...answer } = JSON.parse(line)
    if (method) eval(params)
    else send({ method: 'answered', params: { id, ...answer } })
  })`

function connect(handlers?: JsonRpcHandlers, launch?: { binaryPath?: string; args?: string[] }) {
  const defaults = { binaryPath: process.execPath, args: ['-e', OBEDIENT_TOOL] }
  const tool = new JsonRpcProcess({ ...defaults, ...launch, cwd: tmpdir(), env: {}, name: 'Tool' }, handlers)
  onTestFinished(() => tool.stop())
  return tool
}

test('lines end at LF, CR or CR LF wherever the reads are cut, and never at U+2028', () => {
  const bytes = Buffer.from('one\r\ntwo\u2028é🦊\rthree\n\nlast')
  for (let size = 1; size <= bytes.length; size++) {
    const lines: string[] = []
    const reader = new LineReader((line) => lines.push(line))
    for (let start = 0; start < bytes.length; start += size) reader.push(bytes.subarray(start, start + size))
    reader.end()
    expect(lines).toEqual(['one', 'two\u2028é🦊', 'three', '', 'last'])
  }
})

test('requests are answered amid junk, refused, or time out', async () => {
  const tool = connect()
  const junk = `console.log('null\\n[1]\\nstarting\\n{}'); send({ id: String(id) }); send({ id: 99 })`
  expect(await tool.request('a', `${junk}; send({ id, result: 7 })`)).toBe(7)
  const refused = await tool
    .request('b', `send({ id, error: { code: 5, message: 'No' } })`)
    .catch((error) => error)
  expect([refused, rpcErrorCode(refused)]).toMatchObject([{ message: 'No' }, 5])
  await expect(tool.request('c', `send({ id, error: { message: 'Method not found' } })`)).rejects.toThrow(
    'Local CLI compatibility: Tool: Method not found',
  )
  await expect(tool.request('d', '', 1)).rejects.toThrow('Tool did not answer d')
})

test("the tool's own requests always get an answer", async () => {
  const notification = vi.fn<(method: string, params: object) => void>()
  const tool = connect({
    notification,
    request(method, params) {
      if (method === 'throws') throw new Error('Broken')
      return method === 'echo' ? Promise.resolve(params) : undefined
    },
  })
  await tool.request(
    'a',
    `['echo', 'throws', 'other'].forEach((method, id) => send({ id, method, params: [1] })); send({ id })`,
  )
  await expect.poll(() => notification).toHaveBeenCalledTimes(3)
  expect(notification.mock.calls.map(([, answer]) => answer)).toEqual(
    expect.arrayContaining([
      { jsonrpc: '2.0', id: 0, result: {} },
      { jsonrpc: '2.0', id: 1, error: { code: -32000, message: 'Broken' } },
      { jsonrpc: '2.0', id: 2, error: { code: -32601, message: 'Unsupported request other' } },
    ]),
  )
})

test.each([
  {
    what: 'exits',
    code: `console.error('1\\n2\\n3\\n\\n4\\n5\\n6\\n7'); process.exit(3)`,
    failure: /^Tool exited with code 3: 2\n3\n4\n5\n6\n7$/,
  },
  {
    what: 'is missing',
    launch: { binaryPath: '/no/such/tool' },
    failure: /^Tool exited with code unknown: .*ENOENT/,
  },
  {
    what: 'gets too long an argument',
    launch: { args: ['x'.repeat(2 ** 22)] },
    failure: /^Tool exited with code unknown: .*E2BIG/,
  },
  {
    what: 'makes our handler throw',
    code: `send({ method: 'bad' })`,
    failure: /could not handle one of its messages: Bad shape$/,
  },
  {
    what: 'never ends a line',
    code: `process.stdout.write(Buffer.alloc(257 * 2 ** 20, 'x'))`,
    failure: /larger than 256 MiB/,
  },
])('requests fail with one true sentence when the tool $what', async ({ code = '', launch, failure }) => {
  const exit = vi.fn<(failure: string) => void>()
  const tool = connect(
    {
      exit,
      notification: () => {
        throw new Error('Bad shape')
      },
    },
    launch,
  )
  await expect(tool.request('a', code)).rejects.toThrow(failure)
  await expect(tool.request('b')).rejects.toThrow(failure)
  expect(exit).toHaveBeenCalledOnce()
})

test.each(['inherit', 'ignore'])(
  "a child whose streams are '%s' neither delays the tool's exit nor outlives it",
  async (stdio) => {
    const tool = connect()
    const spawn = `require('child_process').spawn('/bin/sleep', ['600'], { stdio: '${stdio}' })`
    const child = (await tool.request('a', `send({ id, result: ${spawn}.pid })`)) as number
    await expect(tool.request('b', 'process.exit(1)')).rejects.toThrow('Tool exited with code 1')
    await expect.poll(() => isProcessRunning(child)).toBe(false)
  },
)

test("a dead service's tool is killed only under the identity that it has after its launcher", async () => {
  const processDirectory = await temporaryFolder()
  const tool = connect({ processDirectory })
  const pid = tool.process.child!.pid!
  const path = join(processDirectory, `${process.pid}-${pid}.json`)
  const readRecord = async () => JSON.parse(await readFile(path, 'utf8')) as { identity: string }
  const early = await vi.waitFor(readRecord, 30_000)
  await tool.request('a', `process.title = 'renamed'; send({ id })`)
  const identity = await processIdentity(pid)
  await expect.poll(readRecord).toMatchObject({ identity })
  const recover = async (record: object) => {
    await writeFile(path, JSON.stringify(record))
    await recoverAgentProcesses(processDirectory)
    return readdir(processDirectory)
  }

  expect(await recover({ ...early, identity })).toHaveLength(1)
  expect(await recover({ ...early, ownerIdentity: 'an earlier process' })).toEqual([])
  await tool.request('b', 'send({ id })')
  await recover({ ...early, identity, ownerIdentity: 'an earlier process' })
  await expect(tool.request('c', '')).rejects.toThrow('Tool was stopped (SIGKILL)')
})

test('only folders leased to a service that is gone are removed', async () => {
  const lease = (version: number) =>
    JSON.stringify({ version, pid: process.pid, identity: 'an earlier process' })
  const root = await folderWith({
    'dead/.owner.json': lease(1),
    'newer/.owner.json': lease(2),
    'unleased/a': '',
  })
  const ours = await privateFolder(root, 'codex-cli')
  await expect.poll(() => existsSync(join(ours.path, '.owner.json'))).toBe(true)
  await recoverAgentDirectories(root)
  expect((await readdir(root)).toSorted()).toEqual([
    expect.stringMatching(/^codex-cli-/),
    'newer',
    'unleased',
  ])
})

test.each([
  {
    what: 'a script',
    shim: 'SET "_prog=%dp0%\\node.exe"\r\n"%_prog%"  "%dp0%\\lib\\cli.js" %*',
    launch: ['node.exe', 'lib/cli.js'],
  },
  { what: 'a program', shim: '"%~dp0\\lib\\tool.exe"   %*', launch: ['lib/tool.exe'] },
  { what: 'a shell script', shim: 'SET "_prog=sh"\r\n"%_prog%" "%dp0%\\lib\\cli.js" %*' },
  { what: 'a missing file', shim: '"%dp0%\\lib\\gone.exe" %*' },
  { what: 'too much', shim: '"%dp0%\\lib\\tool.exe" %*'.padEnd(5000) },
])('an npm shim that runs $what', async ({ shim, launch }) => {
  const root = await folderWith({ 'tool.cmd': shim, 'node.exe': '', 'lib/cli.js': '', 'lib/tool.exe': '' })
  const target = npmShimTarget(join(root, 'tool.cmd'), {})
  expect(target && [target.file, ...target.args]).toEqual(launch?.map((name) => join(root, name)))
})
