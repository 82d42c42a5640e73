/*
 * Compares listing 500 Skills in the library with the agent framework loading the same folders,
 * then finds what preinstalled Skills add to a start of the service. Both comparisons go through
 * one helper that alternates the two sides and keeps the shortest time of each. The service starts
 * use two data folders, each started once untimed beforehand, so that the timed starts meet a
 * folder already set up.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { loadSkills } from '@earendil-works/pi-coding-agent'
import { SkillLibrary } from '../daemon/skills/library/index.ts'
import { startDaemon } from '../desktop/service/start-daemon.ts'
import { isolatedEnvironment } from '../tests/support/service-environment.ts'
import type { Bench } from './run.ts'
import { timed } from './support/timing.ts'

const ENTRY = fileURLToPath(new URL('../daemon/main.mjs', import.meta.url))
const SKILLS = 500
const RUNS = 15

/** The library beside the agent framework reading the same Skills, and what preinstalled ones cost each start. */
const bench: Bench = async () => {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  try {
    // Neither function reaches the network, so only local files are measured.
    const gitHub = { gitHubCommit: async () => undefined, downloadGitHub: async () => {} }
    const library = new SkillLibrary({ directory: folder, gitHub })
    for (let number = 0; number < SKILLS; number++) {
      // Written below the library's own root, which is also the only path the framework is given.
      const skill = join(library.globalRoot, `skill-${number}`)
      const text = `---\nname: skill-${number}\ndescription: Draws pictures of the kind ${number}.\n---\n${'Draw well.\n'.repeat(200)}`
      await mkdir(join(skill, 'references'), { recursive: true })
      await writeFile(join(skill, 'SKILL.md'), text)
      await writeFile(join(skill, 'references/more.md'), text)
    }
    const framework = async () =>
      void loadSkills({
        cwd: folder,
        agentDir: folder,
        skillPaths: [library.globalRoot],
        includeDefaults: false,
      })
    const times = await fastest({ ours: () => timed(() => library.list()), theirs: () => timed(framework) })

    const [withSkills, without] = [join(folder, 'with'), join(folder, 'without')]
    await start(withSkills, true) // builds, and installs the Skills
    await start(without, false)
    // Both sides are whole starts that differ in the preinstalled Skills. Starts of 412 and 400 ms
    // give 12 ms, within the limit of 20; a negative difference counts as 0.
    const starts = await fastest({ ours: () => start(withSkills, true), theirs: () => start(without, false) })
    return [
      {
        what: `List ${SKILLS} Skills`,
        ours: times.ours,
        reference: times.theirs,
        referenceName: 'the agent framework loads them',
        limit: 2,
      },
      {
        what: 'What unchanged preinstalled Skills add to a start',
        ours: Math.max(0, starts.ours - starts.theirs),
        limit: 20,
      },
    ]
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
export default bench

/** The shortest times, alternating, so that a change of the machine's load reaches both. */
async function fastest(works: { ours: () => Promise<number>; theirs: () => Promise<number> }) {
  // Starts at Infinity, so the first run always replaces it.
  const best = { ours: Infinity, theirs: Infinity }
  for (let run = 0; run < RUNS; run++) {
    best.ours = Math.min(best.ours, await works.ours())
    best.theirs = Math.min(best.theirs, await works.theirs())
  }
  return best
}

/** Until it answers. */
async function start(dataDirectory: string, hasSkills: boolean) {
  using isolated = isolatedEnvironment()
  const started = performance.now()
  // Without Skills the directory points to "none" in the data folder, which nothing here creates.
  const daemon = await startDaemon({
    daemonEntry: ENTRY,
    dataDirectory,
    token: 'bench',
    allowedOrigins: [],
    echo: false,
    environment: isolated.environment,
    ...(!hasSkills && { preinstalledPluginsDirectory: join(dataDirectory, 'none') }),
  })
  // Taken before stopping, so the shutdown isn't counted. The stop is awaited because the next
  // start may use the same folder.
  const time = performance.now() - started
  await daemon.stop()
  return time
}
