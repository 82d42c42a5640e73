/*
 * Packs plugin folders into signed archives and lists them in an index, all as plain files below
 * one output folder. The command line at the end checks which arguments are there and calls one
 * exported function for each command. Adding and blocking both go through `changeIndex`, which
 * reads the current index, lets a callback alter it in place, and writes it only if the callback
 * succeeds and the result is valid. Archives and images are written during that callback, under
 * names made from their contents, so they are in place before the index that mentions them.
 */
import { execFile } from 'node:child_process'
import { createPrivateKey, generateKeyPairSync, sign, type KeyObject } from 'node:crypto'
import { readFile, writeFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { parseArgs, promisify } from 'node:util'
import { errorMessage } from '#shared/core/error-message.ts'
import { PLUGIN_MEDIA_KINDS } from '#shared/plugins/manifest/index.ts'
import {
  localizePluginString,
  PLUGIN_LOCALES,
  type PluginIndexEntry,
} from '#shared/plugins/plugin-package.ts'
import { manifestAdds } from '#shared/plugins/plugin-roles.ts'
import { isInside } from '../daemon/core/files/contained-path.ts'
import {
  checkMarketIndex,
  isInstallable,
  type IndexedPlugin,
  type IndexedVersion,
  type MarketIndex,
} from '../daemon/plugins/market/listing/market-index.ts'
import { packRelease, stagePublished } from '../daemon/plugins/market/plugin-pack/index.ts'
import { releaseMessage } from '../daemon/plugins/market/releases/plugin-releases.ts'
import { MARKET_KEYS_FILE, type ReleaseKeys } from '../daemon/plugins/market/releases/release-keys.ts'
import { inTemporaryFolder, validPackage } from '../daemon/plugins/market/sources/fetched-package.ts'
import { capabilityGrants } from '../daemon/plugins/runtime/store/grant-strings.ts'
import { changeIndexFile, publicSide, publish, sha256 } from './market-files.ts'
import { addSkills } from './skill-market.ts'

// Makes a plugin market or a Skills market in a folder that any HTTPS file server can serve; see docs/plugin-market.md.

const USAGE = `Usage:
  npm run plugin-market -- key --key <new private key file>
  npm run plugin-market -- add --key <private key file> --out <folder> --url <the folder's HTTPS address> --repository <owner/repo> <plugin folder>...
  npm run plugin-market -- block --out <folder> <publisher/name@version> <reason>
  npm run plugin-market -- add-skills --key <private key file> --out <folder> --url <the folder's HTTPS address> [--collection <id> --title <text> --description <text>] <Skill folder>...`
/** For a folder that isn't in a Git repository. */
const NO_COMMIT = '0'.repeat(40)

/**
 * What adding a plugin needs to know of the market. `addPlugin` extends it with the loaded key and
 * the open index.
 */
export interface Market {
  /**
   * A PEM file, which must lie outside `out` and every plugin folder.
   */
  keyFile: string
  out: string
  /** Where `out` is served. */
  url: string
  /** The plugins' "owner/repo" on GitHub. An installed plugin takes updates only from the same one. */
  repository: string
}

/** Writes a new private key, and returns the table that makes an application trust it. */
export async function makeKey(keyFile: string): Promise<ReleaseKeys> {
  const { privateKey } = generateKeyPairSync('ed25519')
  // The flag `wx` makes this fail when the file exists, so a key in use is never overwritten. The
  // mode lets only the owner read it.
  await writeFile(keyFile, privateKey.export({ type: 'pkcs8', format: 'pem' }), { flag: 'wx', mode: 0o600 })
  const { id, publicKey } = publicSide(privateKey)
  return { [id]: { publicKey, publishers: '*' } }
}

/** Adds each folder's version to those that the market already has. Returns their entries. */
export async function addPlugins(market: Market, folders: string[]): Promise<IndexedVersion[]> {
  if (!market.url.startsWith('https://')) throw new Error('Releases download over HTTPS only.')
  // Checked before the key is read or anything is written.
  if ([market.out, ...folders].some((folder) => isInside(market.keyFile, folder)))
    throw new Error('Keep the private key outside the folders that are published.')
  const key = createPrivateKey(await readFile(market.keyFile))
  const added: IndexedVersion[] = []
  // One change covers all folders, so the index is written once, after the last. If a folder
  // fails, the index stays as it was, though files published for earlier folders remain in `out`.
  await changeIndex(market.out, async (index) => {
    // One after another, so each folder is compared with the versions that those before it have
    // just added.
    for (const folder of folders) added.push(await addPlugin({ ...market, key, index }, folder))
  })
  return added
}

/**
 * The version stays listed and only gains a reason for rejection. Adding the same contents again
 * returns this entry as it is, so it remains blocked.
 */
export function blockVersion(out: string, name: string, reason: string): Promise<void> {
  return changeIndex(out, ({ versions }) => {
    const entry = versions.find(({ plugin, version }) => `${plugin?.id}@${version}` === name)
    if (!entry) throw new Error(`${name} isn't on this market.`)
    // Replaces any reasons that the entry had before.
    entry.rejected = [`blocked: ${reason}`]
  })
}

export function changeIndex(out: string, change: (index: MarketIndex) => unknown): Promise<void> {
  // Made anew for each call, because the callback changes it in place. It is used only while the
  // market has no index yet.
  const empty: MarketIndex = { schemaVersion: 2, versions: [], repositories: {}, featured: [] }
  return changeIndexFile(out, { empty, check: checkMarketIndex }, change)
}

/**
 * Validates a staged copy, packs the folder, then signs and lists the result. The caller's index
 * gets the entry as the last step, so a folder that fails leaves no entry behind.
 */
function addPlugin(market: Market & { key: KeyObject; index: MarketIndex }, folder: string) {
  const { out, key, index } = market
  return inTemporaryFolder('brivalto-market-', async (staged) => {
    await stagePublished(folder, staged)
    const entry = await validPackage(staged)
    const { id, version } = entry
    const { archive } = await packRelease(folder)
    // These four values are what the signature covers. The address, tag and commit stand beside
    // them, unsigned.
    const record = { id, version, size: archive.length, sha256: sha256(archive) }
    // A version's contents are fixed once listed: the same archive again returns the existing
    // entry, with its first date and signature, and a different one is refused.
    const earlier = index.versions.find((other) => other.plugin?.id === id && other.version === version)
    if (earlier?.release?.sha256 === record.sha256) return earlier
    if (earlier) throw new Error(`${id} ${version} is on the market with other contents. Raise its version.`)

    const path = `releases/${record.sha256}.zip`
    // A slash at the end of the market's address is dropped before the path is joined, so both
    // spellings give the same link. The signing call names no digest, because Ed25519 does its own
    // hashing.
    const listed: IndexedVersion = {
      repository: market.repository,
      tag: `v${version}`,
      commit: await headCommit(folder),
      version,
      publishedAt: new Date().toISOString(),
      release: {
        ...record,
        url: `${market.url.replace(/\/$/, '')}/${path}`,
        key: publicSide(key).id,
        signature: sign(null, releaseMessage(record), key).toString('base64'),
      },
      plugin: { ...summary(entry), ...(await publishImages(out, entry)) },
    }
    // Comes before the archive is written, but after the images, which are published while the
    // entry is being built.
    if (!isInstallable(listed, true)) throw new Error(`The publisher of ${id} is reserved.`)
    await publish(out, path, archive)
    index.versions.push(listed)
    return listed
  })
}

/**
 * The part of a manifest that the index repeats. Optional fields that the manifest lacks become
 * undefined, and `JSON.stringify` then leaves them out of the index.
 */
function summary(entry: PluginIndexEntry): IndexedPlugin {
  const { manifest } = entry
  const { providers = [], agents = [] } = manifest.contributes ?? {}
  const text = (value: string) => inEveryLanguage(entry, value)
  // A kind is listed once, however many providers offer it, and in the order of
  // `PLUGIN_MEDIA_KINDS`.
  const mediaKinds = PLUGIN_MEDIA_KINDS.filter((kind) => providers.some(({ media }) => media?.[kind]))
  return {
    id: entry.id,
    displayName: text(manifest.displayName),
    description: text(manifest.description),
    grants: capabilityGrants(manifest),
    adds: manifestAdds(manifest.contributes),
    categories: manifest.categories,
    keywords: manifest.keywords?.map(text),
    names: [...providers, ...agents].map(({ title }) => text(title)),
    providerKinds: [...(providers.some(({ baseUrl }) => baseUrl) ? ['language'] : []), ...mediaKinds],
    appliesTo: manifest.appliesTo,
    beta: manifest.beta,
    api: manifest.engines['brivalto-api'],
    longDescription: manifest.longDescription ? text(manifest.longDescription) : undefined,
  }
}

/**
 * Copies the images out of the staged package, so it must finish before that temporary folder is
 * gone. The returned paths are relative to `out`.
 */
async function publishImages(out: string, entry: PluginIndexEntry) {
  const { icon, screenshots = [] } = entry.manifest
  const asset = async (path: string) => {
    const bytes = await readFile(join(entry.root, path))
    // Named by its contents, an image that several versions share is stored once. The extension is
    // kept from the original path.
    return publish(out, `assets/${sha256(bytes)}${extname(path)}`, bytes)
  }
  // The files are copied at the same time, yet `Promise.all` below keeps the manifest's order.
  const shots = screenshots.map(async ({ path, caption }) => ({
    path: await asset(path),
    caption: caption ? inEveryLanguage(entry, caption) : undefined,
  }))
  return { icon: icon && (await asset(icon)), screenshots: await Promise.all(shots) }
}

/**
 * Gives an object with one text for each of `PLUGIN_LOCALES`, so the index can be read without the
 * package's own translations.
 */
function inEveryLanguage(entry: PluginIndexEntry, text: string) {
  return Object.fromEntries(
    PLUGIN_LOCALES.map((locale) => [locale, localizePluginString(entry, text, locale)]),
  )
}

async function headCommit(folder: string) {
  // A missing Git or a folder outside a repository counts as no commit, not as an error.
  const git = await promisify(execFile)('git', ['rev-parse', 'HEAD'], { cwd: folder }).catch(() => undefined)
  // The `m` flag lets `$` match before the newline that ends Git's output. Anything but a line of
  // exactly 40 hex digits gives `NO_COMMIT`.
  return /^[0-9a-f]{40}$/m.exec(git?.stdout ?? '')?.[0] ?? NO_COMMIT
}

async function main() {
  const text = { type: 'string' } as const
  const { values, positionals } = parseArgs({
    options: {
      key: text,
      out: text,
      url: text,
      repository: text,
      collection: text,
      title: text,
      description: text,
    },
    allowPositionals: true,
  })
  const { key: keyFile, out, url, repository } = values
  // For `add` and `add-skills` the folders begin at `first`, hence `slice(1)` below; `block` reads
  // `first` as the version's name and `second` as the reason.
  const [command, first, second] = positionals
  if (command === 'key' && keyFile) {
    // Only the table goes to standard output, so it can be redirected into a file; the advice goes
    // to standard error.
    console.log(JSON.stringify(await makeKey(keyFile), null, 2))
    console.error(
      `Whoever trusts this market saves the table above as ${MARKET_KEYS_FILE} in their data folder.`,
    )
  } else if (command === 'add' && keyFile && out && url && repository && first) {
    const added = await addPlugins({ keyFile, out, url, repository }, positionals.slice(1))
    for (const { plugin, version } of added) console.log(`${plugin!.id} ${version}`)
  } else if (command === 'add-skills' && keyFile && out && url && first) {
    // Without `--title` a collection is titled by its id. Without `--collection` the title and
    // description are ignored.
    const { collection: id, title = id ?? '', description = '' } = values
    const collection = id ? { id, title, description } : undefined
    const added = await addSkills({ keyFile, out, url, collection }, positionals.slice(1))
    for (const { name, release } of added) console.log(`${name} ${release.version}`)
  } else if (command === 'block' && out && first && second) await blockVersion(out, first, second)
  else throw new Error(USAGE)
}

// Lets other modules import the functions above without running a command.
if (import.meta.main) {
  await main().catch((error: unknown) => {
    console.error(errorMessage(error))
    process.exitCode = 1
  })
}
