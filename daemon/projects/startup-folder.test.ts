import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { projectManager } from '../../tests/support/project-manager.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { isNonServerDevCommand } from './package-scripts.ts'
import { normalizePreviewPath, normalizeStartupDirectory, resolvePreviewWorkspace } from './startup-folder.ts'

test.each([
  ['npm run build', true],
  ['yarn build', true],
  ['NODE_ENV=production vite build', true],
  ['cross-env A=1 next build', true],
  ['tsc && vite build', true],
  ['npx --yes eslint .', true],
  ['"./node_modules/.bin/electron" .', true],
  ['vite', false],
  ['npm run dev', false],
  ['node scripts/build.js', false],
  ['vite --outDir build', false],
  ['vite --title "a && build"', false],
])('%s is no server: %s', (command, expected) => expect(isNonServerDevCommand(command)).toBe(expected))

test.each([
  [' src ', 'src'],
  ['src\\game', 'src/game'],
  ...['.', '', 'src/', './src', 'a/../b', '/src', 'C:/src'].map((path) => [path, undefined]),
])('the startup folder %j is stored as %j', (path, stored) =>
  expect(normalizeStartupDirectory(path)).toBe(stored),
)

test.each([
  ['game/index.html', '/game/index.html'],
  ['//x', '/x'],
  ['', '/'],
  ['ftp:x', undefined],
])('the preview route %j is stored as %j', (route, stored) =>
  expect(normalizePreviewPath(route)).toBe(stored),
)

test.each([
  {
    name: 'an empty folder',
    files: {},
    status: {
      mode: 'script',
      runnable: false,
      issue: 'no-web-project',
      error: 'This folder has no package.json dev script that starts a preview server.',
    },
  },
  { name: 'a page', files: { 'index.html': '' }, status: { mode: 'static', runnable: true } },
  {
    name: 'a dev script',
    files: { 'index.html': '', 'package.json': '{"scripts":{"dev":"vite"}}' },
    status: { mode: 'script', runnable: true, script: 'vite', scriptName: 'dev' },
  },
  {
    name: 'another script that starts a server',
    files: {
      'index.html': '',
      'package.json': '{"scripts":{"dev":"vite build","start":"","serve":"./serve-local.sh"}}',
    },
    status: {
      mode: 'script',
      runnable: true,
      script: './serve-local.sh',
      scriptName: 'serve',
      orServesFiles: true,
    },
  },
  ...[
    'npx serve',
    'lite-server',
    'cross-env PORT=80 browser-sync start --server',
    'five-server',
    'py -m http.server',
    'tsc --watch',
    'open index.html',
    'electron .',
  ].map((start) => ({
    name: `a page, whose script starts nothing that it needs: ${start}`,
    files: { 'index.html': '', 'package.json': JSON.stringify({ scripts: { start } }) },
    settings: {},
    status: { mode: 'static', runnable: true },
  })),
  {
    name: 'a program without a page',
    files: { 'package.json': '{"scripts":{"start":"node bot.js"}}' },
    status: {
      mode: 'script',
      runnable: false,
      error: 'This folder has no dev script that starts a preview server.',
    },
  },
  {
    name: 'a tool that makes the page',
    files: { 'package.json': '{"scripts":{"start":"webpack serve"}}' },
    status: { mode: 'script', runnable: true, script: 'webpack serve', scriptName: 'start' },
  },
  {
    name: 'a build script',
    files: { 'package.json': '{"scripts":{"dev":" vite build "}}' },
    status: {
      mode: 'script',
      runnable: false,
      error: "This folder's dev script runs a non-server task: vite build",
    },
  },
  {
    name: 'another script',
    files: { 'package.json': '{"scripts":{}}' },
    settings: { startupScript: 'play' },
    status: {
      mode: 'script',
      runnable: false,
      error: 'This folder has no play script that starts a preview server.',
    },
  },
  {
    name: 'static without a page',
    files: {},
    settings: { previewMode: 'static' as const },
    status: { mode: 'static', runnable: false, error: 'This folder has no index.html to preview.' },
  },
  {
    name: 'a command',
    files: {},
    settings: { previewMode: 'command' as const, previewCommand: ' serve ' },
    status: { mode: 'command', runnable: true },
  },
])('what runs: $name', async ({ files, settings, status }) => {
  const workspacePath = await temporaryFolder()
  for (const [name, text] of Object.entries(files)) await writeFile(join(workspacePath, name), text)
  expect(await resolvePreviewWorkspace({ workspacePath, ...settings })).toEqual({
    absolutePath: workspacePath,
    relativePath: '.',
    ...status,
  })
})

