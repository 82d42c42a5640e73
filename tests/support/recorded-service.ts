import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { RecordedRoute } from './record-routes.ts'
import { temporaryFolder } from './temporary-folder.ts'
import { startTestService } from './test-service.ts'

const NOWHERE = 'http://127.0.0.1:9'

/** A service that reaches no network, with its own table of routes, in the folder `data` of an empty one. */
export async function startRecordedService() {
  const folder = await temporaryFolder()
  const dataDirectory = join(folder, 'data')
  const table = join(folder, 'routes.json')
  await mkdir(dataDirectory)
  const recorder = pathToFileURL(join(import.meta.dirname, 'record-routes.ts'))
  const service = await startTestService({
    dataDirectory,
    environment: {
      NODE_OPTIONS: `--import=${recorder.href}`,
      ROUTES_FILE: table,
      HTTP_PROXY: NOWHERE,
      HTTPS_PROXY: NOWHERE,
      CLOUD_API_URL: NOWHERE,
      BRIVALTO_PLUGIN_INDEX_URL: '',
      BRIVALTO_SKILL_INDEX_URL: '',
      PI_OFFLINE: '1',
    },
  })
  const routes = JSON.parse(await readFile(table, 'utf8')) as RecordedRoute[]
  return { service, routes: routes.filter(({ method }) => method !== 'HEAD') } // those come with GET
}
