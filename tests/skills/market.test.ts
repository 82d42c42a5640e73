/*
 * Runs the market of Skills from publication to installation: sources are signed into an index,
 * served by a test host, and read by a market whose routes are asked over an in-process HTTP
 * server. Each test opens a market of its own, so a changed index or a replaced answer stays
 * within that test. The tests cover linked Skills and updates, index entries that no longer hold
 * what was signed, and downloads or pictures whose bytes are wrong. Time comes from a clock that
 * moves only when something is published.
 */
import { createHash } from 'node:crypto'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { onTestFinished, expect, test } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { createHttpServer } from '../../daemon/core/http/http-server.ts'
import { SkillLibrary } from '../../daemon/skills/library/index.ts'
import type { IndexedSkill } from '../../daemon/skills/market/skill-index.ts'
import { SkillMarket } from '../../daemon/skills/market/skill-market.ts'
import { registerSkillRoutes } from '../../daemon/skills/skill-routes.ts'
import { addSkills, changeSkillIndex } from '../../scripts/skill-market.ts'
import { endless, startPluginHosts, type HostAnswer } from '../plugins/market/plugin-hosts.ts'
import { solidImage } from '../support/media/sample-media.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'

const MARKET = 'https://market.test/skills'
/**
 * Stands in for GitHub without a network: it knows no commit, and a download leaves nothing
 * behind.
 */
const GITHUB = { gitHubCommit: async () => undefined, downloadGitHub: async () => {} }

/** A signed market over TLS with "art", which links to "sound", and the routes of a service that trusts it. */
async function openMarket() {
  const root = await temporaryFolder()
  const hosts = await startPluginHosts(root)
  onTestFinished(() => hosts[Symbol.asyncDispose]())
  const out = hosts.out('skills')
  const clock = { now: 0 }
  const cover = await solidImage(4, 4).png().toBuffer()

  // Writes the source folder and adds it to the index. Calling it again with the same name and
  // another body makes a new release of that Skill, as the update test does with "Second". The key
  // file stays the same throughout, so all releases of one market share a signer.
  async function publish(name: string, body: string) {
    const folder = join(root, 'sources', name)
    await mkdir(folder, { recursive: true })
    await writeFile(join(folder, 'SKILL.md'), `---\nname: ${name}\ndescription: The ${name}.\n---\n${body}`)
    await writeFile(join(folder, 'cover.png'), cover)
    const collection = { id: 'kit', title: 'Kit', description: 'Two Skills' }
    const market = { keyFile: join(root, 'market.pem'), out, url: MARKET, collection }
    const [entry] = await addSkills(market, [folder])
    // Each publication moves the market's clock on by 31 minutes, or 1,860,000 ms. A question
    // about updates after a publication is therefore asked at a later time than the listing before
    // it, and doesn't depend on the real clock.
    clock.now += 31 * 60_000
    return entry!
  }
  // "sound" goes first because "art" links to it. The listing is later expected in this same
  // order.
  await publish('sound', 'Hum')
  await publish('art', 'See ../sound/SKILL.md')

  const library = new SkillLibrary({ directory: join(root, 'library'), gitHub: GITHUB })
  // Keys, requests and time all come from the test, so the market trusts only the test's signer
  // and reaches only its hosts.
  const options = { keys: () => hosts.keys, fetch: hosts.request, now: () => clock.now }
  const market = new SkillMarket({
    url: `${MARKET}/index.json`,
    directory: join(root, 'library'),
    ...options,
  })
  const server = createHttpServer()
  // The same project is returned for whatever id a route looks up, so these tests can't notice a
  // wrong id.
  const project = { id: 'p', type: 'general', workspacePath: root } as ProjectRecord
  registerSkillRoutes(server, {
    library,
    market,
    projects: { get: () => project, list: () => [project] },
    leavingEveryProject: async () => {},
  })
  const ask = async (route: string, payload?: object) => {
    // The cast names only GET to satisfy the types. At run time the method is whatever stands
    // before the space, so "POST /skills/market/install" is sent as a POST.
    const [method, url] = route.split(' ') as ['GET', string]
    const reply = await server.inject({ method, url, ...(payload && { payload }) })
    return { status: reply.statusCode, body: reply.json() }
  }
  // Reads the installed copy in the library, not the source that was published.
  const text = (name: string) => readFile(join(root, 'library/skills', name, 'SKILL.md'), 'utf8')
  return { hosts, out, cover, publish, library, market, ask, text }
}

