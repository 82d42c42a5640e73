import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { readdir, rm, stat } from 'node:fs/promises'
import { enableCompileCache } from 'node:module'
import { dirname, join, relative } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { sourceState } from './source-state.mjs'

const root = dirname(dirname(fileURLToPath(import.meta.url)))
const PROGRAMS = {
  service: { input: 'daemon/server.ts', sources: ['daemon', 'shared', 'packages'] },
  chromium: { input: 'desktop/platform/chromium/main.ts', sources: ['desktop', 'daemon/core', 'shared'] },
  launcher: {
    input: 'desktop/launcher/external-mcp-main.ts',
    sources: ['desktop/launcher', 'desktop/service', 'shared/core', 'shared/mcp'],
  },
  electron: { input: 'desktop/platform/electron/main.ts', sources: ['desktop', 'daemon/core', 'shared'] },
}
const NAMES = { service: 'service', launcher: 'MCP launcher' }
const DAY = 24 * 60 * 60 * 1000

/** Runs the program in this process. */
export async function runProgram(program) {
  const entry = builtProgram(program)
  // Node's default is a folder that every user of the computer, and sandboxed agents, can write code into.
  enableCompileCache(join(root, 'dist', program, 'compiled'))
  await import(entry)
}

/**
 * The service, or a platform's shell, bundled into a few JavaScript files, and rebuilt when a source has changed. From
 * its thousand TypeScript modules it would take three times as long to start, and keep the compiler in memory.
 */
export function builtProgram(program) {
  const state = sourceState({
    folders: PROGRAMS[program].sources,
    files: ['package.json', 'package-lock.json', 'scripts/build-program.mjs', 'scripts/data-folder.mjs'],
    isSource: (path) => /\.(?:ts|json|mjs)$/.test(path) && !path.endsWith('.test.ts'),
  })
  const entry = join(root, 'dist', program, `main-${state}.js`)
  if (!existsSync(entry)) {
    // In a process of its own: the program shouldn't keep the builder in memory.
    const { status } = spawnSync(process.execPath, [import.meta.filename, program, entry], {
      stdio: ['ignore', 2, 2],
      windowsHide: true, // an agent outside may have started this without a terminal
    })
    if (status !== 0) throw new Error(`The ${NAMES[program] ?? 'shell'} could not be built from its sources.`)
  }
  return pathToFileURL(entry)
}

async function build(program, entry) {
  const folder = dirname(entry)
  const { rolldown } = await import('rolldown')
  const bundle = await rolldown({
    cwd: root,
    input: join(root, PROGRAMS[program].input),
    platform: 'node',
    external: isExternal,
    plugins: [bundleEntries, keepSourceAddresses(folder), lightModules, lightRouter],
    logLevel: 'silent',
  })
  const staging = join(folder, `.${process.pid}`)
  const output = {
    dir: staging,
    format: 'esm',
    // V8 keeps a file's whole text with two bytes for each character once one isn't ASCII.
    charset: 'ascii',
    comments: false,
    sourcemap: true,
    // Stack traces need only the positions.
    sourcemapExcludeSources: true,
    // The output moves up one folder once it is complete.
    sourcemapPathTransform: (source) => source.replace('../', ''),
    chunkFileNames: '[name]-[hash].js',
    entryFileNames: 'main.js',
  }
  await bundle.write(output)
  await bundle.close()
  const { replaceFile } = await import('../daemon/core/files/atomic-file.ts')
  // Another start may be building at the same time, so each file is renamed into place, the entry last.
  for (const name of await readdir(staging))
    if (name !== 'main.js') await replaceFile(join(staging, name), join(folder, name))
  await replaceFile(join(staging, 'main.js'), entry)
  await rm(staging, { recursive: true, maxRetries: 5 })
  await removeOldBuilds(entry)
}

/** Packages stay external, except those that every start loads and that are made of many small modules. */
function isExternal(id, importer = '') {
  if (importer.startsWith('\0')) return true // the real module behind one of `LIGHT_MODULES`
  if (/^[./#\0]/.test(id) || id.startsWith(root) || id in LIGHT_MODULES) return false
  // Of what the bundled packages need, these are loaded only at a request, or never.
  if (importer.includes('node_modules'))
    return /^(?:@fastify\/(?:ajv|fast-json-stringify)-compiler|light-my-request)$/.test(id)
  return !/^(?:typebox|@fastify\/type-provider-typebox|fastify|yaml)(?:\/|$)/.test(id)
}

/** What stands in for modules that load far more than a start needs. */
const LIGHT_MODULES = {
  // An `import` reads everything that it exports, and `WebSocket` among it loads all of Node's `fetch`.
  'node:http': "module.exports = process.getBuiltinModule('node:http')",
  // Nothing is checked before the first canvas file is read.
  ajv: "exports.Ajv = function (options) { return new (require('ajv').Ajv)(options) }",
}

const lightModules = {
  name: 'light-modules',
  resolveId: (id, importer) =>
    id in LIGHT_MODULES && !importer?.startsWith('\0') ? `\0${id}.cjs` : undefined,
  load: (id) => LIGHT_MODULES[/^\0(.+)\.cjs$/.exec(id)?.[1]],
}

/** The router compiles a function for each short piece of a path. Comparing texts, as with long ones, needs none. */
const lightRouter = {
  name: 'light-router',
  transform(code, id) {
    if (!id.replaceAll('\\', '/').endsWith('find-my-way/lib/node.js')) return undefined
    return { code: code.replace('LONG_PREFIX_MIN_LENGTH = 16', 'LONG_PREFIX_MIN_LENGTH = 2'), map: null }
  },
}

/**
 * The module of a worker thread, or of the extension host, becomes an entry of its own. From its sources, it takes up to
 * half a second to start.
 */
const bundleEntries = {
  name: 'bundle-entries',
  transform(code, id) {
    const bundled = code.replace(
      /new URL\(['"]([\w./-]*(?:thread|host-process)\.ts)['"], import\.meta\.url\)/g,
      (_, name) => {
        const reference = this.emitFile({ type: 'chunk', id: join(dirname(id), name) })
        return `new URL(import.meta.ROLLUP_FILE_URL_${reference})`
      },
    )
    return bundled === code ? undefined : { code: bundled, map: null }
  },
}

/** Rewrites `import.meta.url` to the source file's, so that files beside a module, such as page scripts, are still found. */
const keepSourceAddresses = (folder) => ({
  name: 'keep-source-addresses',
  transform(code, id) {
    if (!id.startsWith(root) || id.includes('node_modules') || !code.includes('import.meta.url'))
      return undefined
    const path = relative(folder, id).replaceAll('\\', '/')
    return {
      code: code.replaceAll('import.meta.url', `new URL(${JSON.stringify(path)}, import.meta.url).href`),
      map: null,
    }
  },
})

/** A running service may still import its lazy chunks, so old builds are deleted only after a day. */
async function removeOldBuilds(newest) {
  const folder = dirname(newest)
  const { mtimeMs: now } = await stat(newest) // the file system's clock, which may differ from this process's
  for (const name of await readdir(folder)) {
    const path = join(folder, name)
    const status = await stat(path).catch(() => undefined)
    if (status && now - status.mtimeMs > DAY) await rm(path, { recursive: true, force: true, maxRetries: 5 })
  }
}

if (process.argv[1] === import.meta.filename) await build(process.argv[2], process.argv[3])
