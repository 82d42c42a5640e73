import { existsSync } from 'node:fs'
import { registerHooks } from 'node:module'
import { isAbsolute, relative, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { HostPlugin } from '#shared/plugins/host/extension-host-protocol.ts'
import type { PluginContext } from './plugin-context.ts'

export interface EntryModule {
  activate?: (context: PluginContext) => unknown
  deactivate?: unknown
}

/** Imports plugins' entry modules. */
export class EntryModules {
  #entries = new Set<string>()
  /** As URLs that end with "/". */
  #roots = new Set<string>()

  constructor() {
    // Node would take a ".js" file's format from the nearest package.json, which for a project's copy is the game's.
    registerHooks({
      resolve: (specifier, context, next) => {
        const isImport = [...context.conditions].includes('import')
        const url =
          isImport && /^(?:file:|\.\.?\/).*\.js$/.test(specifier) && URL.parse(specifier, context.parentURL)
        return url && this.#isModule(url)
          ? { url: url.href, format: 'module', shortCircuit: true }
          : next(specifier, context)
      },
    })
  }

  /** Checks the entry's place at once, and returns the function that imports it. */
  locate({ root, entry }: HostPlugin): () => Promise<EntryModule> {
    const path = resolve(root, entry)
    const inner = relative(root, path)
    if (inner.startsWith('..') || isAbsolute(inner)) throw new Error('Plugin entry must be inside the plugin')
    const { href } = pathToFileURL(path)
    this.#entries.add(href)
    this.#roots.add(`${pathToFileURL(resolve(root)).href}/`)
    return () => import(href)
  }

  /** An entry always is. So is another file of a package, unless a package.json inside the package governs it. */
  #isModule(file: URL) {
    if (this.#entries.has(file.href)) return true
    const root = [...this.#roots].find((known) => file.href.startsWith(known))
    if (root === undefined) return false
    for (
      let folder = new URL('.', file);
      !existsSync(new URL('package.json', folder));
      folder = new URL('..', folder)
    )
      if (folder.href === root) return true
    return false
  }
}
