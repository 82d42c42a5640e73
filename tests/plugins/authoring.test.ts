import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { pluginPackageFiles } from '#shared/plugins/template/index.ts'
import { PLUGIN_TEMPLATE_PARTS } from '#shared/plugins/template/parts.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService } from '../support/test-service.ts'
import { startGitHubServer } from './github-server.ts'
import { pluginRuntime } from './plugin-runtime.ts'

test("a person's own plugin is exported, added again under its new id, and published on GitHub", async () => {
  const { dataDirectory, services, install } = await pluginRuntime()
  const options = { publisher: 'personal', name: 'kit', displayName: 'Kit', description: 'A kit.' }
  await install({ files: pluginPackageFiles({ ...options, parts: PLUGIN_TEMPLATE_PARTS }) })
  await services.close()
  const github = await startGitHubServer()
  const printed: string[] = []
  const { call } = await startTestService({
    dataDirectory,
    log: {
      line: (text) => void printed.push(text),
      stream: () => ({ write: (chunk) => void printed.push(String(chunk)), flush() {} }),
    },
    environment: {
      BRIVALTO_GITHUB_CLIENT_ID: 'client',
      BRIVALTO_GITHUB_URL: github.url,
      BRIVALTO_GITHUB_API_URL: github.url,
    },
  })

  const params = { publisher: 'personal', name: 'kit' }
  const { folder } = await call('POST /plugin-store/:publisher/:name/export', {
    params,
    body: { publisher: ' ada ', folder: await temporaryFolder() },
  })
  const source = { type: 'directory' as const, path: folder }
  const { digest } = await call('POST /plugin-sources/inspect', { body: { source } })
  const added = await call('POST /plugin-sources/install', { body: { source, digest } })
  expect(added).toEqual({ id: 'ada/kit', version: '0.1.0' })

  const started = await call('POST /github/account/sign-in')
  expect(started.signIn?.userCode).toBe('ABCD-1234')
  await expect.poll(() => call('GET /github/account')).toEqual({ login: 'Ada' })
  const published = await call('POST /plugin-store/:publisher/:name/publish-github', { params })
  expect(published).toMatchObject({ id: 'ada/kit', version: '0.1.0' })
  expect(github.repositories.get('kit')!.releases).toMatchObject([{ assets: [{ state: 'uploaded' }] }])

  const files = await readdir(dataDirectory, { recursive: true, withFileTypes: true })
  for (const file of files.filter((entry) => entry.isFile()))
    printed.push(await readFile(join(file.parentPath, file.name), 'latin1'))
  expect(printed.filter((text) => text.includes(github.token))).toEqual([])
})