const RUN = { startupDirectory: '.', startupScript: 'dev', previewPath: '/', previewViewport: 'fit' }

async function startWithProject(type: 'general' | 'web-game' | 'asset-canvas') {
  const projects = projectManager(await temporaryFolder())
  await projects.load(() => {})
  const project = await projects.create('Game', type)
  return { projects, project }
}

test('run settings are stored in one form, and absent ones are cleared', async () => {
  const { projects, project } = await startWithProject('web-game')
  const { workspacePath } = project
  await mkdir(join(workspacePath, 'game'))
  await symlink('game', join(workspacePath, 'link'))
  await symlink('..', join(workspacePath, 'out'))
  await projects.setRunSettings(project.id, {
    ...RUN,
    startupDirectory: 'link',
    previewPort: 4000,
    previewPath: 'a',
  })
  expect(project).toMatchObject({ startupDirectory: 'game', previewPort: 4000, previewPath: '/a' })
  await projects.setRunSettings(project.id, RUN)
  for (const key of ['startupDirectory', 'startupScript', 'previewPort', 'previewPath', 'previewViewport'])
    expect(project).not.toHaveProperty(key)

  const refused = [
    [{ startupDirectory: 'out' }, 'Startup directory must be inside the project workspace'],
    [{ startupDirectory: 'missing' }, 'Startup directory does not exist'],
    [{ startupScript: 'a b' }, 'Startup script must be a package.json script name'],
    [{ previewPort: 80 }, 'Preview port must be between 1024 and 65535'],
    [{ previewViewport: 'watch' }, 'Preview device preset is not supported'],
    [{ webPreviewEnabled: true }, 'Only General Game projects have a Web preview switch'],
  ] as const
  for (const [change, message] of refused)
    await expect(projects.setRunSettings(project.id, { ...RUN, ...change })).rejects.toThrow(message)
})

test("a general game's startup folder is looked for once its web preview is on", async () => {
  const { projects, project } = await startWithProject('general')
  await projects.setRunSettings(project.id, { ...RUN, startupDirectory: 'later', webPreviewEnabled: false })
  expect(project).toMatchObject({
    startupDirectory: 'later',
    webPreviewEnabled: false,
    preview: { status: 'waiting' },
  })
  const on = { ...RUN, startupDirectory: 'later', webPreviewEnabled: true }
  await expect(projects.setRunSettings(project.id, on)).rejects.toThrow('Startup directory does not exist')
  await mkdir(join(project.workspacePath, 'later'))
  await writeFile(join(project.workspacePath, 'later/index.html'), '')
  expect(await projects.setRunSettings(project.id, on)).toMatchObject({ preview: { status: 'stopped' } })
})

test('run settings leave the preview of a game that its plugin builds as it is', async () => {
  const projects = projectManager(await temporaryFolder())
  const pluginType = { id: 'acme/engine:game', plugin: 'acme/engine', preview: 'web-build' as const }
  const project = await projects.create('Game', 'general', undefined, pluginType)
  expect(project.preview).toEqual({ status: 'stopped' })
  await projects.setRunSettings(project.id, { ...RUN, webPreviewEnabled: true })
  expect(project.preview).toEqual({ status: 'stopped' })
})
