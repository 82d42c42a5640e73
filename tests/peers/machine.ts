import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { mkdir, rm, symlink, writeFile } from 'node:fs/promises'
import { delimiter, dirname, join } from 'node:path'
import { temporaryFolder } from '../support/temporary-folder.ts'
import type { Peer } from './tools.ts'

/** What the tools and the scripted commands run, where the system has it. */
const PROGRAMS =
  'sh bash git env ps cat ls touch sleep mkdir rm uname id dirname basename grep sed head tr'.split(' ')

/** A made-up computer that has only these tools: an empty home folder, and a PATH of one folder. */
export async function createMachine(peers: readonly Peer[], modelOrigin: string) {
  const root = await temporaryFolder()
  const [home, bin, temporary] = [join(root, 'home'), join(root, 'bin'), join(root, 'tmp')]
  const launches = join(root, 'launches')
  await Promise.all([mkdir(bin), mkdir(temporary), writeFile(launches, '')])
  await linkPrograms(bin)
  for (const peer of peers) {
    if (!existsSync(peer.program)) throw new Error(`${peer.program} is missing. Run "npm run test:peers".`)
    await writeFile(join(bin, peer.command), launcher(peer, modelOrigin, launches), { mode: 0o755 })
  }

  /** Empties the home folder of everything but the tools' settings, and so of their sessions. */
  async function resetHome() {
    await rm(home, { recursive: true, force: true })
    await mkdir(home)
    for (const [path, text] of peers.flatMap((peer) => Object.entries(peer.homeFiles(modelOrigin)))) {
      await mkdir(dirname(join(home, path)), { recursive: true })
      await writeFile(join(home, path), text)
    }
  }
  await resetHome()

  /** Also holds descendants that were seen once: a process that outlives its parent can't be traced to it later. */
  const started = new Set<string>()
  return {
    home,
    environment: {
      HOME: home,
      TMPDIR: temporary,
      SHELL: join(bin, 'bash'),
      PATH: bin,
      BRIVALTO_AGENT_PATH: bin,
    },
    resetHome,

    /** The tools that run now, with what they started. */
    runningTools(): RunningProcess[] {
      for (const line of readFileSync(launches, 'utf8').split('\n')) started.add(words(line).join(' '))
      const all = runningProcesses()
      for (;;) {
        const tools = all.filter(({ identity }) => started.has(identity))
        const known = started.size
        for (const { identity, parent, group } of all)
          if (tools.some(({ pid }) => pid === parent || pid === group)) started.add(identity)
        if (started.size === known) return tools
      }
    },
  }
}

async function linkPrograms(bin: string) {
  const folders = (process.env.PATH ?? '').split(delimiter)
  await symlink(process.execPath, join(bin, 'node'))
  for (const name of PROGRAMS) {
    const found = folders.map((folder) => join(folder, name)).find((path) => existsSync(path))
    if (found) await symlink(found, join(bin, name))
  }
}

/** The service hands a tool few variables, so a script adds the rest. Any request to the outside meets the proxy. */
function launcher(peer: Peer, origin: string, launches: string): string {
  const variables = { HTTPS_PROXY: origin, NO_PROXY: '127.0.0.1,localhost', ...peer.variables(origin) }
  return [
    '#!/bin/sh',
    `/usr/bin/env -i /bin/ps -o pid=,lstart= -p $$ >> '${launches}'`,
    ...Object.entries(variables).map(([name, value]) => `export ${name}='${value}'`),
    `exec '${peer.program}' "$@"\n`,
  ].join('\n')
}

interface RunningProcess {
  pid: number
  /** The pid and the start time: a busy machine reuses pids within a test. */
  identity: string
  parent: number
  group: number
  name: string
}

function runningProcesses(): RunningProcess[] {
  const columns = 'ppid=,pgid=,stat=,pid=,lstart=,comm='
  const lines = execFileSync('/bin/ps', ['-axo', columns], { encoding: 'utf8', env: {} }).trim().split('\n')
  return lines.map(words).flatMap(([parent, group, state, ...rest]) => {
    if (state?.startsWith('Z')) return []
    const [identity, name] = [rest.slice(0, 6).join(' '), rest.slice(6).join(' ')] // a start time has five words
    return [{ pid: Number(rest[0]), identity, parent: Number(parent), group: Number(group), name }]
  })
}

function words(line: string): string[] {
  return line.trim().split(/\s+/)
}
