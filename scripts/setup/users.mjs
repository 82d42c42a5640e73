import {
  appendFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { uptime } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { fail } from './failure.mjs'

export const ROOT = join(dirname(fileURLToPath(import.meta.url)), '..', '..')
export const PACKAGES = join(ROOT, 'node_modules')
export const RUNTIME = join(ROOT, '.runtime')

/** Holds the ids of the set-up that changes the packages, and of its npm, which outlives a set-up that is killed. */
const LOCK = join(RUNTIME, 'setup.lock')
/** A file for each program that was started from the packages. */
const USERS = join(RUNTIME, 'package-users')

/** Waits while another set-up changes the packages. Returns the function that unlocks them. */
export async function lockPackages() {
  mkdirSync(USERS, { recursive: true })
  for (let isTold = false; !tryLock(); await delay(200)) {
    const others = livingProcesses(LOCK)
    if (others.length === 0) rmSync(LOCK, { force: true })
    else if (!isTold) {
      console.error(`Waiting for another start, which is installing the packages (process ${others[0]})…`)
      isTold = true
    }
  }
  const unlock = () => {
    rmSync(LOCK, { force: true })
    process.off('exit', unlock)
  }
  process.on('exit', unlock)
  return unlock
}

/** Packages that are replaced under a running program break what it has yet to load. */
export function refuseWhileUsed() {
  const [user] = readdirSync(USERS).flatMap((name) => livingProcesses(join(USERS, name)))
  if (user)
    fail(`Brivalto is open (process ${user}), and its packages must be replaced. Close it and try again.`)
}

function tryLock() {
  try {
    writeFileSync(LOCK, `${process.pid}`, { flag: 'wx' })
    return true
  } catch (error) {
    if (error.code === 'EEXIST') return false
    rmSync(LOCK, { force: true }) // a full disk leaves it empty
    throw error
  }
}

export function noteInstaller(id) {
  appendFileSync(LOCK, ` ${id}`)
}

export function noteUser(id) {
  const file = join(USERS, `${id}`)
  try {
    mkdirSync(USERS, { recursive: true })
    writeFileSync(file, `${id}`)
  } catch {
    return // who can't write here can't replace the packages either
  }
  process.on('exit', () => rmSync(file, { force: true }))
}

/** Of the ids in a file, those that still run. The system gives them anew after it has started. */
function livingProcesses(file) {
  try {
    if (statSync(file).mtimeMs < Date.now() - uptime() * 1000) return []
    return readFileSync(file, 'utf8').split(' ').map(Number).filter(isRunning)
  } catch (error) {
    if (error.code === 'ENOENT') return []
    throw error
  }
}

function isRunning(id) {
  try {
    return process.kill(id, 0)
  } catch (error) {
    return error.code === 'EPERM'
  }
}