test('a Skill comes with those that it links to, and is updated until the person changes it', async () => {
  const { publish, library, market, ask, cover, text } = await openMarket()
  const { body } = await ask('GET /skills/market?locale=zh-CN')
  expect(body).toMatchObject({
    status: 'ok',
    collections: [{ id: 'kit', title: 'Kit', skills: ['sound', 'art'] }],
    skills: [{ name: 'sound' }, { name: 'art', links: ['sound'], collection: 'kit', scripts: false }],
  })
  expect((await market.asset(body.skills[0].cover))?.bytes).toEqual(cover)

  const art = { name: 'art', scope: 'global' }
  // Only "art" is asked for. "sound" comes along through the link, and the Skill that was asked
  // for is listed first.
  expect((await ask('POST /skills/market/install', art)).body.installed).toMatchObject([
    { name: 'art', collection: 'kit', source: { type: 'market', host: 'market.test' } },
    { name: 'sound' },
  ])
  expect(await ask('POST /skills/market/install', art)).toMatchObject({
    status: 409,
    body: { code: 'skill-taken' },
  })
  expect((await ask('GET /skills/market/updates')).body).toEqual([])

  const { release } = await publish('art', 'Second')
  // Polled because the new release need not be in the first answer.
  await expect
    .poll(async () => (await ask('GET /skills/market/updates')).body)
    .toMatchObject([{ name: 'art', scope: 'global', latest: release.version, modified: false }])
  // An edit to the installed file is what makes the Skill count as changed by the person. The
  // update is then refused until it is confirmed, and confirming replaces the text "Mine" with the
  // release.
  await writeFile(join(library.globalRoot, 'art/SKILL.md'), 'Mine')
  const refused = await ask('POST /skills/market/update', art)
  expect(refused).toMatchObject({ status: 409, body: { code: 'skill-changed' } })
  expect((await ask('POST /skills/market/update', { ...art, confirmed: true })).status).toBe(200)
  expect(await text('art')).toMatch(/Second$/)
})

// Each case alters one field of the published entry for "art". The key "constructor" is a name
// that ordinary JavaScript objects inherit, so a plain property lookup would find something under
// it. The size of 2 ** 40 bytes is one tebibyte.
test.each<[string, (skill: IndexedSkill) => unknown]>([
  ['is signed for another name', ({ release }) => (release.name = 'sound')],
  ['has another version than was signed', ({ release }) => (release.version = '0'.repeat(16))],
  ['lies on another host', ({ release }) => (release.url = 'https://other.test/a.zip')],
  ['is signed with an unknown key', ({ release }) => (release.key = 'constructor')],
  ['is too large', ({ release }) => (release.size = 2 ** 40)],
])('a Skill that %s counts as absent', async (_, change) => {
  const { out, market, ask } = await openMarket()
  await changeSkillIndex(out, ({ skills }) => change(skills.find(({ name }) => name === 'art')!))
  const { skills, collections } = await market.listing()
  // One bad entry must not take the others with it: "sound" stays in the list and in its
  // collection, while "art" is gone from both.
  expect([skills.map(({ name }) => name), collections[0]?.skills]).toEqual([['sound'], ['sound']])
  const { status } = await ask('POST /skills/market/install', { name: 'art', scope: 'global' })
  expect(status).toBe(404)
})

test('a download that is not what was signed installs nothing', async () => {
  const { hosts, out, library, ask, cover } = await openMarket()
  const releases: Record<string, string> = {}
  await changeSkillIndex(out, ({ skills }) => {
    for (const { name, release } of skills) releases[name] = release.url
  })
  const answer = (url: string, reply: HostAnswer) => hosts.answers.set(url, reply)
  const install = () => ask('POST /skills/market/install', { name: 'art', scope: 'global' })

  // The body never ends, so the installation can only come back if the download is cut off at a
  // limit.
  answer(releases.art!, endless)
  expect((await install()).body.error).toBe("art couldn't be downloaded (The answer is larger than allowed).")
  answer(releases.art!, Buffer.from('short'))
  expect(await install()).toMatchObject({
    status: 502,
    body: { error: "art didn't download as the market signed it." },
  })
  // The redirect leads to a release that the same market really published, and still it must not
  // pass for "art".
  answer(releases.art!, (response) => response.writeHead(302, { location: releases.sound }).end())
  expect((await install()).status).toBe(502)
  // Looked at once after all three failures, so it also shows that the linked "sound" wasn't left
  // behind alone.
  expect(await library.names({ scope: 'global' })).toEqual([])

  // The picture's address contains the SHA-256 of its bytes. Once the host answers with other
  // bytes, they no longer fit the address, and the route replies 404.
  const picture = `assets/${createHash('sha256').update(cover).digest('hex')}.png`
  answer(`${MARKET}/${picture}`, Buffer.from('<svg onload="alert(1)"/>'))
  expect((await ask(`GET /skills/market/asset?path=${picture}`)).status).toBe(404)
})
