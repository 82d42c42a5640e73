import type { HttpServer } from '../core/http-server.ts'
import type { Services } from './services.ts'

export function registerRoutes(server: HttpServer, _services: Services) {
  server.get('/health', async () => ({ status: 'ok' }))
}
