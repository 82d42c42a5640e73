#!/usr/bin/env node
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { checkFolder } from '../../daemon/plugins/authoring/check/index.ts'
import { errorMessage } from '../../shared/core/error-message.ts'

const USAGE = `Usage:
  brivalto-plugin check [folder]
  brivalto-plugin pack [folder] --out <folder for the tarball>`

try {
  process.exitCode = (await run()) ? 0 : 1
} catch (error) {
  console.error(errorMessage(error))
  process.exitCode = 1
}

async function run(): Promise<boolean> {
  const { values, positionals } = parseArgs({
    options: { out: { type: 'string' }, help: { type: 'boolean', short: 'h' } },
    allowPositionals: true,
  })
  if (values.help) {
    console.log(USAGE)
    return true
  }
  const [command, folder = '.', ...more] = positionals
  if ((command !== 'check' && command !== 'pack') || more.length > 0) throw new Error(USAGE)
  if (!existsSync(folder)) throw new Error(`There is no folder at ${resolve(folder)}.`)

  const findings = await checkFolder(resolve(folder), { packing: command === 'pack', components })
  for (const { level, file, message } of findings)
    console.log([level, file, message].filter(Boolean).join(': ').replace(/\s+/g, ' '))
  const isFine = findings.every(({ level }) => level !== 'error')
  return isFine && command === 'pack' ? pack(resolve(folder), resolve(values.out ?? '.')) : isFine
}

async function components(major: string) {
  return JSON.parse(
    await readFile(new URL(`../plugin-ui/ui/${major}/custom-elements.json`, import.meta.url), 'utf8'),
  )
}

/**
 * Scripts are left out: they could change the files that were just checked. `npm run -s` hands its silence on, and npm
 * would fail without a word.
 */
async function pack(folder: string, out: string) {
  await mkdir(out, { recursive: true })
  const args = ['pack', '--ignore-scripts', '--loglevel=error', '--pack-destination', out]
  const npm = process.env.npm_execpath // other package managers name their own script here
  const { status, error } = npm?.endsWith('npm-cli.js')
    ? spawnSync(process.execPath, [npm, ...args], { cwd: folder, stdio: 'inherit' })
    : spawnSync('npm', args, { cwd: folder, stdio: 'inherit' })
  if (error) throw error
  return status === 0
}
