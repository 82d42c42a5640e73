import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { cp, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { KeyProtection } from '../../daemon/core/settings/key-protection.ts'
import {
  installVendorPlugins,
  makeVendorPlugins,
  moveInstalledVendors,
} from '../support/media/vendor-plugins.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'

const KILLED_MOVES = fileURLToPath(new URL('../support/media/killed-moves.ts', import.meta.url))
/** More than the moves write. */
const WRITES = 100
const KEY_FILES = {
  'minimax.json': { version: 1, cnApiKey: 'key-cn' },
  'seedance.json': { version: 1, volcengineApiKey: 'key-ark' },
  'elevenlabs.json': { version: 1, apiKey: 'key-eleven' },
  'doubao-voice.json': { version: 1, apiKey: 'key-doubao', services: {} },
  'meshy.json': { version: 1, apiKey: 'key-meshy' },
  'tripo.json': { version: 1, apiKey: 'key-tripo' },
  'hyper3d.json': { version: 1, apiKey: 'key-hyper' },
}
const PREFERENCES = {
  version: 1,
  hidden: Object.fromEntries(['minimax-video-cn', 'elevenlabs', 'tripo'].map((id) => [id, []])),
  disabled: ['volcengine-ark', 'volcengine-tts', 'meshy', 'hyper3d'],
}

test(
  'killed at any write of the seven moves, the next start moves every vendor whole',
  { timeout: 180_000 },
  async () => {
    const root = await temporaryFolder()
    const seed = join(root, 'seed')
    await installVendorPlugins(seed, await makeVendorPlugins(join(root, 'plugins')))
    for (const [name, content] of Object.entries({ ...KEY_FILES, 'model-visibility.json': PREFERENCES }))
      await writeFile(join(seed, name), JSON.stringify(content))
    await new KeyProtection(seed).protect('makes the key that the others are protected with')
    const folders = Array.from({ length: WRITES }, (_, index) => join(root, `killed-${index}`))
    await Promise.all(folders.map((folder) => cp(seed, folder, { recursive: true })))

    const doomed = spawn(process.execPath, [KILLED_MOVES, ...folders], {
      env: {},
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    const [[, signal], finished] = await Promise.all([once(doomed, 'exit'), text(doomed.stdout)])
    expect([signal, Number(finished) > 0]).toEqual(['SIGKILL', true])

    /** What a data folder has after all moves, apart from the ciphertexts. */
    const outcome = async (folder: string) => {
      const read = async (name: string) => JSON.parse(await readFile(join(folder, name), 'utf8'))
      const { plugins } = await read('plugin-store/configuration.json')
      return {
        names: (await readdir(folder)).sort(),
        keys: await Promise.all(Object.keys(KEY_FILES).map(read)),
        preferences: await read('model-visibility.json'),
        plugins: Object.entries<object>(plugins).map(([id, values]) => [id, Object.keys(values)]),
      }
    }
    await moveInstalledVendors(seed)
    const whole = await outcome(seed)
    expect(whole.keys).toEqual(Object.values(KEY_FILES))
    const left = folders.map(async (folder) => {
      const results = await moveInstalledVendors(folder)
      expect(results.filter(({ status }) => status !== 'migrated' && status !== 'committed')).toEqual([])
      expect(await outcome(folder), folder).toEqual(whole)
    })
    await Promise.all(left)
  },
)
