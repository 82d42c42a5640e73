import { expect, test } from 'vitest'
import { PROJECT_ARCHIVE_CONTENT_TYPE } from '#shared/projects/project-archive.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { readApiError } from '../renderer/client/api-error.ts'
import { setLanguageLive } from '../renderer/i18n/language.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { startTestService } from './support/test-service.ts'

test('ordinary refusals are worded in Chinese', async () => {
  setLanguageLive('zh-CN')
  const service = await startTestService()
  const project = await service.ask<ProjectRecord>('/projects', { name: 'Moon' })
  const one = `/projects/${project.id}`
  const art = { parent: '', name: 'art', kind: 'folder' }
  await service.ask(`${one}/files`, art)
  await service.ask('/connections', { displayName: 'Mine', definition: { url: service.url } })
  const discovery = { name: 'Mine', api: 'openai-completions', authentication: 'none' }
  const proxy = { mode: 'manual', proxyUrl: 'http://me:secret@127.0.0.1:1/', noProxy: '' }

  const said = async (path: string, body?: unknown, method = 'POST', headers = {}) => {
    const reply = await service.request(path, { method, body, headers })
    return reply.ok ? 'accepted' : (await readApiError(reply)).message
  }
  expect({
    taken: await said(`${one}/files`, art),
    long: await said(one, { name: 'x'.repeat(201) }, 'PATCH'),
    folder: await said('/projects', { workspacePath: `${await temporaryFolder()}/gone` }),
    archive: await said('/projects/import', 'no archive', 'POST', {
      'content-type': PROJECT_ARCHIVE_CONTENT_TYPE,
    }),
    game: await said(`${one}/preview`),
    build: await said(`${one}/build`),
    proxy: await said('/settings/network', proxy, 'PUT'),
    endpoint: await said('/settings/models/providers/discover', { ...discovery, baseUrl: 'http://a/?b' }),
    unreachable: await said('/settings/models/providers/discover', {
      ...discovery,
      baseUrl: 'http://127.0.0.1:1',
    }),
    refused: await said('/settings/models/providers/discover', { ...discovery, baseUrl: service.url }),
    signIn: await said('/connections/mine/auth-complete', {}),
    empty: await said('/settings/web-search', { enabled: true, provider: 'exa' }, 'PUT'),
    skills: await said('/skills/archive?scope=global', 'no archive', 'POST', {
      'content-type': 'application/zip',
    }),
    large: await said(`${one}/cover`, Buffer.alloc(6 * 1024 ** 2), 'PUT', { 'content-type': 'image/webp' }),
  }).toEqual({
    taken: '已有同名的文件或文件夹。',
    long: '最多可输入 200 个字符。',
    folder: '找不到所选的文件夹。',
    archive: '此文件不是有效的 ZIP 文件。',
    game: '这里还没有可以运行的游戏。让 Agent 做一个吧。',
    build: '项目中还没有可以导出或发布的网页游戏。',
    proxy: '代理地址须以 http:// 或 https:// 开头，且不含密码、路径和参数。',
    endpoint: '接口地址须以 http:// 或 https:// 开头，且不含密码和参数。',
    unreachable: '无法连接该接口。请检查接口地址以及“设置 → 网络”中的代理，或手动添加模型。',
    refused: '获取模型失败（HTTP 401）。请检查接口地址和 API 密钥，或手动添加模型。',
    signIn: '此次登录已过期。请重新登录。',
    empty: '有内容无法保存。请检查是否有字段为空或超出范围。',
    skills: '此压缩包已损坏，或不是支持的格式。请重新下载或打包。',
    large: '内容太大。请使用较小的文件，或分成几部分。',
  })
})
