/*
 * Builds a plugin folder from a repository of Skills and returns its index entry, the new path of
 * each Skill and the notes gathered on the way. packageSkills resolves both folders, lets
 * copySkills fill "skills", then adds the icon, the manifest and the English texts, and has
 * indexPluginPackage check the result last, when all files are there. The manifest holds
 * placeholders such as "%example.1%" whose texts stand in "locales/en.json", so skillsManifest and
 * englishTexts must agree on keys and numbers; both take the examples from examplesOf.
 */
import { copyFile, mkdir, realpath, writeFile } from 'node:fs/promises'
import { basename, dirname, extname, join, relative, resolve, sep } from 'node:path'
import { PLUGIN_MANIFEST_SCHEMA_URL, type PluginCategory } from '#shared/plugins/manifest/index.ts'
import type { PluginManifest } from '#shared/plugins/manifest/schema.ts'
import { PLUGIN_MANIFEST_PATH, type PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { isInside } from '../../../core/files/contained-path.ts'
import { isMissing } from '../../../core/files/if-missing.ts'
import { entryStatus } from '../../../core/files/real-folder.ts'
import { removeFolder } from '../../../core/files/remove-folder.ts'
import { indexPluginPackage } from '../../packages/index.ts'
import { firstIssues } from '../../runtime/store/package-folders.ts'
import { copySkills, type CopiedSkills } from './copy-skills.ts'
import { packagePath, PluginConversionError } from './package-paths.ts'

const MAX_EXAMPLES = 5

/** The manifest of a repository of Skills, as far as it is used. */
export interface SkillsSource {
  root: string
  manifest: {
    name: string
    description: string
    version?: string
    /** A path or a list of paths. */
    skills?: unknown
    interface?: {
      displayName?: string
      shortDescription?: string
      longDescription?: string
      defaultPrompt?: string[]
      icon?: { type: string; path?: string }
      beta?: boolean
      projectTypes?: string[]
    }
  }
}

interface Options {
  id: string
  categories?: PluginCategory[]
}

/** Writes a plugin with the Skills of a repository into the new folder `target`, and checks it. */
export async function packageSkills(
  source: SkillsSource,
  target: string,
  options: Options,
): Promise<CopiedSkills & { entry: PluginIndexEntry }> {
  const { manifest } = source
  const [root, output] = await realFolders(source.root, target)
  // Accepts a single path, a list or nothing: ['skills', 7] leaves ['skills'], and an absent value
  // leaves an empty list.
  const declared = [manifest.skills].flat().filter((path) => typeof path === 'string')
  if (declared.length === 0) throw new PluginConversionError(`${manifest.name} has no Skills to convert`)

  // Without the recursive option this fails on an existing folder, so the removal below only meets
  // a folder made by this call.
  await mkdir(output)
  const { skills, notes } = await copySkills(root, declared, join(output, 'skills'), {
    label: manifest.name,
    description: manifest.description,
  }).catch(async (error: unknown) => {
    await removeFolder(output)
    throw error
  })
  // Must follow the copying of the Skills, since copyIcon looks for a file of theirs in the icon's
  // place.
  const icon = await copyIcon(root, output, manifest.interface?.icon)
  if (icon?.note) notes.push(icon.note)
  await writeJson(join(output, PLUGIN_MANIFEST_PATH), skillsManifest(manifest, options, icon?.path))
  await writeJson(join(output, 'locales/en.json'), englishTexts(manifest))

  const result = await indexPluginPackage(output)
  if (!result.ok)
    throw new PluginConversionError(`The converted package isn't valid: ${firstIssues(result.issues)}`)
  // Maps each source path to its place in the plugin: a Skill named foo-bar is at
  // "skills/foo-bar/SKILL.md".
  const paths = Object.entries(skills).map(([path, name]) => [path, `skills/${name}/SKILL.md`])
  return { entry: result.entry, skills: Object.fromEntries(paths), notes }
}

async function realFolders(root: string, target: string) {
  const real = (folder: string) =>
    realpath(folder).catch((error) => {
      if (isMissing(error)) throw new PluginConversionError(`${folder} doesn't exist`)
      throw error
    })
  const source = await real(root)
  // The target needn't exist yet, and realpath would fail on it, so its parent is resolved and the
  // last name added again.
  const output = join(await real(dirname(resolve(target))), basename(target))
  // Compares real paths, since a symbolic link could hide that one folder lies in the other.
  if (isInside(output, source) || isInside(source, output))
    throw new PluginConversionError("The converted package can't be written inside the package it comes from")
  return [source, output] as const
}

/** The icon keeps its place, unless a Skill's file has it. */
async function copyIcon(
  root: string,
  output: string,
  icon: { type: string; path?: string } | undefined,
): Promise<{ path?: string; note?: string } | undefined> {
  // An icon of another type is passed over without a note; one that is named but can't be used
  // gets a note, and the conversion goes on.
  if (icon?.type !== 'asset' || icon.path === undefined) return undefined
  const full = await packagePath(root, icon.path).catch((error) => {
    if (error instanceof PluginConversionError) return undefined
    throw error
  })
  if (!full || !(await entryStatus(full))?.isFile()) return { note: `The icon ${icon.path} is missing` }

  // Also straightens the path: "./art/../art/icon.svg" becomes "art/icon.svg".
  const own = relative(root, full).replaceAll(sep, '/')
  // If a Skill's copied file already is at "skills/a/logo.png", an icon from there becomes
  // "icon.png" at the top of the plugin.
  const path = (await entryStatus(join(output, own))) ? `icon${extname(own)}` : own
  await mkdir(dirname(join(output, path)), { recursive: true })
  await copyFile(full, join(output, path))
  return { path }
}

function skillsManifest(
  { version = '0.0.0', interface: shown = {} }: SkillsSource['manifest'],
  { id, categories = [] }: Options,
  icon: string | undefined,
): PluginManifest {
  const { longDescription, beta, projectTypes = [] } = shown
  // Numbers start at 1, as do the keys in englishTexts.
  const examples = examplesOf(shown).map((_, index) => `%example.${index + 1}%`)
  // Spreading a falsy value adds no key, so what the source doesn't give is left out of the
  // manifest.
  return {
    $schema: PLUGIN_MANIFEST_SCHEMA_URL,
    id,
    version,
    engines: { 'brivalto-api': '^2.0.0' },
    displayName: '%displayName%',
    description: '%description%',
    ...(longDescription && { longDescription: '%longDescription%' }),
    ...(examples.length > 0 && { examples }),
    ...(beta && { beta }),
    ...(icon && { icon: `./${icon}` }),
    ...(categories.length > 0 && { categories }),
    ...(projectTypes.length > 0 && { appliesTo: projectTypes }),
    contributes: { skills: './skills/' },
  }
}

function englishTexts({ name, description, interface: shown = {} }: SkillsSource['manifest']) {
  // The interface's texts come first; the manifest's name and description fill in only where they
  // are absent.
  return {
    displayName: shown.displayName ?? name,
    description: shown.shortDescription ?? description,
    ...(shown.longDescription && { longDescription: shown.longDescription }),
    ...Object.fromEntries(examplesOf(shown).map((text, index) => [`example.${index + 1}`, text])),
  }
}

function examplesOf({ defaultPrompt = [] }: NonNullable<SkillsSource['manifest']['interface']>) {
  return defaultPrompt.slice(0, MAX_EXAMPLES)
}

async function writeJson(path: string, value: object) {
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, `${JSON.stringify(value, null, 2)}\n`)
}
