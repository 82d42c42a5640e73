import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { LibrarySearch } from '#shared/media/files-api.ts'
import { writePlugin, type TestPlugin } from '../../plugins/plugin-folders.ts'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { sampleSound, solidImage } from '../../support/media/sample-media.ts'
import { openProjectWindow, showPanel } from '../../support/project-window.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'

const app = sharedInterface()

const SPRITES = { id: 'sprites', title: 'Sprites', description: 'Free sprites', media: ['image', 'audio'] }

/** Each page repeats a result, and the third names itself as the next one, for ever. A search fails, or hangs when it is for "slow". */
function artPlugin(picture: Buffer, sound: Buffer): TestPlugin {
  const featured = [
    {
      id: 'hero',
      name: 'Hero',
      mediaType: 'image',
      thumbnail: `data:image/png;base64,${picture.toString('base64')}`,
      author: 'Ann',
      license: 'CC BY',
      embed: 'https://art.test/hero',
    },
    {
      id: 'jump',
      name: 'Jump',
      mediaType: 'audio',
      preview: `data:audio/wav;base64,${sound.toString('base64')}`,
    },
  ]
  return {
    manifest: {
      capabilities: { network: ['art.test'] },
      contributes: { assetSources: [{ ...SPRITES, search: 'search', fetch: 'fetch' }] },
    },
    native: `import { writeFile } from 'node:fs/promises'
    import { join } from 'node:path'
    export function activate(context) {
      context.registerCommand('search', ({ query, cursor = '1' }, { signal }) => {
        if (query === 'slow') return new Promise((resolve) => signal.addEventListener('abort', resolve))
        if (query) throw new Error('The catalogue is down')
        const tiles = Array.from({ length: 30 }, (_, n) => ({ id: cursor + '-' + n, name: 'Tile ' + n, mediaType: 'image' }))
        const items = [...(cursor === '1' ? ${JSON.stringify(featured)} : []), ...tiles, tiles[0]]
        return { items, next: String(Math.min(Number(cursor) + 1, 3)) }
      })
      context.registerCommand('fetch', async ({ id }) => {
        if (id !== 'hero') return { file: '../secret.png' }
        await writeFile(join(context.dataFolder, 'hero.png'), Buffer.from('${picture.toString('base64')}', 'base64'))
        return { file: 'hero.png' }
      })
    }`,
  }
}

test(
  "a plugin's source is browsed page by page, heard, and its result added, shown and added again",
  { timeout: 180_000 },
  async () => {
    const picture = await solidImage(16, 16, 'teal').png().toBuffer()
    const bundled = await temporaryFolder()
    await writePlugin(join(bundled, 'kit'), artPlugin(picture, await sampleSound(await temporaryFolder())))
    const { page, service, project, workspacePath } = await openProjectWindow(app, {
      environment: { BRIVALTO_BUNDLED_PLUGINS_DIR: bundled },
    })
    const turn = (on: boolean) =>
      service.call('PUT /projects/:projectId/plugins/:publisher/:name', {
        params: { projectId: project.id, publisher: 'acme', name: 'kit' },
        body: { on },
      })
    const tile = (name: string) => page.locator('.assets-grid .ui-media', { hasText: name }).first()
    const cursors: LibrarySearch['cursor'][] = []
    page.on('request', (request) => {
      if (request.url().endsWith('/asset-sources/search'))
        cursors.push((request.postDataJSON() as LibrarySearch).cursor)
    })
    const embedded: string[] = []
    await page.route('https://art.test/**', (route) => {
      embedded.push(route.request().url())
      return route.fulfill({ contentType: 'text/html', body: '<h1>Turntable</h1>' })
    })

    await showPanel(page, 'Assets')
    await page.getByText('No assets yet').waitFor()
    await turn(true)
    const sourceTab = page.getByRole('tab', { name: 'Sprites' })
    await sourceTab.click()
    await page.getByRole('button', { name: 'Play Jump' }).click()
    await page.getByRole('button', { name: 'Pause Jump' }).waitFor()
    expect(await accessibilityProblems(page, '.assets-pane')).toEqual([])

    const scrolledCursors = async () => {
      await page.locator('.assets-view').evaluate((view) => (view.scrollTop = view.scrollHeight))
      return cursors
    }
    await expect.poll(scrolledCursors).toEqual([undefined, '2', '3', '3'])
    expect(await page.locator('.asset-result').count()).toBe(92)

    const sheet = page.getByRole('dialog')
    const press = (name: string) => sheet.getByRole('button', { name }).click()
    await tile('Jump').click()
    await press('Add to project')
    await sheet.getByText('Sprites returned a file outside its data folder').waitFor()
    await press('Close')

    await tile('Hero').click()
    await sheet.getByText('Loads a page from art.test').waitFor()
    expect(embedded).toEqual([])
    await press('Load preview')
    await sheet.frameLocator('iframe').getByText('Turntable').waitFor()
    await press('Add to project')
    await press('Show in project')
    const details = page.getByRole('dialog', { name: 'hero.png' })
    await details.getByText('hero.png by Ann, CC BY').waitFor()
    const added = join(workspacePath, await details.locator('dd').last().innerText())
    await press('Show in Code')
    await page.getByRole('img', { name: 'hero.png' }).waitFor()
    await rm(added)
    await showPanel(page, 'Assets')
    await page.getByText('No assets yet').waitFor()

    await sourceTab.click()
    await tile('Hero').click()
    await press('Show in project')
    await press('Add to project')
    await sheet.getByRole('button', { name: 'Show in project' }).waitFor()
    expect(await readFile(added)).toEqual(picture)
    expect(cursors).toHaveLength(4) // the pages came from the cache
    await press('Close')

    const search = page.getByRole('searchbox', { name: 'Search assets' })
    const [hanging] = await Promise.all([page.waitForRequest('**/asset-sources/search'), search.fill('slow')])
    await Promise.all([
      page.waitForEvent('requestfailed', (request) => request === hanging),
      search.fill('dragon'),
    ])
    await page.getByRole('alert').getByText('The catalogue is down').waitFor()
    await turn(false)
    await sourceTab.waitFor({ state: 'detached' })
    await tile('hero.png').waitFor()
  },
)
