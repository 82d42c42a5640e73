import { realpath } from 'node:fs/promises'
import { isAbsolute, join, resolve } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'
import { sizeText } from '#shared/core/limit-text.ts'
import type { PluginDraftFile, DraftPluginSummary, DraftUpdate } from '#shared/plugins/builder/draft.ts'
import { DRAFT_PLAYGROUND } from '#shared/plugins/builder/plugin-setup.ts'
import { PERSONAL_PUBLISHER } from '#shared/plugins/plugin-id.ts'
import {
  PLUGIN_SKILL_CONTENT_MAX_BYTES,
  pluginDisplayNameIssues,
  type PluginIndexEntry,
  type PluginPackageResult,
} from '#shared/plugins/plugin-package.ts'
import { FileTooLargeError, NotAFileError, readFileBounded } from '../../../core/files/bounded-read.ts'
import { isInside } from '../../../core/files/contained-path.ts'
import { Threads } from '../../../core/threads.ts'
import { readPluginIconAsset } from '../../packages/plugin-icons.ts'
import { capabilityGrants, missingGrants } from '../../runtime/store/grant-strings.ts'
import { publisherOf } from '../../runtime/store/installation.ts'
import type { DraftFiles } from './draft-files.ts'
import { summarizeDraft } from './draft-summary.ts'
import type { DraftWork } from './draft-thread.ts'

const threads = new Threads<DraftWork>(new URL('draft-thread.ts', import.meta.url), { requestsEach: 4 })

export interface PluginDraft extends Partial<Pick<DraftFiles, 'revision' | 'hashes'>> {
  files: PluginDraftFile[]
  /** What stops an install, a sentence each. */
  errors: string[]
  installedRevision?: string
  /** This and `entry` are present only without errors. */
  plugin?: DraftPluginSummary
  entry?: PluginIndexEntry
}

/** Judges a package that is being written. A bad one never throws: what is wrong with it is in `errors`. */
export async function inspectPluginDraft(root: string, installedRevision?: string): Promise<PluginDraft> {
  const draft: PluginDraft = { files: [], errors: [], ...(installedRevision && { installedRevision }) }
  try {
    const { checked, ...files } = await threads.run('inspect', resolve(root))
    Object.assign(draft, files)
    draft.errors.push(...issuesOf(checked))
    if (draft.errors.length > 0 || !checked.ok) return draft
    const { entry } = checked
    const { icon } = entry.manifest
    if (icon) await readPluginIconAsset(root, { type: 'asset', path: icon })
    return { ...draft, entry, plugin: summarizeDraft(entry) }
  } catch (error) {
    draft.errors.push(errorMessage(error))
    return draft
  }
}

/** A draft is written for this version, so what the version would leave aside is an error too. */
function issuesOf(checked: PluginPackageResult): string[] {
  const found = checked.ok ? pluginDisplayNameIssues(checked.entry) : checked.issues
  const issues = [...found, ...(checked.ignored ?? [])].map(({ path, message }) =>
    `${path} ${message}`.trim(),
  )
  if (issues.length > 0 || !checked.ok) return issues
  const { id } = checked.entry
  return publisherOf(id) === PERSONAL_PUBLISHER ? [] : [`The plugin's id must be personal/<name>, not ${id}`]
}

/** Throws a sentence when the folder can't be a package. */
export function inspectPluginFiles(root: string): Promise<DraftFiles> {
  return threads.run('files', resolve(root))
}

/** What installing the draft would change in the installed version. */
export function draftUpdate(
  draft: DraftPluginSummary,
  installed: PluginIndexEntry,
  hashes?: Record<'draft' | 'installed', Record<string, string>>,
): DraftUpdate {
  const asked = capabilityGrants(installed.manifest)
  return {
    version: { from: installed.version, to: draft.version },
    asks: {
      added: missingGrants(draft.asks, asked),
      removed: asked.filter((grant) => !draft.asks.includes(grant)),
    },
    ...(hashes && { files: changedFiles(hashes) }),
  }
}

function changedFiles({ draft, installed }: Record<'draft' | 'installed', Record<string, string>>) {
  const [after, before] = [new Map(Object.entries(draft)), new Map(Object.entries(installed))]
  return {
    added: [...after.keys()].filter((path) => !before.has(path)).sort(),
    removed: [...before.keys()].filter((path) => !after.has(path)).sort(),
    changed: [...after.keys()]
      .filter((path) => before.has(path) && before.get(path) !== after.get(path))
      .sort(),
  }
}

/** The real path of a folder or file that the agent named. Fails with ENOENT when it is gone, such as after an undo. */
export async function pluginDraftPath(workspace: string, requested: string): Promise<string> {
  const [root, path] = await Promise.all([realpath(workspace), realpath(resolve(workspace, requested))])
  if (!isInside(path, root)) throw new Error("Plugin draft must be inside this builder's workspace")
  return path
}

/**
 * The folder that a draft's panels and code get as their project; `undefined` for a draft that lies in it or around it,
 * since trying the draft must never change its own files.
 */
export async function draftPlayground(workspace: string, root: string): Promise<string | undefined> {
  const playground = join(await realpath(workspace), DRAFT_PLAYGROUND)
  return isInside(root, playground) || isInside(playground, root) ? undefined : playground
}

export function needsPlayground({ manifest: { contributes, entrypoints } }: PluginIndexEntry): boolean {
  return Boolean(contributes?.panels?.length || entrypoints?.native)
}

export async function readPluginDraftFile(root: string, requested: string) {
  if (!requested || isAbsolute(requested)) throw new Error('Choose a file in the plugin draft')
  const path = await pluginDraftPath(root, requested)
  const bytes = await readFileBounded(path, PLUGIN_SKILL_CONTENT_MAX_BYTES).catch((cause: unknown) => {
    const isFolder = (cause as NodeJS.ErrnoException).code === 'EISDIR'
    if (!isFolder && !(cause instanceof FileTooLargeError || cause instanceof NotAFileError)) throw cause
    throw new Error(`Preview supports files up to ${sizeText(PLUGIN_SKILL_CONTENT_MAX_BYTES)}`, { cause })
  })
  if (bytes.includes(0)) throw new Error('This file cannot be previewed as text')
  return { path: requested, content: bytes.toString() }
}
