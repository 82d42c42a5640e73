// Opens the application on Electron. With `--build` it only makes what `desktop/electron-builder.config.mjs` packages.
import { execFileSync, spawn } from 'node:child_process'
import { copyFileSync, cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { build } from 'rolldown'
import { checkoutSdk } from '../daemon/plugins/pages/server/sdk-folder.ts'
import { multiplayerSdkResources } from '../daemon/publish/multiplayer/multiplayer-sdk.ts'
import { builtProgram } from './build-program.mjs'
import { preparePreinstalledSkills } from './preinstalled-skills.mjs'

const root = dirname(import.meta.dirname)
/**
 * These arguments also go on to Electron unchanged, after the flag that `start` may add.
 */
const args = process.argv.slice(2)

if (args.includes('--build')) await buildAll()
else await start()

async function start() {
  // Not by importing the package, which would start a download.
  const electron = join(root, 'node_modules', 'electron')
  // The package's installer writes the binary's path within `dist` here, as it differs between
  // platforms. Without this file `binary` is false, and the start ends with the message below.
  const named = join(electron, 'path.txt')
  const binary = existsSync(named) && join(electron, 'dist', readFileSync(named, 'utf8'))
  if (!binary || !existsSync(binary)) {
    console.error(
      'Electron’s binary is missing: fetch it with `npx install-electron`, or use `npm start`, which needs none.',
    )
    process.exit(1)
  }
  await buildAll()
  // With a renderer address set, Electron isn't told to use the built interface, though `buildAll`
  // has made it either way.
  const renderer = process.env.BRIVALTO_RENDERER_URL ? [] : ['--built-renderer']
  const child = spawn(binary, [join(root, 'dist', 'electron', 'main.js'), ...renderer, ...args], {
    stdio: 'inherit',
  })
  // Without a listener, Node would end this process at once, before the child's exit code could be
  // passed on.
  process.on('SIGINT', () => {}) // the terminal interrupts Electron as well
  process.on('SIGTERM', () => child.kill())
  // The code is null when a signal ended the child, which counts as a failure here: 1.
  child.once('exit', (code) => process.exit(code ?? 1))
}

async function buildAll() {
  // A failed build throws here, so nothing after it runs and Electron isn't opened.
  execFileSync(process.execPath, [join(root, 'scripts', 'build-interface.ts')], { stdio: 'inherit' })
  // A bundle's name holds the state of its sources and changes with them, while `start` needs a
  // fixed one. The copy stays in the bundle's folder, so its relative imports of chunks still
  // resolve.
  for (const program of ['service', 'electron', 'launcher'])
    copyFileSync(builtProgram(program), join(root, 'dist', program, 'main.js'))
  preparePreinstalledSkills()
  const sdk = await checkoutSdk()
  for (const part of ['plugin-ui.css', 'index.js', 'index.d.ts', 'ui'])
    cpSync(join(sdk, part), join(root, 'dist', 'plugin-ui', part), { recursive: true })
  const sdkResources = join(root, 'dist', 'packaged', 'multiplayer-sdk', 'resources.json')
  mkdirSync(dirname(sdkResources), { recursive: true })
  writeFileSync(sdkResources, JSON.stringify(await multiplayerSdkResources()))
  await build({
    input: join(root, 'desktop', 'platform', 'electron', 'preload.ts'),
    external: ['electron'],
    output: { file: join(root, 'dist', 'electron', 'preload.cjs'), format: 'cjs' }, // a sandboxed preload can't be a module
  })
}
