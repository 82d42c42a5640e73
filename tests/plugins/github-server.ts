/*
 * Serves GitHub-style sign-in and API requests over HTTP on a loopback port, keeping releases in
 * memory and commits in bare git repositories under a temporary folder. A request is numbered and
 * logged first, then checked for a scripted fault and the token, and after that falls through the
 * sign-in, repository and release routes until one matches. The returned object is live shared
 * state: a test sets faults, sign-in answers or repositories on it between requests, and reads
 * back what was asked.
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { BareRepository, type RepositoryFile } from './bare-repository.ts'

/** A status, "lost" to act and lose the answer, or "half" to leave half of an uploaded asset as well. */
type Fault = number | 'lost' | 'half'

interface Release {
  id: number
  tag_name: string
  /**
   * The state is "uploaded", or "starter" for an upload that broke off. The bytes stay here for
   * tests, since release answers leave them out.
   */
  assets: { id: number; name: string; state: string; bytes: Buffer }[]
}

interface Repository {
  git: BareRepository
  fork: boolean
  /**
   * Makes GET requests answer 404, while writes still reach the repository.
   */
  private: boolean
  /** Another one than was asked for stands for a renamed repository. */
  full_name: string
  topics: string[]
  releases: Release[]
}

type Body = Record<string, unknown>
/**
 * Without data the response has an empty body, as for the 204 after a deletion.
 */
type Reply = [status: number, data?: object]

const ALREADY_EXISTS: Reply = [422, { message: 'Validation Failed', errors: [{ code: 'already_exists' }] }]
const NOT_FOUND: Reply = [404, { message: 'Not Found' }]

export type GitHubServer = Awaited<ReturnType<typeof startGitHubServer>>

/**
 * GitHub's sign-in and as much of its API as publishing uses, over real git repositories.
 * Both have the same address.
 */
