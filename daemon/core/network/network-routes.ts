import { NetworkSettings } from '#shared/core/network-settings.ts'
import { RequestError } from '../http/error-reply.ts'
import type { HttpServer } from '../http/http-server.ts'
import { alwaysRefusedAs } from '../http/refused-as.ts'
import { route } from '../http/route.ts'
import type { NetworkSettingsService } from './network-settings.ts'

export function networkRoutes(server: HttpServer, settings: NetworkSettingsService) {
  route(server, 'GET /settings/network', () => settings.get())
  route(server, 'PUT /settings/network', { body: NetworkSettings }, ({ body }) =>
    settings.update(body).catch(alwaysRefusedAs(400)),
  )
  route(server, 'POST /settings/network/test', { body: NetworkSettings }, ({ body }) =>
    settings.test(body).catch(alwaysRefusedAs(400)),
  )
  route(server, 'POST /settings/network/detect', () =>
    settings.detect().catch((cause: unknown) => {
      throw new RequestError(
        502,
        'Could not detect the system proxy. Check your system network settings.',
        {},
        { cause },
      )
    }),
  )
}
