/*
 * Resolves a GitHub repository and an optional branch or tag to a commit, downloads that commit's
 * tarball, and reads and builds GitHub web addresses. Lookups go through one JSON request method,
 * which limits time and size and turns GitHub's refusals into PluginSourceError. The tarball takes
 * the path of release downloads instead, with their HTTPS and size rules. An address is normally
 * parsed first, since the lookup and the download both expect the "owner/repo" form.
 */
import { withCode } from '#shared/core/known-errors.ts'
import { errorMessageWithCause } from '#shared/core/network-errors.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import { AnswerTooLargeError, readLimited } from '../../../core/network/read-limited.ts'
import { downloadRelease } from '../releases/plugin-releases.ts'
import { PluginSourceError } from './source-error.ts'

const METADATA_MAX_BYTES = 1024 * 1024
const REQUEST_TIMEOUT_MS = 30_000
const MAX_NESTED_TAGS = 5
const API_HEADERS = {
  accept: 'application/vnd.github+json',
  'x-github-api-version': '2022-11-28',
  'user-agent': 'Brivalto',
}

const HOST = /^(?:https:\/\/)?(?:www\.)?github\.com\//i
/**
 * The name matches as little as it can, so that a trailing ".git" is left out of it:
 * "owner/repo.git" gives "repo". Anything after "/tree/" is the ref, slashes included, so
 * "owner/repo/tree/feature/x" gives "feature/x".
 */
const PATH =
  /^([A-Za-z0-9](?:[A-Za-z0-9-]*[A-Za-z0-9])?)\/([\w.-]+?)(?:\.git)?(?:\/tree\/([A-Za-z0-9][\w.-]*(?:\/[\w-][\w.-]*)*))?\/?$/
const AVATAR = /^https:\/\/avatars\.githubusercontent\.com\/u\/(\d{1,12})(?:\?v=\d{1,4})?$/

/** Commits of public repositories ("owner/repo"). No request carries credentials, and GitHub allows few such an hour. */
export class GitHubLookups {
  #fetch: typeof fetch

  constructor(request: typeof fetch) {
    this.#fetch = request
  }

