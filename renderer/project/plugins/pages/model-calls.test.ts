import { afterEach, expect, test, vi } from 'vitest'
import { generateMedia } from './model-calls.ts'
import type { Caller } from './page-caller.ts'
import { PluginPageChannel } from './page-channel.ts'

afterEach(() => vi.unstubAllGlobals())

test.each([
  { capabilities: { media: true }, isStopped: true },
  { capabilities: { media: true, library: true }, isStopped: false },
])(
  'leaving stops an order of a panel with $capabilities: $isStopped',
  async ({ capabilities, isStopped }) => {
    const service = vi.fn<typeof fetch>(() => new Promise(() => {}))
    vi.stubGlobal('brivaltoDesktop', { runtime: { daemonUrl: 'http://service.invalid', token: 'x' } })
    vi.stubGlobal('fetch', service)
    const channel = new PluginPageChannel(new MessageChannel().port1, {} as never)
    const page = { shown: true, panel: { capabilities } }
    const caller = { page, channel, projectId: 'p', plugin: 'acme/kit' } as unknown as Caller
    void generateMedia({ call: 'a', media: 'image', prompt: 'A fox' }, caller)
    await expect.poll(() => service).toHaveBeenCalled()
    channel.close()
    expect(service.mock.lastCall![1]!.signal!.aborted).toBe(isStopped)
  },
)
