/*
 * Checks a plugin folder by staging the files that npm would publish into a temporary copy and
 * examining that copy. checkFolder owns the copy and its removal; checkPlugin does the examining
 * and also works alone on a package root. It stops after the manifest if that can't be indexed,
 * since the npm and page checks need the parsed entry. Findings then go back through withNpmHint,
 * which compares the author's folder with the copy to explain files that got lost.
 */
import { mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PLUGIN_MANIFEST_PATH, pluginDisplayNameIssues } from '#shared/plugins/plugin-package.ts'
import { entryStatus } from '../../../core/files/real-folder.ts'
import { removeFolder } from '../../../core/files/remove-folder.ts'
import { PluginPackError, stagePublished } from '../../market/plugin-pack/index.ts'
import { indexPluginPackage } from '../../packages/index.ts'
import type { ComponentsContract } from './components.ts'
import { npmFindings } from './npm-findings.ts'
import { pageFindings } from './page-findings.ts'

export interface PluginCheckFinding {
  /** A warning works today, but looks out of place or will stop working. */
  level: 'error' | 'warning'
  /** From the package's root. */
  file?: string
  /**
   * withNpmHint matches this text against MISSING_PATH, so rewording a message about a missing
   * file can lose the hint.
   */
  message: string
}

export interface PluginCheckOptions {
  /** A release is about to be packed, so its display name must pass too. */
  packing: boolean
  /** The contract of one major version of the page components. */
  components: (major: string) => Promise<ComponentsContract>
}

/**
 * Starts with a comma because it is appended to a finished message.
 */
const LEFT_OUT =
  ', as npm leaves it out of what it publishes: check files in package.json, .npmignore and .gitignore'
/** An issue that names a path of the package. */
const MISSING_PATH = new RegExp(
  String.raw`^(?:/\S* )?(\./\S+|${RegExp.escape(PLUGIN_MANIFEST_PATH)}) (?:is not in the package|is not a folder in the package|is missing or not JSON)$`,
)

/** Checks what an author's folder would publish. */
export async function checkFolder(
  folder: string,
  options: PluginCheckOptions,
): Promise<PluginCheckFinding[]> {
  const temporary = await mkdtemp(join(tmpdir(), 'brivalto-plugin-check-'))
  const copy = join(temporary, 'package')
  try {
    await stagePublished(folder, copy)
    const findings = await checkPlugin(copy, options)
    // The await matters: without it the finally block would delete the copy while the hints are
    // still looking into it.
    return await Promise.all(findings.map((finding) => withNpmHint(finding, folder, copy)))
  } catch (error) {
    // A folder that can't be staged is a result for the author, so it becomes the one finding.
    // Other failures are passed on.
    if (error instanceof PluginPackError) return [{ level: 'error', message: error.message }]
    throw error
  } finally {
    await removeFolder(temporary)
  }
}

async function withNpmHint(finding: PluginCheckFinding, folder: string, copy: string) {
  // The pattern skips a leading manifest pointer: "/icon ./assets/icon.svg is not in the package"
  // gives ./assets/icon.svg.
  const path = MISSING_PATH.exec(finding.message)?.[1]
  // The hint applies if the author has the file and the copy doesn't. A file missing from both is
  // simply missing.
  const isLeftOut = path && (await entryStatus(join(folder, path))) && !(await entryStatus(join(copy, path)))
  return isLeftOut ? { ...finding, message: finding.message + LEFT_OUT } : finding
}

/** Checks a package as it would be installed. */
export async function checkPlugin(root: string, options: PluginCheckOptions): Promise<PluginCheckFinding[]> {
  const result = await indexPluginPackage(root)
  const ignored = (result.ignored ?? []).map(({ path, message }): PluginCheckFinding => {
    return { level: 'warning', file: PLUGIN_MANIFEST_PATH, message: `${path} ${message}` }
  })
  // An issue with an empty path would start with a space, hence the trim.
  const errors = (result.ok ? [] : result.issues).map(({ path, message }): PluginCheckFinding => {
    return { level: 'error', message: `${path} ${message}`.trim() }
  })
  if (!result.ok) return [...errors, ...ignored]

  const { manifest } = result.entry
  const names = pluginDisplayNameIssues(result.entry).map(({ path, message }): PluginCheckFinding => {
    return { level: options.packing ? 'error' : 'warning', message: `${path} ${message}` }
  })
  const icon: PluginCheckFinding = {
    level: 'warning',
    file: PLUGIN_MANIFEST_PATH,
    message:
      'There is no icon, so the Plugins page shows the plugin\'s first letter: set "icon" to a square PNG, WebP or SVG in the package',
  }
  // The order here is the order of the report: manifest, npm, then pages.
  return [
    ...ignored,
    ...names,
    ...(manifest.icon ? [] : [icon]),
    ...(await npmFindings(root, result.entry, options)),
    ...(await pageFindings(root, manifest, options.components)),
  ]
}
