/*
 * Damages the stored files of a stopped service, group by group, and compares which requests a
 * service on the damaged copy refuses with the table in `REFUSED`. One busy service fills a data
 * folder once; each run then copies that folder, spoils some files, sends everything in `REQUESTS`
 * and reads the folder again. Its result has two halves: the refused requests, and the files whose
 * damaged bytes are no longer found. The keys of the tables use `:project` and `:conversation` as
 * placeholders, which are replaced by real ids just before use.
 */
import { cp, glob, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { mapConcurrent } from '../../daemon/core/map-concurrent.ts'
import { prepareBusyProject } from '../support/busy-project.ts'
import { node } from '../support/canvas/canvas-boards.ts'
import { changeSettings, settingsChanges } from '../support/settings-changes.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'

/** How many files one service finds damaged. With 1 each has its own, which takes minutes. */
const AT_ONCE = Number(process.env.TEST_DAMAGED_AT_ONCE ?? 10)
const VENDORS = '/settings/models/providers'

/**
 * The requests that each damaged file refuses. It stays, at least under another name, unless it counts as missing and is
 * "made again".
 */
const REFUSED: Record<string, string[] | 'made again'> = {
  'agent-instructions.json': ['PUT /settings/agent-instructions'],
  'agent-runtimes.json': [],
  'browser-settings.json': ['PUT /settings/browser'],
  'connections.json': ['GET /connections', 'POST /connections'],
  'doubao-voice.json': [`PUT ${VENDORS}/volcengine-tts`],
  'elevenlabs.json': [`PUT ${VENDORS}/elevenlabs`],
  'file-history-settings.json': ['PUT /settings/file-history'],
  'hyper3d.json': [`PUT ${VENDORS}/hyper3d`],
  'key-protection.key': [],
  'meshy.json': [`PUT ${VENDORS}/meshy`],
  'minimax.json': [`PUT ${VENDORS}/minimax-video-cn/minimax-key`],
  'model-visibility.json': [`PUT ${VENDORS}/openai/transport`],
  'network-settings.json': ['PUT /settings/network'],
  'onboarding.json': 'made again',
  'openai-endpoint.json': [`PUT ${VENDORS}/openai/endpoint`],
  'openai-images.json': [`PUT ${VENDORS}/openai/images`],
  'plugin-configuration.json': ['POST /connections'],
  'plugin-credentials.key': ['POST /connections'],
  'plugin-market-sources.json': ['PUT /settings/plugin-market'],
  'project-location.json': 'made again',
  'questionnaire-settings.json': ['PUT /settings/questions'],
  'running-turns.json': 'made again',
  'scheduled-messages.json': ['POST :conversation/scheduled-messages'],
  'seedance.json': [`PUT ${VENDORS}/volcengine-ark/seedance-key`],
  'tripo.json': [`PUT ${VENDORS}/tripo`],
  'web-search-settings.json': ['PUT /settings/web-search'],
  'agent/auth.json': ['GET /models', 'GET /settings/providers', `PUT ${VENDORS}/openai/endpoint`],
  'agent/models.json': ['GET /settings/providers'],
  'agent/models-store.json': [],
  'external-mcp/settings.json': 'made again',
  'external-mcp/tools.json': 'made again',
  'plugin-store/grants.json': 'made again',
  'plugin-store/index.json': 'made again',
  ':project/plugin-changes.json': ['GET :project/plugin-changes'],
  ':project/preview-origin.json': [],
  ':project/project.json': [
    'PATCH :project',
    'GET :project/canvas/boards/main',
    'POST :project/canvas/boards/main/ops',
    'GET :project/plugin-changes',
    'GET :conversation',
    'POST :conversation/scheduled-messages',
  ],
  ':project/workspace/.brivalto/.gitignore': [],
  ':project/workspace/.brivalto/assets.json': ['POST :project/canvas/boards/main/ops'],
  ':project/workspace/.brivalto/settings.json': ['PATCH :project'],
  ':project/workspace/brivalto.json': [],
  ':project/workspace/canvas/boards/main.json': [
    'GET :project/canvas/boards/main',
    'POST :project/canvas/boards/main/ops',
  ],
  ':project/workspace/canvas/index.json': [
    'GET :project/canvas/boards/main',
    'POST :project/canvas/boards/main/ops',
  ],
}
/** Not settings of the service, or with tests of their own. */
const OTHERS =
  /\.sqlite$|\/(checkpoints|session|schemas|jobs|media|levels|skills|plugin-pending)\/|\.(txt|md|cjs)$/

/**
 * What is sent to each damaged service, by method and path with one space between, since the test
 * splits the key there. The keys of the settings differ from those stored at first, so an accepted
 * change really has something new to write.
 */
const REQUESTS: Record<string, object | undefined> = {
  ...settingsChanges((name) => `another-key-of-${name}`),
  'GET /projects': undefined,
  'GET /models': undefined,
  'GET /settings/providers': undefined,
  'GET /connections': undefined,
  'GET /plugin-store/plugins': undefined,
  'GET :project/canvas/boards/main': undefined,
  'POST :project/canvas/boards/main/ops': { ops: [{ op: 'add-node', node: node('new', 'text') }] },
  'GET :project/plugin-changes': undefined,
  'PATCH :project': { name: 'Owl' },
  'GET :conversation': undefined,
  'POST :conversation/scheduled-messages': { prompt: 'Later', at: Date.now() + 86_400_000 },
  'POST /projects': { name: 'New' },
}

test('a damaged file keeps no other work from being done, and nothing is written over it', async () => {
  const { work, service, project, conversationId, start } = await prepareBusyProject()
  await work.check(service)
  // Stores a value for the settings, so that their files exist before the folder is copied. The
  // service stops next, and the copies are then taken from files at rest.
  await changeSettings(service, (name) => `key-of-${name}`)
  await service.stop()

  const folder = `projects/${project.id}`
  const entries = await readdir(service.dataDirectory, { recursive: true, withFileTypes: true })
  // Turns full paths into the form of the keys in `REFUSED`: relative to the data folder, with
  // forward slashes on Windows too, and with the project's folder as `:project`. So
  // `projects/<id>/project.json` becomes `:project/project.json`.
  const files = entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name).slice(service.dataDirectory.length + 1))
    .map((path) => path.replaceAll('\\', '/').replace(folder, ':project'))
    .filter((path) => !OTHERS.test(path))
    .sort()
  // A file that is new to the data folder fails here until it is listed in `REFUSED` or matched by
  // `OTHERS`. An entry whose file is no longer written fails too.
  expect(files).toEqual(Object.keys(REFUSED).sort())

  const placeOf = (file: string) => file.replace(':project', folder)
  /** What a service refuses and loses when these files hold what `damage` makes of them. */
  const useDamaged = async (damaged: string[], damage: (content: Buffer) => Buffer) => {
    const dataDirectory = await temporaryFolder()
    await cp(service.dataDirectory, dataDirectory, { recursive: true })
    const contents = new Map<string, Buffer>()
    for (const file of damaged) {
      const path = join(dataDirectory, placeOf(file))
      // The damaged bytes are remembered, because they are what must still exist once the service
      // has stopped.
      contents.set(file, damage(await readFile(path)))
      await writeFile(path, contents.get(file)!)
    }

    const damagedService = await start(dataDirectory)
    const refused: string[] = []
    for (const [line, body] of Object.entries(REQUESTS)) {
      // The order of the replacements matters: the first puts in a `:project` that the second then
      // resolves. `GET :conversation` becomes `GET :project/conversations/<id>` and then `GET
      // /projects/<id>/conversations/<id>`.
      const [method, path] = line
        .replace(':conversation', `:project/conversations/${conversationId}`)
        .replace(':project', `/projects/${project.id}`)
        .split(' ') as [string, string]
      const response = await damagedService.request(path, { method, body })
      if (response.ok) continue
      // A refusal has to be a deliberate one, with one of these statuses and a body that holds
      // nothing but an error text. A 500 fails the test, whichever file is damaged.
      expect([line, response.status, await response.json()]).toEqual([
        line,
        expect.toBeOneOf([400, 404, 409]),
        { error: expect.any(String) },
      ])
      refused.push(line)
    }
    await damagedService.stop()
    const lost = []
    for (const [file, content] of contents) {
      // The trailing `*` also finds a copy that was set aside under a longer name, such as the
      // file's name with a suffix. The file counts as lost if none of these has exactly the
      // damaged bytes.
      const kept = await Array.fromAsync(glob(`${placeOf(file)}*`, { cwd: dataDirectory }))
      const copies = await Promise.all(kept.map((name) => readFile(join(dataDirectory, name))))
      if (!copies.some((copy) => copy.equals(content))) lost.push(file)
    }
    return { refused: refused.sort(), lost }
  }

  // Each group runs twice: cut to half its length, and as `null`, which is valid JSON but not an
  // object. With 25 files and 10 at once there would be groups of 10, 10 and 5, and so 6 runs.
  const runs = Array.from({ length: Math.ceil(files.length / AT_ONCE) }, (_, at) =>
    files.slice(at * AT_ONCE, (at + 1) * AT_ONCE),
  ).flatMap((damaged) => [
    { damaged, damage: (content: Buffer) => content.subarray(0, content.length / 2) },
    { damaged, damage: () => Buffer.from('null') },
  ])
  // Runs can overlap because each has its own copy of the folder and its own service.
  await mapConcurrent(runs, 4, async ({ damaged, damage }) => {
    const { refused, lost } = await useDamaged(damaged, damage)
    // Files that are made again refuse nothing and may be lost. Left in, their text "made again"
    // would itself be expected among the refused requests.
    const kept = damaged.filter((file) => REFUSED[file] !== 'made again')
    // A set, since several files can refuse the same request: `connections.json` and
    // `plugin-configuration.json` both refuse `POST /connections`, which is sent once.
    const expected = new Set(kept.flatMap((file) => REFUSED[file]!))
    // `damaged` stands on both sides just so that a failure shows which group it belongs to.
    expect({ damaged, refused, lost: lost.filter((file) => kept.includes(file)) }).toEqual({
      damaged,
      refused: [...expected].sort(),
      lost: [],
    })
  })
})
