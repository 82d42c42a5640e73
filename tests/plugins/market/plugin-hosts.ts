/*
 * Serves a plugin market and GitHub's hosts over local HTTPS, with answers taken from a table or
 * from market files on disk. `publish` signs a plugin into a market folder that `market.test` then
 * reads, while `push` commits to a real git repository and enters GitHub's answers for it in the
 * table. Both work inside one folder given by the caller, and the handler logs each address in
 * `requests`, so a test can check what was fetched and what was not. The two functions at the end
 * need no hosts: one writes an unending response, the other runs the real npm client.
 */
import { execFile } from 'node:child_process'
import { mkdtemp, readFile, writeFile } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { IndexedVersion, MarketIndex } from '../../../daemon/plugins/market/listing/market-index.ts'
import { MARKET_KEYS_FILE } from '../../../daemon/plugins/market/releases/release-keys.ts'
import { addPlugins, changeIndex, makeKey } from '../../../scripts/plugin-market.ts'
import { startHttpsHosts } from '../../support/media/vendor-server/https-hosts.ts'
import { writePlugin, type TestPlugin } from '../plugin-folders.ts'

const GITHUB_HOSTS = ['github.com', 'api.github.com', 'codeload.github.com', 'avatars.githubusercontent.com']
export const INDEX_URL = 'https://market.test/main/index.json'

/** A status, bytes, JSON, or a function that writes the response. */
export type HostAnswer = number | Buffer | object | ((response: ServerResponse) => unknown)

/** Markets at "https://market.test/<name>/", and GitHub's hosts. All files go into `folder`. */
export async function startPluginHosts(folder: string) {
  const keyFile = join(folder, 'market.pem')
  const keys = await makeKey(keyFile)
  const out = (market: string) => join(folder, 'markets', market)
  // The handler keeps pushing to this one array, so a test that wants a fresh log empties it in
  // place with `length = 0`.
  const requests: string[] = []
  /** By address; "*" answers every other. */
  const answers = new Map<string, HostAnswer>()

  const hosts = await startHttpsHosts(
    ['market.test', ...GITHUB_HOSTS],
    async ({ url, headers }, response) => {
      const address = `https://${headers.host}${url}`
      requests.push(address)
      // `/main/index.json` becomes `markets/main/index.json` under the folder. A read error gives
      // 404, and so does a GitHub address that has no entry in the table.
      const file = () => (headers.host === 'market.test' ? readFile(out(url!)).catch(() => 404) : 404)
      // An exact address wins over "*", and "*" wins over the files on disk, so setting "*" also
      // hides the published markets.
      const answer = answers.get(address) ?? answers.get('*') ?? (await file())
      // A function takes over the response and has to end or destroy it itself. The Buffer check
      // below keeps archives as bytes, since JSON would turn them into text.
      if (typeof answer === 'function') answer(response)
      else if (typeof answer === 'number') response.writeHead(answer).end()
      else response.end(Buffer.isBuffer(answer) ? answer : JSON.stringify(answer))
    },
  )

  return {
    ...hosts,
    keys,
    requests,
    answers,
    out,
    trust: (dataDirectory: string) => writeFile(join(dataDirectory, MARKET_KEYS_FILE), JSON.stringify(keys)),
    // Edits the index without signing its releases again, so a changed digest leaves an entry
    // whose signature no longer fits.
    change: (change: (index: MarketIndex) => unknown, market = 'main') => changeIndex(out(market), change),
    // A string is a plugin folder that exists already; anything else is written to a new folder,
    // so files of two published versions can't mix.
    async publish(plugin: TestPlugin | string, { market = 'main', repository = 'acme/plugins' } = {}) {
      const source =
        typeof plugin === 'string'
          ? plugin
          : await writePlugin(await mkdtemp(join(folder, 'plugin-')), plugin)
      const url = `https://market.test/${market}`
      const [entry] = await addPlugins({ keyFile, out: out(market), url, repository }, [source])
      return entry as Required<IndexedVersion>
    },

    /** Commits the plugin to the branch "main" of "acme/kit", served as the real `git archive` packs it. */
    async push(plugin: TestPlugin) {
      const repository = await writePlugin(join(folder, 'repository'), plugin)
      const git = async (...args: string[]) => {
        // Without the machine's global settings git knows no author, and a commit needs one, hence
        // the identity on the command line. The `buffer` encoding keeps the tarball's bytes
        // intact.
        const env = { PATH: process.env.PATH, GIT_CONFIG_GLOBAL: '/dev/null' }
        const identity = ['-c', 'user.name=Test', '-c', 'user.email=test@example.test']
        const options = { cwd: repository, env, encoding: 'buffer' } as const
        return (await promisify(execFile)('git', [...identity, ...args], options)).stdout
      }
      // `git init` does no harm in a folder that is a repository already, so a second push can run
      // the same commands.
      for (const args of [['init'], ['add', '.'], ['commit', '-m', 'A change']]) await git(...args)
      const sha = (await git('rev-parse', 'HEAD')).toString().trim()
      const api = 'https://api.github.com/repos/acme/kit'
      answers.set(api, { default_branch: 'main' })
      answers.set(`${api}/git/ref/heads/main`, { object: { type: 'commit', sha } })
      const tarball = await git('archive', '--format=tar.gz', `--prefix=kit-${sha}/`, 'HEAD')
      // The address contains the commit, so archives of earlier pushes stay available after the
      // branch has moved on.
      answers.set(`https://codeload.github.com/acme/kit/tar.gz/${sha}`, tarball)
      return sha
    },
  }
}

/** Writes for as long as the client reads. */
export function endless(response: ServerResponse) {
  // The next 64 KiB are written only once the last write has called back, so memory doesn't fill
  // up. An error, such as a closed connection, ends the loop.
  const write = () => response.write(Buffer.alloc(64 * 1024, ' '), (error) => !error && setImmediate(write))
  write()
}

/** The real npm client, with no settings of the machine. Returns what it reports of the package. */
export async function npmPack(folder: string, home: string, ...flags: string[]) {
  const env = { PATH: process.env.PATH, HOME: home, npm_config_update_notifier: 'false' }
  const args = ['pack', '--json', '--ignore-scripts', '--offline', ...flags]
  const { stdout } = await promisify(execFile)('npm', args, { cwd: folder, env })
  // `Object.values` finds the first report whether npm prints an array or an object with keys.
  return Object.values<{ filename: string; files: { path: string }[] }>(JSON.parse(stdout))[0]!
}
