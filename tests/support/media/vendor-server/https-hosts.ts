import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import undici from 'undici'
import { closeServer, listen } from '../../../../daemon/core/http/loopback.ts'
import { NetworkSettingsStore } from '../../../../daemon/core/network/network-settings.ts'
import { testCertificates } from './certificate.ts'

/** Fits the package's dispatcher to Node's older `fetch`. The package's types don't declare it. */
const { Dispatcher1Wrapper } = undici as unknown as { Dispatcher1Wrapper: new (agent: object) => object }

/** Answers for these hosts over real TLS, behind a proxy that reaches no other. Start it with `await using`. */
export async function startHttpsHosts(
  hosts: string[],
  respond: (incoming: IncomingMessage, response: ServerResponse) => Promise<unknown>,
) {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-hosts-'))
  const { ca, cert, key } = testCertificates(hosts)
  const authorityFile = join(folder, 'authority.pem')
  await writeFile(authorityFile, ca)

  const server = createSecureServer(
    { cert, key },
    (incoming, response) => void respond(incoming, response).catch(() => response.destroy()),
  )
  const tunnels = new Set<Duplex>()
  const proxy = createServer((_incoming, response) => response.writeHead(502).end()).on(
    'connect',
    ({ url }, socket) => {
      tunnels.add(socket.on('error', () => socket.destroy()))
      if (!hosts.some((host) => url === `${host}:443`))
        return void socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n')
      socket.write('HTTP/1.1 200 Connection Established\r\n\r\n')
      server.emit('connection', socket)
    },
  )
  const proxyUrl = await listen(proxy, 0)
  const agent = new undici.ProxyAgent({ uri: proxyUrl, requestTls: { ca } })
  const dispatcher = new Dispatcher1Wrapper(agent)
  const request: typeof fetch = (url, init) => fetch(url, { ...init, dispatcher } as RequestInit)

  return {
    /** A `fetch` that reaches the hosts from this process. */
    request,
    /** Sets the proxy in a data folder's network settings, and gives the options of a service that comes here. */
    serviceOptions: async (dataDirectory: string) => {
      await new NetworkSettingsStore(dataDirectory).update({ mode: 'manual', proxyUrl, noProxy: '' })
      return { dataDirectory, environment: { NODE_EXTRA_CA_CERTS: authorityFile } }
    },
    async [Symbol.asyncDispose]() {
      await agent.destroy()
      for (const tunnel of tunnels) tunnel.destroy()
      await closeServer(proxy)
      await rm(folder, { recursive: true, force: true })
    },
  }
}
