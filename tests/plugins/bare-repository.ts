import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { deflateSync } from 'node:zlib'

export interface RepositoryFile {
  path: string
  mode: string
  sha: string
}

const AUTHOR = 'Ada <ada@example.test> 1767225600 +0000'

/**
 * A real bare git repository on the disk, which `git` can read. Its objects are written here, since a process for each
 * takes many times as long.
 */
export class BareRepository {
  readonly folder: string
  readonly #objects = new Map<string, Buffer>()
  readonly #commits = new Map<string, { tree: string }>()
  readonly #trees = new Map<string, RepositoryFile[]>()
  readonly #refs = new Map<string, string>()

  constructor(folder: string) {
    this.folder = folder
    this.#write('HEAD', 'ref: refs/heads/main\n')
    this.#write('config', '[core]\n\trepositoryformatversion = 0\n\tbare = true\n')
    for (const name of ['objects', 'refs']) mkdirSync(join(folder, name), { recursive: true })
  }

  ref(name: string): string | undefined {
    return this.#refs.get(name)
  }

  /** `name` is such as "heads/main". */
  setRef(name: string, sha: string) {
    this.#refs.set(name, sha)
    this.#write(`refs/${name}`, `${sha}\n`)
  }

  addBlob(bytes: Buffer | string): string {
    return this.#add('blob', Buffer.from(bytes))
  }

  blob(sha: string): Buffer {
    return this.#objects.get(sha)!
  }

  addTree(files: RepositoryFile[]): string {
    const sha = this.#addFolder(files)
    this.#trees.set(sha, files)
    return sha
  }

  addCommit(tree: string, message: string, parents: string[] = []): string {
    const lines = [`tree ${tree}`, ...parents.map((parent) => `parent ${parent}`)]
    const text = [...lines, `author ${AUTHOR}`, `committer ${AUTHOR}`, '', `${message}\n`].join('\n')
    const sha = this.#add('commit', Buffer.from(text))
    this.#commits.set(sha, { tree })
    return sha
  }

  treeOf(commit: string): string {
    return this.#commits.get(commit)!.tree
  }

  filesOf(tree: string): RepositoryFile[] {
    return this.#trees.get(tree)!
  }

  /** Asks the real program. */
  git(...args: string[]): string {
    return execFileSync('git', args, { cwd: this.folder, encoding: 'utf8', stdio: 'pipe' }).trim()
  }

  #addFolder(files: RepositoryFile[]): string {
    const folders = Map.groupBy(files, ({ path }) => (path.includes('/') ? path.split('/')[0]! : ''))
    const entries = (folders.get('') ?? []).map(({ path, mode, sha }) => ({
      name: path,
      mode,
      sha,
      order: path,
    }))
    for (const [name, inside] of folders) {
      if (name === '') continue
      const sha = this.#addFolder(inside.map((file) => ({ ...file, path: file.path.slice(name.length + 1) })))
      entries.push({ name, mode: '40000', sha, order: `${name}/` })
    }
    entries.sort((a, b) => Buffer.compare(Buffer.from(a.order), Buffer.from(b.order)))
    const rows = entries.flatMap(({ name, mode, sha }) => [
      Buffer.from(`${mode} ${name}\0`),
      Buffer.from(sha, 'hex'),
    ])
    return this.#add('tree', Buffer.concat(rows))
  }

  #add(type: string, body: Buffer) {
    const object = Buffer.concat([Buffer.from(`${type} ${body.length}\0`), body])
    const sha = createHash('sha1').update(object).digest('hex')
    this.#objects.set(sha, body)
    this.#write(`objects/${sha.slice(0, 2)}/${sha.slice(2)}`, deflateSync(object))
    return sha
  }

  #write(name: string, content: string | Buffer) {
    const path = join(this.folder, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content)
  }
}