export async function startGitHubServer({ login = 'Ada' } = {}) {
  const root = await temporaryFolder()
  const github = {
    url: '',
    login,
    token: 'gho_made-up',
    repositories: new Map<string, Repository>(),
    /** "METHOD /path", without the query. */
    requests: [] as string[],
    /** By the request's number, from 0. */
    faults: {} as Record<number, Fault>,
    /** What the next questions for a token are answered; then the token. */
    signIns: [] as Body[],
    addRepository,
  }
  // One counter numbers repository folders, releases and assets alike. If the first repository is
  // "kit", its folder is kit-1.git and its first release gets id 2.
  let lastId = 0

  // The given fields come last and override the defaults. Adding a name again replaces its entry
  // in the map but gets a new folder, because the counter has moved on.
  function addRepository(name: string, fields: Partial<Repository> = {}) {
    const repository: Repository = {
      git: new BareRepository(join(root, `${name}-${++lastId}.git`)),
      fork: false,
      private: false,
      full_name: `${login}/${name}`,
      topics: [],
      releases: [],
      ...fields,
    }
    github.repositories.set(name, repository)
    return repository
  }

  function describe(repository: Repository) {
    const { full_name, topics } = repository
    return {
      full_name,
      topics,
      fork: repository.fork,
      private: repository.private,
      default_branch: 'main',
      html_url: `https://github.test/${full_name}`,
    }
  }

  // The upload address ends in a URI template, which the client has to expand or cut off before
  // use. The server's address is read at call time, as the port isn't known earlier.
  function describeRelease({ full_name }: Repository, { id, tag_name, assets }: Release) {
    return {
      id,
      tag_name,
      assets: assets.map(({ id, name, state }) => ({ id, name, state })),
      upload_url: `${github.url}/uploads/${full_name}/${id}{?name,label}`,
      html_url: `https://github.test/${full_name}/releases/${tag_name}`,
    }
  }

  function answer(method: string, url: URL, body: Buffer, fault: Fault | undefined): Reply {
    const { pathname } = url
    // Parsing waits until a route asks for it, because uploads carry raw bytes and GET requests
    // have no body, and both would make JSON.parse throw.
    const json = () => JSON.parse(body.toString()) as Body
    if (pathname === '/login/device/code') {
      const code = { device_code: 'device', user_code: 'ABCD-1234', expires_in: 900, interval: 5 }
      return [200, { ...code, verification_uri: 'https://github.test/device' }]
    }
    if (pathname === '/login/oauth/access_token')
      return [200, github.signIns.shift() ?? { access_token: github.token }]
    if (pathname === '/user') return [200, { login }]
    if (pathname === '/user/repos') {
      const name = String(json().name)
      return github.repositories.has(name) ? ALREADY_EXISTS : [201, describe(addRepository(name))]
    }

    // Splits "/repos/Ada/kit/git/ref/heads/main" into "Ada", "kit" and "git/ref/heads/main". Any
    // other address leaves the owner undefined and so ends as a 404.
    const [, owner, name = '', path = ''] =
      /^\/(?:repos|uploads)\/([^/]+)\/([^/]+)(?:\/(.*))?$/.exec(pathname) ?? []
    const repository = owner === login ? github.repositories.get(name) : undefined
    if (!repository || (repository.private && method === 'GET')) return NOT_FOUND
    if (pathname.startsWith('/uploads/')) {
      // For uploads the rest of the path is the release's id. An unknown id throws on the next use
      // of the release, which the client sees as a 500.
      const release = repository.releases.find(({ id }) => String(id) === path)!
      const asset = { id: ++lastId, name: url.searchParams.get('name')!, bytes: body }
      // A half-uploaded asset occupies its name too, so a client must delete it before it can
      // upload again.
      if (release.assets.some(({ name }) => name === asset.name)) return ALREADY_EXISTS
      release.assets.push({ ...asset, state: fault === 'half' ? 'starter' : 'uploaded' })
      return [201, {}]
    }
    // The path is decoded here so the patterns below compare plain text. A request for the
    // repository itself becomes "GET " with the space at its end.
    return answerRepository(repository, `${method} ${decodeURIComponent(path)}`, url, json)
  }

  function answerRepository(repository: Repository, request: string, url: URL, json: () => Body): Reply {
    const { git } = repository
    // Returns what the pattern's group caught. An empty catch is falsy, so "GET contents/" without
    // a path falls through to the later routes and a 404.
    const is = (pattern: string) => new RegExp(`^${pattern}$`).exec(request)?.[1]
    const isEmpty = git.ref('heads/main') === undefined
    if (request === 'GET ') return [200, describe(repository)]

    const ref = is('GET git/ref/(.*)')
    if (ref) {
      const sha = git.ref(ref)
      if (sha) return [200, { object: { sha, type: 'commit' } }]
      // A missing ref means 409 as long as there is no main branch, and 404 once there is one, so
      // clients can tell an empty repository from a wrong ref.
      return isEmpty ? [409, { message: 'Git Repository is empty.' }] : NOT_FOUND
    }
    const commit = is('GET git/commits/(.*)')
    if (commit) return [200, { tree: { sha: git.treeOf(commit) } }]
    const tree = is('GET git/trees/(.*)')
    if (tree) return [200, { tree: git.filesOf(tree).map((file) => ({ ...file, type: 'blob' })) }]
    const path = is('GET contents/(.*)')
    if (path) {
      const files = git.filesOf(git.treeOf(url.searchParams.get('ref')!))
      const file = files.find((each) => each.path === path)
      return file ? [200, { content: git.blob(file.sha).toString('base64') }] : NOT_FOUND
    }
    // Builds a tree of this one file and points main at it. That is the way out of the empty
    // state, in which the blob route below answers 409.
    const first = is('PUT contents/(.*)')
    if (first) {
      const { content, message } = json()
      const sha = git.addBlob(Buffer.from(String(content), 'base64'))
      const made = git.addCommit(git.addTree([{ path: first, mode: '100644', sha }]), String(message))
      git.setRef('heads/main', made)
      return [201, { commit: { sha: made } }]
    }
    if (request === 'POST git/blobs' && isEmpty) return [409, { message: 'Git Repository is empty.' }]
    if (request === 'POST git/blobs')
      return [201, { sha: git.addBlob(Buffer.from(String(json().content), 'base64')) }]
    if (request === 'POST git/trees') return [201, { sha: changedTree(git, json()) }]
    if (request === 'POST git/commits') {
      const { tree: sha, message, parents } = json()
      return [201, { sha: git.addCommit(String(sha), String(message), parents as string[]) }]
    }
    if (request === 'PATCH git/refs/heads/main') {
      git.setRef('heads/main', String(json().sha))
      return [200, {}]
    }
    if (request === 'PUT topics') {
      repository.topics = json().names as string[]
      return [200, {}]
    }
    return answerReleases(repository, request, json)
  }

  // The last routes in the chain, so whatever matches nothing here either is a 404.
  function answerReleases(repository: Repository, request: string, json: () => Body): Reply {
    const tag = /^GET releases\/tags\/(.*)$/.exec(request)?.[1]
    if (tag) {
      const release = repository.releases.find(({ tag_name }) => tag_name === tag)
      return release ? [200, describeRelease(repository, release)] : NOT_FOUND
    }
    const asset = /^DELETE releases\/assets\/(.*)$/.exec(request)?.[1]
    if (asset) {
      // Asset ids are unique across releases, so looking through all of them removes one asset at
      // most. An unknown id still answers 204.
      for (const release of repository.releases)
        release.assets = release.assets.filter(({ id }) => String(id) !== asset)
      return [204]
    }
    if (request !== 'POST releases') return NOT_FOUND
    const { tag_name, target_commitish } = json() as Record<string, string>
    if (repository.releases.some((release) => release.tag_name === tag_name)) return ALREADY_EXISTS
    // The tag is set after the duplicate check, so a refused release leaves an existing tag where
    // it was.
    repository.git.setRef(`tags/${tag_name}`, target_commitish!)
    const release = { id: ++lastId, tag_name: tag_name!, assets: [] }
    repository.releases.push(release)
    return [201, describeRelease(repository, release)]
  }

  async function handle(request: IncomingMessage, response: ServerResponse) {
    const url = new URL(request.url!, github.url)
    // The count before the push is this request's number, so faults[2] hits the third request.
    // Both lines run before the first await, which keeps overlapping requests from sharing a
    // number.
    const fault = github.faults[github.requests.length]
    github.requests.push(`${request.method} ${url.pathname}`)
    const body = await buffer(request)
    // Sign-in can't require the token, as it is what hands the token out.
    const isSignIn = url.pathname.startsWith('/login/')
    const isAllowed = isSignIn || request.headers.authorization === `Bearer ${github.token}`
    // A numeric fault answers without acting, even before the token is checked. "lost" and "half"
    // carry the request out as usual, and differ from each other just for uploads.
    const [status, data] =
      typeof fault === 'number'
        ? [fault, { message: 'Scripted' }]
        : isAllowed
          ? answer(request.method!, url, body, fault)
          : [401, { message: 'Bad credentials' }]
    // The change is already made by now, so the client sees a broken connection and can't know
    // whether its request took effect.
    if (fault === 'lost' || fault === 'half') return request.socket.destroy()
    return response
      .writeHead(status, { 'content-type': 'application/json' })
      .end(data && JSON.stringify(data))
  }

  const server = createServer((request, response) => {
    handle(request, response).catch((error: unknown) => response.writeHead(500).end(String(error)))
  })
  // Port 0 lets the system choose a free port, which is known once the server listens.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => {
    // Idle keep-alive connections would otherwise hold the server open after the test.
    server.closeAllConnections()
    server.close()
  })
  github.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return github
}

/** An item without a `sha` deletes its path. */
function changedTree(git: BareRepository, { base_tree: base, tree }: Body) {
  const items = tree as (Omit<RepositoryFile, 'sha'> & { sha: string | null })[]
  // Starts from the files of the base tree, so paths that no item names carry over unchanged. If
  // two items name the same path, the later one counts.
  const files = new Map(git.filesOf(String(base)).map((file) => [file.path, file]))
  for (const { path, mode, sha } of items) {
    if (sha) files.set(path, { path, mode, sha })
    else if (!files.delete(path)) throw new Error(`${path} isn't in the base tree`)
  }
  return git.addTree([...files.values()])
}
