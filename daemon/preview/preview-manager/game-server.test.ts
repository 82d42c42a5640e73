import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { readStartedCode } from './game-server.ts'

test.each([
  { command: 'vite', runsRules: false },
  { command: 'node server.js', kind: 'program', runsRules: true },
  { command: 'NODE_ENV=development node -r dotenv/config ./server', kind: 'program', runsRules: true },
  { command: 'node --watch server.js', kind: 'program', runsRules: false },
  { command: 'concurrently -k "vite" "node server.js"', runsRules: true },
  { command: 'npm run client & npm run host', runsRules: true },
  { command: 'concurrently "npm:client" "npm:host"', runsRules: true },
  { command: 'concurrently "vite build --watch" "node server.js"', kind: 'program', runsRules: true },
  { command: 'tsc && node dist/server.js', kind: 'program', runsRules: false },
  { command: 'npx serve .', kind: 'files', runsRules: false },
  { command: 'gulp dev', runsRules: false },
])('"$command" is a server of kind $kind', async ({ command, kind, runsRules }) => {
  const folder = await temporaryFolder()
  const write = (path: string, text: string) => writeFile(join(folder, path), text)
  await write('package.json', JSON.stringify({ scripts: { client: 'vite', host: 'node server.js' } }))
  await write('server.js', `import { rules } from './game/rules.js'`)
  await mkdir(join(folder, 'game'))
  await write('game/rules.js', 'export const rules = 1')
  await mkdir(join(folder, 'dist'))
  await write('dist/server.js', `import '../game/rules.js'`)
  const workspace = { mode: 'script', absolutePath: folder, script: command }
  const { server } = await readStartedCode({ workspacePath: folder }, workspace)
  expect(server.kind).toBe(kind)
  await write('game/rules.js', 'export const rules = 2')
  const changed = await readStartedCode({ workspacePath: folder }, workspace)
  expect(changed.server.code !== server.code).toBe(runsRules)
})

test('data that a server writes is none of its code', async () => {
  const folder = await temporaryFolder()
  const workspace = { mode: 'script', absolutePath: folder, script: 'node server.js' }
  const codeWith = async (server: string, scores: string) => {
    await writeFile(join(folder, 'server.js'), `const scores = require('./scores.json'); ${server}`)
    await writeFile(join(folder, 'scores.json'), scores)
    await writeFile(join(folder, 'package.json'), '{}')
    return (await readStartedCode({ workspacePath: folder }, workspace)).server.code
  }
  expect(await codeWith('serve(scores)', '[1]')).not.toBe(await codeWith('serve(scores)', '[2]'))
  const save = `writeFileSync('scores.json', next)`
  expect(await codeWith(save, '[1]')).toBe(await codeWith(save, '[2]'))
})
