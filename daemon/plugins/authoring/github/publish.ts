import { createHash } from 'node:crypto'
import { mkdtemp, readFile, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { asList, asRecord } from '#shared/core/record.ts'
import {
  localizePluginString,
  PLUGIN_MANIFEST_PATH,
  type PluginIndexEntry,
} from '#shared/plugins/plugin-package.ts'
import type { GitHubPublishResult } from '#shared/plugins/publishing-api.ts'
import { removeFolder } from '../../../core/files/remove-folder.ts'
import { isUnder } from '../../../core/files/slash-path.ts'
import { mapConcurrent } from '../../../core/map-concurrent.ts'
import { packRelease, stagePublished } from '../../market/plugin-pack/index.ts'
import { indexPluginPackage } from '../../packages/index.ts'
import { firstIssues } from '../../runtime/store/package-folders.ts'
import { exportedName, stageExport } from '../export.ts'
import { alreadyExists, GitHubError, type GitHubApi, type GitHubOptions } from './github-api.ts'

/** The plugin market searches for it. */
const TOPIC = 'brivalto-plugin'
const UPLOADS_AT_ONCE = 4
/** GitHub calls a repository empty for a few seconds after its first commit. */
const EMPTY_RETRIES = 15
const EMPTY_RETRY_DELAY = 2000

/** What one publish works on. */
interface Publication {
  github: GitHubApi
  wait: GitHubOptions['wait']
  /** The repository's path in the API. */
  repository: string
  id: string
  name: string
  version: string
  tag: string
  description: string
  package: PackedPackage
}

interface PackedPackage {
  folder: string
  /** The paths that a release holds. */
  files: string[]
  archive: Buffer
}

interface TreeItem {
  path: string
  mode: string
  type: 'blob'
  sha: string | null
}

/**
 * Releases the plugin from a repository of its name, which is created when missing. A publish that broke off can be
 * repeated: it goes on from what GitHub already holds.
 */
export async function publishPlugin(
  entry: PluginIndexEntry,
  github: GitHubApi,
  wait: GitHubOptions['wait'],
): Promise<GitHubPublishResult> {
  const login = String((await github.ask('GET', '/user')).login)
  const publisher = login.toLowerCase()
  const name = exportedName(entry, publisher)
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-publish-'))
  try {
    const release = await publish({
      github,
      wait,
      repository: `/repos/${login}/${name}`,
      id: `${publisher}/${name}`,
      name,
      version: entry.version,
      tag: `v${entry.version}`,
      description: localizePluginString(entry, entry.manifest.description, 'en'),
      package: await packExport(entry, publisher, folder),
    })
    return { id: `${publisher}/${name}`, version: entry.version, ...release }
  } finally {
    await removeFolder(folder)
  }
}

async function packExport(
  entry: PluginIndexEntry,
  publisher: string,
  workFolder: string,
): Promise<PackedPackage> {
  const folder = join(workFolder, 'package')
  await stageExport(entry, publisher, folder)
  const packed = await packRelease(folder)
  // npm's rules can leave out a file that the plugin needs.
  const installed = join(workFolder, 'packed')
  await stagePublished(folder, installed)
  const result = await indexPluginPackage(installed)
  if (!result.ok) throw new GitHubError(`The package isn't valid: ${firstIssues(result.issues)}`)
  return { folder, ...packed }
}

async function publish(publication: Publication) {
  const { github, repository, tag } = publication
  const found = await findOrCreateRepository(publication)
  const branch = encodePath(String(found.default_branch))
  const parent = await branchCommit(publication, branch)
  const links = (release: Record<string, unknown>) => ({
    repository: String(found.html_url),
    release: String(release.html_url),
  })

  const earlier = await github.find(`${repository}/releases/tags/${encodeURIComponent(tag)}`)
  if (earlier) {
    await completeRelease(publication, earlier)
    return links(earlier)
  }
  if (await findRef(publication, tagRef(publication))) throw alreadyReleased(publication)

  const commit = await commitPackage(publication, parent ?? (await firstCommit(publication)))
  await github.ask('PATCH', `${repository}/git/refs/heads/${branch}`, { sha: commit })
  await addTopic(publication, found)
  const release = await createRelease(publication, commit)
  await attachArchive(publication, release)
  return links(release)
}

async function findOrCreateRepository(publication: Publication) {
  const { github, repository, name, description, id } = publication
  let found = await github.find(repository)
  if (!found) {
    const answer = await github.request('POST', '/user/repos', { name, description, private: false })
    if (alreadyExists(answer)) throw nameTaken(publication) // by a private repository, which the token can't see
    found = github.check('POST', '/user/repos', answer)
  }
  // GitHub also answers for a repository that has been renamed.
  const isOurs = !found.fork && !found.private && String(found.full_name).toLowerCase() === id
  if (!isOurs) throw nameTaken(publication)
  return found
}

/** The branch's last commit, once it is known to hold this plugin; `undefined` for an empty repository. */
async function branchCommit(publication: Publication, branch: string): Promise<string | undefined> {
  const { github, repository, id } = publication
  const found = await findRef(publication, `heads/${branch}`)
  if (!found) return undefined
  const commit = shaOf(found)
  const manifest = await github.find(`${repository}/contents/${PLUGIN_MANIFEST_PATH}?ref=${commit}`)
  if (jsonFile(manifest).id !== id) throw nameTaken(publication)
  return commit
}

/** What a branch or tag points at. In an empty repository, GitHub answers 409 for every one. */
async function findRef({ github, repository }: Publication, name: string) {
  const path = `${repository}/git/ref/${name}`
  const answer = await github.request('GET', path)
  if (answer.status === 404 || answer.status === 409) return undefined
  return asRecord(github.check('GET', path, answer).object)
}

/** Gives an earlier release of this version its archive, if an earlier publish broke off before that. */
async function completeRelease(publication: Publication, release: Record<string, unknown>) {
  const { github, repository, package: packed } = publication
  const archives = asList(release.assets)
    .map(asRecord)
    .filter(({ name }) => String(name).endsWith('.zip'))
  if (archives.some(({ state }) => state === 'uploaded')) throw alreadyReleased(publication)

  const { blobs } = await listCommit(publication, await taggedCommit(publication))
  for (const path of packed.files) {
    const released = blobs.get(path)?.sha
    if (released !== gitBlob(await readFile(join(packed.folder, path)))) throw alreadyReleased(publication)
  }
  // What is left of an upload that broke off would keep its name.
  for (const { id } of archives) await github.ask('DELETE', `${repository}/releases/assets/${String(id)}`)
  await attachArchive(publication, release)
}

async function taggedCommit(publication: Publication) {
  const { github, repository } = publication
  let object = await findRef(publication, tagRef(publication))
  // An annotated tag points at a tag object.
  while (object?.type === 'tag')
    object = asRecord((await github.ask('GET', `${repository}/git/tags/${shaOf(object)}`)).object)
  return shaOf(object)
}

/** Only the contents API can write to an empty repository. */
async function firstCommit({ github, repository, tag, package: { folder } }: Publication) {
  const { commit } = await github.ask('PUT', `${repository}/contents/${PLUGIN_MANIFEST_PATH}`, {
    message: `Publish ${tag}`,
    content: await readFile(join(folder, PLUGIN_MANIFEST_PATH), 'base64'),
  })
  return shaOf(commit)
}

/** Makes a commit that holds the package, and of the parent's other files those that no earlier package held. */
async function commitPackage(publication: Publication, parent: string): Promise<string> {
  const { github, repository, tag, package: packed } = publication
  const uploaded = await mapConcurrent(packed.files, UPLOADS_AT_ONCE, (path) => upload(publication, path))
  const { tree: base, blobs } = await listCommit(publication, parent)
  const earlier = packageFiles(await github.find(`${repository}/contents/package.json?ref=${parent}`))
  const kept = new Set(packed.files)
  const isStale = (path: string) => !kept.has(path) && earlier.some((entry) => isUnder(path, entry))
  const removed = [...blobs.values()]
    .filter(({ path }) => isStale(path))
    .map(({ path, mode }): TreeItem => ({ path, mode, type: 'blob', sha: null }))

  const tree = await github.ask('POST', `${repository}/git/trees`, {
    base_tree: base,
    tree: [...uploaded, ...removed],
  })
  const commit = await github.ask('POST', `${repository}/git/commits`, {
    message: `Publish ${tag}`,
    tree: shaOf(tree),
    parents: [parent],
  })
  return shaOf(commit)
}

async function upload({ github, wait, repository, package: { folder } }: Publication, path: string) {
  const file = join(folder, path)
  const blobs = `${repository}/git/blobs`
  const body = { content: await readFile(file, 'base64'), encoding: 'base64' }
  let answer = await github.request('POST', blobs, body)
  for (let retries = 0; answer.status === 409 && retries < EMPTY_RETRIES; retries++) {
    await wait(EMPTY_RETRY_DELAY)
    answer = await github.request('POST', blobs, body)
  }
  const isExecutable = ((await stat(file)).mode & 0o111) !== 0
  const sha = shaOf(github.check('POST', blobs, answer))
  return { path, mode: isExecutable ? '100755' : '100644', type: 'blob', sha } satisfies TreeItem
}

async function listCommit({ github, repository }: Publication, commit: string) {
  const tree = shaOf((await github.ask('GET', `${repository}/git/commits/${commit}`)).tree)
  const listing = await github.ask('GET', `${repository}/git/trees/${tree}?recursive=1`)
  const blobs = (asList(listing.tree) as TreeItem[]).filter(({ type }) => type === 'blob')
  return { tree, blobs: new Map(blobs.map((item) => [item.path, item])) }
}

async function addTopic({ github, repository }: Publication, { topics }: Record<string, unknown>) {
  const present = asList(topics)
  if (present.includes(TOPIC)) return
  await github.ask('PUT', `${repository}/topics`, { names: [...present, TOPIC] })
}

async function createRelease(publication: Publication, commit: string) {
  const { github, repository, tag } = publication
  const path = `${repository}/releases`
  const answer = await github.request('POST', path, { tag_name: tag, target_commitish: commit, name: tag })
  if (alreadyExists(answer)) throw alreadyReleased(publication)
  return github.check('POST', path, answer)
}

async function attachArchive(publication: Publication, release: Record<string, unknown>) {
  const { github, name, tag, package: packed } = publication
  const address = String(release.upload_url).replace(/\{[^{}]*\}$/, '')
  const path = `${address}?name=${encodeURIComponent(`${name}-${tag}.zip`)}`
  const answer = await github.request('POST', path, packed.archive)
  // The repository's own release workflow may have attached its package first.
  if (!alreadyExists(answer)) github.check('POST', path, answer)
}

function nameTaken({ name }: Publication) {
  return new GitHubError(
    `Your GitHub account already has a repository named ${name} that isn't this plugin. Rename or delete it on GitHub, or rename the plugin, then publish again.`,
    409,
  )
}

function alreadyReleased({ id, version }: Publication) {
  return new GitHubError(
    `Version ${version} of ${id} is already released on GitHub. Raise the plugin's version, then publish again.`,
    409,
  )
}

function tagRef({ tag }: Publication) {
  return `tags/${encodeURIComponent(tag)}`
}

function encodePath(path: string) {
  return path.split('/').map(encodeURIComponent).join('/')
}

function shaOf(object: unknown): string {
  return String(asRecord(object).sha)
}

/** Git's id of a file's content. */
function gitBlob(bytes: Buffer): string {
  return createHash('sha1').update(`blob ${bytes.length}\0`).update(bytes).digest('hex')
}

/** A file as the contents API gives it; empty when there is none or it isn't a JSON object. */
function jsonFile({ content }: Record<string, unknown> = {}): Record<string, unknown> {
  if (typeof content !== 'string') return {}
  return asRecord(parseJson(Buffer.from(content, 'base64').toString().trimStart()))
}

/** What a `package.json` lists as published. */
function packageFiles(file: Record<string, unknown> | undefined): string[] {
  return asList(jsonFile(file).files)
    .filter((entry) => typeof entry === 'string')
    .map((entry) => entry.replace(/^\.\//, '').replace(/\/+$/, ''))
}
