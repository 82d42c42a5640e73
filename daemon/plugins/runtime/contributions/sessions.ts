/*
 * Collects skills and instruction texts from plugins, and asks the plugin behind a project's type
 * whether the project can take a prompt. `skillRegistrations` works on the entries it is handed,
 * while the other two look up a folder's plugins themselves. They treat failure in opposite ways:
 * `instructions` throws when the folder can't be resolved, and `projectReady` takes a failed
 * command as ready.
 */
import { join } from 'node:path'
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import { asRecord } from '#shared/core/record.ts'
import { textStart } from '#shared/core/text-start.ts'
import { localizePluginString, type PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { projectTypePlugin } from '#shared/projects/project-file.ts'
import type { SkillRegistration } from '../../../agent/built-in-session/skill-catalog.ts'
import type { PluginServices } from '../plugin-services.ts'
import { activeEntries } from '../project/resolve.ts'
import { publisherOf } from '../store/installation.ts'
import { displayNameOf } from './views.ts'

// What plugins give an agent's session besides tools.

const READY_TIMEOUT_MS = 20_000
const READY_MESSAGE_MAX_CHARS = 500

/**
 * Skill paths are relative to the package, so they are joined to its root. Names are in English
 * because no locale is passed in.
 */
export function skillRegistrations(entries: readonly PluginIndexEntry[]): SkillRegistration[] {
  return entries.flatMap((entry) =>
    entry.skills.map(({ path }) => ({
      path: join(entry.root, path),
      pluginDisplayName: displayNameOf(entry, 'en'),
      marketplaceDisplayName: publisherOf(entry.id),
    })),
  )
}

/** Exactly as the manifests write them. Fails rather than let an agent work without them. */
export async function instructions(services: PluginServices, folder: string) {
  const resolved = await services.resolve(folder)
  if (!resolved.ok) throw new Error("Cannot read the project's plugin instructions")
  return activeEntries(resolved).flatMap(({ id, manifest }) => {
    const text = manifest.contributes?.instructions
    return text ? [{ plugin: id, text }] : []
  })
}

export type ProjectReadiness = { ready: true } | { ready: false; panel: string; message?: string }

/** Only a plain "not ready" holds a prompt back: a plugin that is off, missing or failing never locks its project. */
export async function projectReady(
  services: PluginServices,
  { folder, type }: { folder: string; type: string },
  locale: InterfaceLocale,
): Promise<ProjectReadiness> {
  const owner = projectTypePlugin(type)
  const entry = owner ? (await services.active(folder)).find(({ id }) => id === owner) : undefined
  // Manifests declare the bare id, while `type` is qualified: `game` declared by `acme/engine`
  // matches `acme/engine:game`.
  const check = entry?.manifest.contributes?.projectTypes?.find(({ id }) => `${owner}:${id}` === type)?.ready
  if (!entry || !check) return { ready: true }

  const call = { folder, version: entry.version, timeoutMs: READY_TIMEOUT_MS }
  // A rejected command becomes `undefined`, which ends up as ready below.
  const answer = await services.native.runCommand(`${owner}:${check.command}`, call).catch(() => undefined)
  const { ready, message } = asRecord(answer)
  // The comparison is strict, so an answer with `ready` absent, `null` or `0` also lets the prompt
  // through.
  if (ready !== false) return { ready: true }
  // A message that isn't a string, or is only whitespace, is left out; the panel is still named.
  const text = typeof message === 'string' && message.trim() && localizePluginString(entry, message, locale)
  return {
    ready,
    panel: `${owner}:${check.panel}`,
    ...(text && { message: textStart(text, READY_MESSAGE_MAX_CHARS) }),
  }
}
