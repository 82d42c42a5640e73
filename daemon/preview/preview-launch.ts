import { dirname, join, relative } from 'node:path'
import { isRecord } from '#shared/core/record.ts'
import { readProjectText } from '../core/files/bounded-read.ts'
import { isInside } from '../core/files/contained-path.ts'
import { ifMissing } from '../core/files/if-missing.ts'
import { LOOPBACK } from '../core/http/loopback.ts'
import { packageManagerFromFiles } from '../core/processes/package-manager.ts'
import { devToolArguments } from '../projects/package-scripts.ts'
import { readManifests } from './project-dependencies/workspace-manifests.ts'

/** A command or argument with the address of the game's server in it. */
export function fillAddress(text: string, port: number): string {
  return text.replaceAll('{port}', String(port)).replaceAll('{host}', LOOPBACK)
}

/** The arguments that make a package script listen on the preview's port. The person's own arguments take precedence. */
export function previewScriptArguments(command: string, port: number, configured?: string[]): string[] {
  if (configured) return configured.map((argument) => fillAddress(argument, port))
  return devToolArguments(command, port)
}

/** The folder that owns a package's dependencies: in a monorepo one above the game's, maybe outside the project. */
export async function previewDependencyDirectory(root: string, startup: string): Promise<string> {
  for (let folder = startup; ; folder = dirname(folder)) {
    if ((await packageManagerFromFiles(folder)) || (await ownsDependencies(folder))) return folder
    const parent = dirname(folder)
    if (folder === root || parent === folder || !isInside(parent, root)) break
  }
  return (await monorepoOf(startup)) ?? startup
}

/** The folder above that names this one among its packages. */
async function monorepoOf(startup: string): Promise<string | undefined> {
  for (let folder = dirname(startup); folder !== dirname(folder); folder = dirname(folder)) {
    const manifests = await readManifests(folder).catch(() => []) // most folders above a project are no package
    if (manifests.some(({ path }) => path === relative(folder, startup))) return folder
  }
  return undefined
}

async function ownsDependencies(folder: string) {
  const text = await readProjectText(join(folder, 'package.json')).catch(ifMissing('{}'))
  const manifest: unknown = JSON.parse(text)
  return isRecord(manifest) && (manifest.workspaces !== undefined || manifest.packageManager !== undefined)
}
