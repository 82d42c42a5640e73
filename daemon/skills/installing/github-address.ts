import { withCode } from '#shared/core/known-errors.ts'
import { repositoryPage, type GitHubLookups } from '../../plugins/market/sources/github.ts'
import { SkillLibraryError } from '../library/places.ts'

const HOST = /^(?:https:\/\/)?(?:www\.)?github\.com\//i
const PATH =
  /^([a-z\d](?:[a-z\d-]*[a-z\d])?)\/([\w.-]+?)(?:\.git)?(?:\/(?:tree|blob)\/([^?#]*?))?\/?(?:[?#].*)?$/i

export interface GitHubTarget {
  /** "owner/repo". */
  repository: string
  commit: string
  /** The branch or tag that the address names, and the folder in it. */
  ref?: string
  path?: string
}

/** Finds what a web address on GitHub means: a repository, one of its branches or tags, or a folder there. */
export async function gitHubTarget(
  input: string,
  gitHub: Pick<GitHubLookups, 'gitHubCommit'>,
): Promise<GitHubTarget> {
  const { repository, segments } = parseAddress(input.trim())
  if (segments.length === 0) {
    const commit = await gitHub.gitHubCommit(repository)
    if (!commit)
      throw withCode(
        'repository_missing',
        new SkillLibraryError(`Could not find ${repository} on GitHub.`, 404),
        { name: repository },
      )
    return { repository, commit }
  }
  // A branch's name may hold "/" too. As on GitHub, the shortest one that exists wins.
  for (const count of segments.keys()) {
    const ref = segments.slice(0, count + 1).join('/')
    const commit = await gitHub.gitHubCommit(repository, ref)
    if (!commit) continue
    const path = segments.slice(count + 1).join('/')
    return { repository, commit, ref, ...(path && { path }) }
  }
  throw withCode(
    'branch_missing',
    new SkillLibraryError(`${repository} has no branch or tag named ${segments[0]}.`, 404),
    { name: repository },
  )
}

function parseAddress(address: string) {
  const [, owner, name, path] = (HOST.test(address) && PATH.exec(address.replace(HOST, ''))) || []
  if (!name || /^\.+$/.test(name))
    throw withCode(
      'github_address_invalid',
      new SkillLibraryError(
        `Enter a GitHub address, like ${repositoryPage('publisher/skills')}, not "${address}".`,
      ),
    )
  const segments = path === undefined ? [] : readSegments(path)
  // A link to a Skill's main file means its folder.
  if (segments.length > 1 && segments.at(-1) === 'SKILL.md') segments.pop()
  return { repository: `${owner}/${name}`, segments }
}

/** Decoded first, since a branch's "/" may be written as "%2F". */
function readSegments(path: string) {
  let segments = ['']
  try {
    segments = decodeURIComponent(path).split('/')
  } catch {
    // A malformed escape is refused like an empty name.
  }
  if (segments.some((name) => name === '' || name === '.' || name === '..' || name.includes('\\')))
    throw withCode('github_address_invalid', new SkillLibraryError("This GitHub address isn't readable."))
  return segments
}
