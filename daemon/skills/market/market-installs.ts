/*
 * Connects the market, which offers and downloads signed releases, with the library, which puts
 * them in a place and remembers where they came from. Installing and updating both look up the
 * collection, download everything first and then hand it to the library in one call. The update
 * list compares the installed versions with the market's, for the global place and then for each
 * project.
 */
import type { SkillInstallation, SkillUpdate } from '#shared/skills/api.ts'
import type { SkillLibrary } from '../library/index.ts'
import { SkillLibraryError, type SkillPlace } from '../library/places.ts'
import { skillProjects, skillPlace, type Projects } from '../skill-projects.ts'
import type { SkillMarket } from './skill-market.ts'

// Brings the market's Skills into the library.

interface Services {
  library: SkillLibrary
  market: SkillMarket
}

/** With the Skills that it links to. Those that are there already stay as they are. */
export async function installFromMarket(
  { library, market }: Services,
  { name, replace = false }: { name: string; replace?: boolean },
  place: SkillPlace,
): Promise<SkillInstallation> {
  const collection = await collectionOf(market, name)
  // Linked Skills that are already installed are left out, but the named one is downloaded even
  // when it is there.
  const downloads = await market.download(name, { skip: new Set(await library.names(place)) })
  // Only the named Skill may be replaced, never one that came along through a link.
  return library.installMarket(downloads, place, { collection, ...(replace && { replace: [name] }) })
}

/** Alone: the Skills that it links to have updates of their own. */
export async function updateFromMarket(
  { library, market }: Services,
  { name, confirmed = false }: { name: string; confirmed?: boolean },
  place: SkillPlace,
): Promise<SkillInstallation> {
  // Checked before any download, so a Skill of the same name from elsewhere isn't overwritten by
  // the market's.
  const installs = await library.marketInstalls(place)
  if (!installs.some((install) => install.name === name))
    throw new SkillLibraryError(`There is no Skill named ${name} from the market here.`, 404)
  const collection = await collectionOf(market, name)
  const downloads = await market.download(name, { alone: true })
  return library.installMarket(downloads, place, { collection, replace: [name], update: { confirmed } })
}

/** The installed Skills whose version isn't the market's, everywhere. */
export async function marketUpdates(
  { library, market }: Services,
  projects: Projects,
): Promise<SkillUpdate[]> {
  const versions = await market.versions()
  // Also the case when the market is off or unreachable; no project has to be read then.
  if (versions.size === 0) return []
  const updates = async (place: SkillPlace, project?: string) =>
    (await library.marketInstalls(place)).flatMap(({ name, version, modified }) => {
      const latest = versions.get(name)
      // Versions are hashes without an order, so any difference counts as an update. A Skill that
      // the market doesn't offer gets none.
      if (latest === undefined || latest === version) return []
      return [{ name, scope: place.scope, ...(project && { project }), version, latest, modified }]
    })

  const found: SkillUpdate[] = await updates({ scope: 'global' })
  for (const { id } of skillProjects(projects)) {
    const place = skillPlace(projects, { scope: 'project', project: id })
    found.push(...(await place.then((at) => updates(at, id)).catch(() => []))) // its folder may be gone
  }
  return found
}

async function collectionOf(market: SkillMarket, name: string) {
  const { skills } = await market.listing()
  return skills.find((skill) => skill.name === name)?.collection
}
