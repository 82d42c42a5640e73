// A server process for the preview bench. Reports its address, and its memory on request.
import { createServer } from 'node:http'
import { listen } from '../../daemon/core/http/loopback.ts'
import { createPreviewProxy } from '../../daemon/preview/preview-proxy/index.ts'
import { startStaticPreview } from '../../daemon/preview/preview-static.ts'

const [kind, source] = process.argv.slice(2) as ['ours' | 'sirv' | 'proxy', string]
const servers = {
  ours: async () => (await startStaticPreview(source, 0)).url,
  proxy: async () => (await createPreviewProxy(source, () => {})).url,
  sirv: async () => {
    const { default: sirv } = await import('sirv')
    return listen(createServer(sirv(source)), 0)
  },
}
process.send?.({ url: await servers[kind]() })
process.on('message', () => process.send?.({ memory: process.memoryUsage().rss }))
process.once('disconnect', () => process.exit())
