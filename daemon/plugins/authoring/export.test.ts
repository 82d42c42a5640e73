import { execFileSync } from 'node:child_process'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { validateWorkflow } from '@action-validator/core'
import { expect, test } from 'vitest'
import { pluginPackageFiles } from '#shared/plugins/template/index.ts'
import { PLUGIN_TEMPLATE_PARTS } from '#shared/plugins/template/parts.ts'
import { writePlugin, type TestPlugin } from '../../../tests/plugins/plugin-folders.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { publishedFiles } from '../market/plugin-pack/index.ts'
import { indexPluginPackage } from '../packages/index.ts'
import { exportPlugin } from './export.ts'

async function entryOf({ manifest, files }: TestPlugin = {}) {
  const options = { publisher: 'personal', name: 'kit', displayName: 'Kit', description: 'A kit.' }
  const template = pluginPackageFiles({ ...options, parts: PLUGIN_TEMPLATE_PARTS })
  const written = { ...JSON.parse(template['.brivalto-plugin/plugin.json']!), version: '1.2.0', ...manifest }
  const folder = await writePlugin(join(await temporaryFolder(), 'kit'), {
    files: {
      ...template,
      'template/.gitignore': 'dist/\n',
      '.brivalto-plugin/plugin.json': written,
      ...files,
    },
  })
  const result = await indexPluginPackage(folder)
  if (!result.ok) throw new Error(JSON.stringify(result.issues))
  return result.entry
}

test('an exported plugin publishes the same files with npm as here, and none that may hold secrets', async () => {
  const entry = await entryOf({
    files: {
      '.env.local': 'KEY=1',
      'mcp/.env': 'KEY=1',
      'template/.env': 'TITLE=Kit',
      '.brivalto/notes.md': 'Mine',
      'README.md': 'Own',
    },
  })
  const folder = await temporaryFolder()
  const target = await exportPlugin(entry, 'acme', folder)
  expect([target, await readdir(folder)]).toEqual([join(folder, 'kit'), ['kit']])

  const files = await publishedFiles(target)
  // Nor does the folder hold them: its author pushes all of it to a public repository.
  expect((await readdir(target)).filter((name) => /^\.(?:env|brivalto)/.test(name))).toEqual([
    '.brivalto-plugin',
  ])
  expect(files.filter((path) => /\.env|^\.brivalto\/|template\//.test(path))).toEqual([
    'template/.env',
    'template/gitignore',
    'template/index.html',
    'template/main.js',
  ])
  const npm = execFileSync('npm', ['pack', '--dry-run', '--json', '--offline'], {
    cwd: target,
    encoding: 'utf8',
  })
  const [{ id, files: listed }] = JSON.parse(npm)
  expect([id, listed.map(({ path }: { path: string }) => path).sort()]).toEqual(['@acme/kit@1.2.0', files])

  expect(await readFile(join(target, 'README.md'), 'utf8')).toBe('Own')
  expect(await indexPluginPackage(target)).toMatchObject({
    ok: true,
    entry: { id: 'acme/kit', version: '1.2.0' },
  })
  const workflow = await readFile(join(target, '.github/workflows/release.yml'), 'utf8')
  expect(validateWorkflow(workflow).errors).toEqual([])
})

test.each([
  ['acme', '', 'already has files in it. Choose another folder.'],
  ['personal', '', 'The publisher personal is kept for Brivalto'],
  ['acme', 'relative', 'Choose the folder by its full path.'],
  ['acme', '/sys/none', "Can't make a folder in /sys/none."],
])('%s is refused for "%s": %s', async (publisher, chosen, message) => {
  const folder = await temporaryFolder()
  await writePlugin(join(folder, 'kit'), { files: { '.hidden': '' } })
  const refused = exportPlugin(await entryOf(), publisher, chosen || folder)
  await expect(refused).rejects.toMatchObject({ statusCode: 400, message: expect.stringContaining(message) })
  expect(await readdir(folder)).toEqual(['kit'])
})

test('a display name that the application refuses, and a plugin from elsewhere, are not exported', async () => {
  const folder = await temporaryFolder()
  await expect(
    exportPlugin(await entryOf({ manifest: { displayName: 'Kit ' } }), 'acme', folder),
  ).rejects.toThrow("The exported package isn't valid: /displayName displayName must be a single line")
  await expect(exportPlugin(await entryOf({ manifest: { id: 'ada/kit' } }), 'acme', folder)).rejects.toThrow(
    'Only a plugin you made in the Plugin Builder can be exported.',
  )
  expect(await readdir(folder)).toEqual([])
})
