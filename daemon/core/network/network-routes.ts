import Type from 'typebox'
import { RequestError } from '../http/error-reply.ts'
import type { HttpServer } from '../http/http-server.ts'
import { alwaysRefusedAs } from '../http/refused-as.ts'
import type { NetworkSettingsService } from './network-settings.ts'

const NetworkSettings = Type.Object(
  {
    mode: Type.Enum(['auto', 'manual', 'direct']),
    proxyUrl: Type.String({ maxLength: 2000 }),
    noProxy: Type.String({ maxLength: 4000 }),
  },
  { additionalProperties: false },
)

export function networkRoutes(server: HttpServer, settings: NetworkSettingsService) {
  server.get('/settings/network', async () => settings.get())
  server.put('/settings/network', { schema: { body: NetworkSettings } }, ({ body }) =>
    settings.update(body).catch(alwaysRefusedAs(400)),
  )
  server.post('/settings/network/test', { schema: { body: NetworkSettings } }, ({ body }) =>
    settings.test(body).catch(alwaysRefusedAs(400)),
  )
  server.post('/settings/network/detect', () =>
    settings.detect().catch(() => {
      throw new RequestError(502, 'Could not detect the system proxy. Check your system network settings.')
    }),
  )
}
