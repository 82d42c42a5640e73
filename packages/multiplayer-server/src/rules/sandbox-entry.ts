// Runs in the sandbox. Reports once that it has started, once what it loaded, and then once per test.
import { existsSync, readFileSync, statSync } from 'node:fs'
import { isBuiltin, registerHooks } from 'node:module'
import { sep } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { Rules } from '../../../game-sdk/src/define-game.ts'
import { registeredTests } from '../../../game-sdk/src/testing.ts'
import type { Report } from './sandbox.ts'

const [task, file, gameFolder] = process.argv.slice(2) as [string, string, string]
const gameUrl = pathToFileURL(gameFolder + sep).href
const send = process.send!.bind(process)
const report = (message: Report) => new Promise((resolve) => send(message, resolve))

// Rules run in browsers, where Node's own modules don't exist; and they have no business on the network.
for (const name of ['fetch', 'WebSocket', 'EventSource']) Reflect.deleteProperty(globalThis, name)
for (const name of ['getBuiltinModule', 'kill', '_kill', '_debugProcess', 'send', 'execve'])
  Reflect.deleteProperty(process, name)
process.on('disconnect', () => process.exit(1))
importAsABundlerDoes()

await report({})
try {
  const { default: rules } = (await import(pathToFileURL(file).href)) as { default?: Rules }
  await report({ value: task === 'inspect' ? shapeOf(rules) : registeredTests.map(({ name }) => `${name}`) })
} catch (error) {
  await report({ error: describe(error) })
}
for (const { run } of task === 'test' ? registeredTests : []) {
  try {
    await run()
    await report({})
  } catch (error) {
    await report({ error: describe(error) })
  }
}

function shapeOf(rules: Rules | undefined) {
  if (rules?.mode !== 'turn-based' && rules?.mode !== 'realtime') {
    throw new Error(
      'its default export must be made by defineGame or defineRealtimeGame from "../src/brivalto/define-game.js".',
    )
  }
  const tickMs = rules.mode === 'realtime' ? rules.tickMs : undefined
  return { mode: rules.mode, players: rules.players, tickMs, hasPlayerView: rules.playerView !== undefined }
}

/** The message, and the place in the game's own files where it arose. */
function describe(error: unknown) {
  if (!(error instanceof Error)) return String(error)
  const stack = (error.cause instanceof Error ? error.cause : error).stack ?? ''
  const local = (text: string) => text.replaceAll(gameUrl, '\0').replaceAll(gameFolder + sep, '\0')
  const place = local(stack)
    .split('\0')
    .slice(1)
    .map((rest) => /^[^\s:']+:\d+/.exec(rest)?.[0])
    .find(Boolean)
  return local(error.message).replaceAll('\0', '') + (place ? ` (${place})` : '')
}

function importAsABundlerDoes() {
  registerHooks({
    resolve(specifier, context, next) {
      // The SDK itself, so that rules load before its files have been written into the game.
      const sdkModule = /(?:^|\/)brivalto\/(define-game|testing)(?:\.[jt]s)?$/.exec(specifier)?.[1]
      if (sdkModule)
        return next(new URL(`../../../game-sdk/src/${sdkModule}.ts`, import.meta.url).href, context)
      if (isBuiltin(specifier) && !/^(?:node:)?assert(?:\/strict)?$/.test(specifier))
        throw new Error(`"${specifier}" can't be imported: rules run in browsers, and tests use testing.js.`)
      if (!specifier.startsWith('.') || !isGameModule(context.parentURL)) return next(specifier, context)

      const endings = ['', '.ts', '.js', '/index.ts', '/index.js']
      const candidates = [...endings.map((ending) => specifier + ending), specifier.replace(/\.js$/, '.ts')]
      const found = candidates.map((name) => new URL(name, context.parentURL)).find(isFile)
      return next(found?.href ?? specifier, context)
    },
    // The game's files are modules, whatever its package.json says.
    load(url, context, next) {
      const ending = /\.(ts|js|json)$/.exec(url)?.[1]
      if (!ending || !isGameModule(url)) return next(url, context)
      const text = readFileSync(fileURLToPath(url), 'utf8')
      const source = ending === 'json' ? `export default ${text}` : text
      return { format: ending === 'ts' ? 'module-typescript' : 'module', source, shortCircuit: true }
    },
  })
}

function isGameModule(url = '') {
  return url.startsWith(gameUrl) && !url.includes('/node_modules/', gameUrl.length - 1)
}

function isFile(url: URL) {
  if (!url.href.startsWith(gameUrl)) throw new Error(`${fileURLToPath(url)} is outside the game's folder.`)
  return existsSync(url) && statSync(url).isFile()
}
