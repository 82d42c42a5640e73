/*
 * Builds the rows of a project's plugin sheet from two sources: the states that resolving the
 * project yields, and the newest installed versions that are runnable and suit it. Both go through
 * the same row builder, which chooses between the person's grants and those of the project's
 * copies. The merged rows are sorted together at the end.
 */
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import { definedOnly } from '#shared/core/record.ts'
import { pluginAppOnly } from '#shared/plugins/manifest/index.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import type { ProjectPlugin } from '#shared/plugins/plugin-views.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { identity } from '../contributions/views.ts'
import type { PluginServices } from '../plugin-services.ts'
import {
  isRunnable,
  newestVersions,
  ownerFirst,
  projectPluginSuits,
  type ProjectPluginState,
} from '../project/resolve.ts'
import { capabilityGrants } from '../store/grant-strings.ts'

/** A project's Plugins sheet: every plugin that it asks for or carries, and every installed one that suits it. */
export async function projectSheet(
  services: PluginServices,
  project: ProjectRecord,
  locale: InterfaceLocale,
): Promise<ProjectPlugin[]> {
  const { index, grants } = services
  await services.ready()
  // A project that can't be resolved still gets a sheet: there are no states then and no project
  // type, so only installed plugins are offered.
  const resolved = await services.resolve(project.workspacePath).catch(() => undefined)
  const { plugins: states = [], file } = resolved?.ok ? resolved : {}
  const copyGrants = await services.copies.grants(project.workspacePath)

  // `entry` is missing when a state has no package behind it; `state` is missing for an offered
  // plugin.
  const row = (
    id: string,
    entry: PluginIndexEntry | undefined,
    state?: ProjectPluginState,
  ): ProjectPlugin => {
    const installed = index.get(id)
    // An invalid state counts as a copy even when it has no entry to tell its source.
    const isCopy = state?.status === 'invalid' || entry?.source === 'project'
    // A plugin that is off reads like one that was never asked for: it has no status and no used
    // version.
    const status = state?.status === 'off' ? undefined : state?.status
    // A copy is measured against the grants for copies in this folder, so allowing the installed
    // package doesn't settle it.
    const missing = entry && (isCopy ? copyGrants : grants)?.missing(entry)
    const skills = status === 'active' ? entry?.skills.map(({ name }) => name) : undefined
    // Without an entry, the id stands in for the name. The copy's keys come after identity so that
    // they clear the icon it set.
    return definedOnly({
      ...(entry ? identity(entry, locale) : { id, displayName: id, description: '' }),
      // The icon route serves only installed packages.
      ...(isCopy && { copy: true, icon: undefined, iconRevision: undefined }),
      version: entry?.version ?? '',
      status,
      used: status === undefined || status === 'invalid' ? undefined : state?.version,
      issues: state?.issues,
      detected: state?.detected,
      startsGame: (entry && startsGame(entry)) || undefined,
      providesType: state?.providesType ?? false,
      everyProject: !isCopy && services.onInEveryProject(id),
      canCopy: installed !== undefined && !pluginAppOnly(installed.manifest),
      capabilities: entry ? capabilityGrants(entry.manifest) : [],
      consented: !missing?.length,
      skills: skills?.length ? skills : undefined,
    })
  }

  // A plugin with a state, even one that is off, is left out here, so no id is both resolved and
  // offered.
  const offered = newestVersions(index)
    .filter(({ id }) => !states.some((state) => state.id === id))
    .filter((entry) => isRunnable(grants, entry) && projectPluginSuits(entry, project, file?.type))
  return [
    ...states.map((state) => row(state.id, state.entry, state)),
    ...offered.map((entry) => row(entry.id, entry)),
  ].sort(ownerFirst)
}

/**
 * True when at least one command sits in the 'game.start' slot; undefined when the manifest has no
 * commands.
 */
function startsGame({ manifest }: PluginIndexEntry) {
  return manifest.contributes?.commands?.some(({ slots }) => slots?.some(({ slot }) => slot === 'game.start'))
}
