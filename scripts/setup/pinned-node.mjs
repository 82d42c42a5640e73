import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { fail } from './failure.mjs'
import { PACKAGES, ROOT } from './users.mjs'

const { engines, optionalDependencies } = JSON.parse(readFileSync(join(ROOT, 'package.json'), 'utf8'))
const names = Object.keys(optionalDependencies).filter((name) => name.startsWith('node-'))
const version = optionalDependencies[names[0]]
const system = process.platform === 'win32' ? 'win' : process.platform
const packed = names.find((name) => name.endsWith(`-${system}-${process.arch}`))

/** The package that brings the pinned Node for this system, if there is one. */
export const nodePackage = packed

/** The pinned Node. Where there is none, the machine's own will do if it is as new. */
export function findNode() {
  const pinned = pinnedNode(PACKAGES)
  return existsSync(pinned) ? pinned : findOwnNode()
}

export function findOwnNode() {
  const own = process.versions.node
  if (isOwnNodeNew()) return process.execPath
  return fail(
    `On this system Brivalto needs Node ${version} or later, and this is ${own}. Install a newer one from nodejs.org and try again.`,
  )
}

export function isOwnNodeNew() {
  return isOwnNodeAtLeast(version)
}

/** The npm that comes with an older one leaves out every package that names a C library. */
export function refuseOldNode() {
  const oldest = engines?.node.slice('>='.length)
  if (oldest && !isOwnNodeAtLeast(oldest))
    fail(
      `Brivalto needs Node ${oldest} or later to install its packages, and this is ${process.versions.node}. Install a newer one from nodejs.org and try again.`,
    )
}

function isOwnNodeAtLeast(oldest) {
  return process.versions.node.localeCompare(oldest, 'en', { numeric: true }) >= 0
}

/** So that the machine's own takes its place, as on a Linux with another C library. */
export function removeUnusableNode(packages) {
  if (!packed || runs(pinnedNode(packages))) return
  rmSync(join(packages, packed), { recursive: true })
  rmSync(join(packages, '.bin', 'node'), { force: true })
}

/**
 * The tools of `npm run` find the pinned Node by this link, which npm 10 and older delete together with the Nodes of
 * other systems.
 */
export function linkNode() {
  const link = join(PACKAGES, '.bin', 'node')
  if (system === 'win' || existsSync(link) || !existsSync(pinnedNode(PACKAGES))) return
  try {
    symlinkSync(relative(dirname(link), pinnedNode(PACKAGES)), link)
  } catch {
    // Another start was faster, or this account may not write here and starts without it.
  }
}

export function runs(node) {
  return spawnSync(node, ['--version']).status === 0
}

export function pinnedNode(packages) {
  return join(packages, packed ?? '', 'bin', system === 'win' ? 'node.exe' : 'node')
}
