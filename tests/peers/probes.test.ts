import { expect, test } from 'vitest'
import { startPeers } from './harness.ts'
import { CLAUDE_CODE, CODEX } from './tools.ts'

test.each([CODEX, CLAUDE_CODE])(
  '$command tells its version, sign-in and models, and names a sign-in page',
  async (peer) => {
    const { service, model, modelOf } = await startPeers([peer])
    const params = { runtimeId: peer.runtime }
    expect(await service.call('POST /agent-runtimes/:runtimeId/recheck', { params })).toMatchObject({
      version: expect.stringMatching(/^\d/),
      auth: { status: 'signed-in', billing: 'api-key' },
      diagnostics: [],
    })
    await modelOf(peer)
    expect(await service.call('POST /agent-runtimes/:runtimeId/login', { params })).toEqual({
      url: expect.stringMatching(/^https:\/\/[!-~]+$/),
    })
    expect(model.requests).toEqual([])
  },
)