  /**
   * The commit that a branch or tag is at, by default the default branch; `undefined` when there is no such name.
   * GitHub's general commit lookup isn't used: it also reaches forks, so a fork could pose as the repository.
   */
  async gitHubCommit(repository: string, ref?: string): Promise<string | undefined> {
    // Only a missing ref costs this extra request. With a ref given, a missing repository shows up
    // below as a name that isn't found, and the result is `undefined`.
    const name = ref ?? (await this.#json(repository, ''))?.default_branch
    if (typeof name !== 'string')
      throw withCode(
        'repository_missing',
        new PluginSourceError(`Could not find ${repository} on GitHub. Private repositories can't be added.`),
        { name: repository },
      )

    // Each part is encoded by itself, so the slashes of a branch name remain: "feature/a#b"
    // becomes "feature/a%23b".
    const path = name.split('/').map(encodeURIComponent).join('/')
    // Branches are asked first, so a branch wins over a tag of the same name, and the second
    // request is made only if there is no such branch.
    const found =
      (await this.#json(repository, `/git/ref/heads/${path}`)) ??
      (await this.#json(repository, `/git/ref/tags/${path}`))
    if (!found) return undefined

    let object = asRecord(found.object)
    // An annotated tag points at a tag object, which may point at another.
    for (let step = 0; step < MAX_NESTED_TAGS && object.type === 'tag'; step++) {
      const tag = await this.#json(repository, `/git/tags/${encodeURIComponent(String(object.sha))}`)
      object = asRecord(tag?.object)
    }
    // A chain that is still at a tag after five steps ends in the error below, as does a tag that
    // points at something other than a commit.
    if (object.type === 'commit' && typeof object.sha === 'string') return object.sha
    throw new PluginSourceError(`${name} in ${repository} doesn't lead to a commit.`)
  }

  /** Writes the commit's tarball into a new file. */
  async downloadGitHub(repository: string, commit: string, to: { file: string; maxBytes: number }) {
    // The commit goes into the address unencoded; fromGitHub lets only 40 hex digits through to
    // here.
    const url = `https://codeload.github.com/${repository}/tar.gz/${commit}`
    await downloadRelease(url, to.file, { maxBytes: to.maxBytes, fetch: this.#fetch }).catch(
      (cause: unknown) => {
        throw downloadFailure(cause)
      },
    )
  }

  /** `undefined` for 404. */
  async #json(repository: string, path: string) {
    const response = await this.#fetch(`https://api.github.com/repos/${repository}${path}`, {
      headers: API_HEADERS,
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    }).catch(unreadAnswer)
    const { ok, status, headers } = response
    // An absent length header counts as 0 and passes. The limit still holds, because readLimited
    // gets it too.
    const isTooLarge = Number(headers.get('content-length')) > METADATA_MAX_BYTES
    // The body won't be read in these cases, so it is cancelled before the status is turned into a
    // result or an error.
    if (!ok || isTooLarge) await response.body?.cancel().catch(unreadAnswer)
    if (status === 404) return undefined
    if (status === 403 || status === 429)
      throw withCode(
        'github_busy',
        new PluginSourceError('GitHub is limiting requests right now. Try again later.'),
      )
    if (!ok) throw new PluginSourceError(`GitHub answered ${status} about ${repository}.`)
    // Comes after the status checks, so a large error page is reported by its status and not by
    // its size.
    if (isTooLarge) unreadAnswer(new AnswerTooLargeError())

    const answer = parseJson((await readLimited(response, METADATA_MAX_BYTES).catch(unreadAnswer)).toString())
    if (answer === undefined) throw new PluginSourceError("GitHub's answer isn't readable.")
    return asRecord(answer)
  }
}

/**
 * Never returns, so it can stand in a catch handler without adding to the type of the awaited
 * result. An oversized answer is told apart first, since GitHub was reachable then.
 */
function unreadAnswer(cause: unknown): never {
  if (cause instanceof AnswerTooLargeError) throw new PluginSourceError("GitHub's answer is too large.")
  const message = `Could not reach GitHub: ${errorMessageWithCause(cause)}`
  throw withCode('vendor_unreachable', new PluginSourceError(message, { cause }), { name: 'GitHub' })
}

export function downloadFailure(cause: unknown): PluginSourceError {
  return new PluginSourceError(`The download failed: ${errorMessageWithCause(cause)}`, { cause })
}

/** Reads a repository's web address, optionally at a branch or tag. */
export function parseGitHubUrl(input: string): { repository: string; ref?: string } {
  const typed = input.trim()
  // Input that doesn't match yields an empty list, which leaves `name` undefined and leads to the
  // error below.
  const [, owner, name, ref] = (HOST.test(typed) && PATH.exec(typed.replace(HOST, ''))) || []
  // The pattern allows dots, so a name like ".." would get through it. In a request path that
  // means the parent folder, and the request would go to another address.
  if (!name || /^\.+$/.test(name) || ref?.includes('..'))
    throw withCode(
      'github_address_invalid',
      new PluginSourceError(
        `Enter a GitHub repository, like ${repositoryPage('publisher/plugin')}, not "${typed}".`,
      ),
    )
  return { repository: `${owner}/${name}`, ...(ref && { ref }) }
}

export function repositoryPage(repository: string, ref?: string): string {
  return `https://github.com/${repository}${ref ? `/tree/${ref}` : ''}`
}

/** The account id in an avatar's address, if that is one of GitHub's. */
export function avatarAccount(address = ''): string | undefined {
  // Accepts just the digits, with at most a short "v" parameter after them; anything else gives
  // `undefined`.
  return AVATAR.exec(address)?.[1]
}

/**
 * Built from the id alone, so nothing else of a received address is carried over. The "s"
 * parameter asks for a size of 96 pixels, and avatarAccount doesn't read this form back.
 */
export function avatarAddress(accountId: string): string {
  return `https://avatars.githubusercontent.com/u/${accountId}?s=96`
}
