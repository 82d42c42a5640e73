// Moves the vendors' settings in every folder that it is given, the first up to its first write, the second up to its
// second and so on, and then kills itself.
import { writeSync } from 'node:fs'
import fs from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { sep } from 'node:path'

const folders = process.argv.slice(2)
const writes = new Map<string, number>()
let open = folders.length
let finished = 0

function settle() {
  if (--open > 0) return
  writeSync(1, String(finished))
  process.kill(process.pid, 'SIGKILL')
}

/** Holds the write for ever in whose middle the folder's process dies. */
function held(path: unknown) {
  const folder = folders.find((each) => String(path).startsWith(each + sep))
  if (!folder) return undefined
  const write = writes.get(folder) ?? 0
  writes.set(folder, write + 1)
  if (write !== folders.indexOf(folder)) return undefined
  settle()
  return new Promise<never>(() => {})
}

const { open: openFile, rename, rm } = fs
fs.open = async (path, flags, mode) => (flags === 'wx' && (await held(path))) || openFile(path, flags, mode)
fs.rename = async (from, to) => (await held(to)) ?? rename(from, to)
// Temporary files are removed after the rename, when they are gone already.
fs.rm = async (path, options) =>
  (String(path).endsWith('.tmp') ? undefined : await held(path)) ?? rm(path, options)
syncBuiltinESMExports()

const { moveInstalledVendors } = await import('./vendor-plugins.ts')
await Promise.all(
  folders.map(async (folder) => {
    await moveInstalledVendors(folder)
    finished++
    settle()
  }),
)
