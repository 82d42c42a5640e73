/*
 * Defines the tools that install a plugin folder from the workspace and copy an installed plugin
 * into the project. Both leave the work to what is passed in and turn its result into text about
 * what happens next. Installing keeps a strict order: the folder's real location is checked, then
 * its problems are asked for, and only then is it installed. Consent is just reported here:
 * needsConsent picks the wording and grants nothing.
 */
import { realpath } from 'node:fs/promises'
import { resolve } from 'node:path'
import Type from 'typebox'
import { isInside } from '../../core/files/contained-path.ts'
import { defineTool, textResult } from '../tool-definition.ts'

/** What a plugin adds, by kind. */
export interface PluginAdditions {
  /**
   * A kind added to this interface shows up in the answer only once ADDITIONS has a row for it,
   * and the array's type doesn't demand one.
   */
  skills: number
  panels: number
  commands: number
  tools: number
  hooks: number
  mcpServers: number
  projectTypes: number
  modelProviders: number
  agents: number
}

export interface InstalledPlugin {
  id: string
  version: string
  /** In English. */
  displayName: string
  adds: PluginAdditions
  /** The plugin is on in every project that it suits. */
  everyProject: boolean
  /**
   * Read only when everyProject is true, since the other wording mentions approval anyway.
   */
  needsConsent: boolean
}

/**
 * The tool calls install only after problems has returned an empty list for the same folder.
 */
export interface PluginInstaller {
  /** What is wrong with a plugin folder, one sentence each. */
  problems(folder: string): Promise<string[]>
  /** Installs it as the person's own, and allows it nothing. */
  install(folder: string): Promise<InstalledPlugin>
}

/** In the order in which the agent reads them. */
const ADDITIONS: [keyof PluginAdditions, string][] = [
  ['skills', 'Skill'],
  ['panels', 'panel'],
  ['commands', 'command'],
  ['tools', 'tool'],
  ['hooks', 'hook'],
  ['mcpServers', 'MCP service'],
  ['projectTypes', 'project type'],
  ['modelProviders', 'model provider'],
  ['agents', 'agent'],
]

/**
 * An undefined installer still gives a tool, which then throws when it is called.
 */
export function installPlugin(workspace: string, installer: PluginInstaller | undefined) {
  return defineTool({
    name: 'install_plugin',
    label: 'Install Plugin',
    description:
      'Validate and install a Brivalto plugin directory from the current workspace. Use this after creating or updating a plugin with the plugin-creator skill.',
    parameters: Type.Object({
      path: Type.String({
        minLength: 1,
        description: 'Plugin directory relative to the current workspace',
      }),
    }),
    async execute(_callId, { path }, signal) {
      if (!installer) throw new Error('Plugin installation is not available')
      signal?.throwIfAborted()
      // Resolving links on both sides compares real locations: a link inside the workspace that
      // leads elsewhere is judged by its target, and a workspace reached through a link still
      // contains its own folders. resolve accepts "../x" and absolute paths, so the check has to
      // come after it. A path that doesn't exist rejects here.
      const [root, folder] = await Promise.all([realpath(workspace), realpath(resolve(workspace, path))])
      // The workspace itself is refused too: a path of "." makes folder equal to root.
      if (folder === root || !isInside(folder, root))
        throw new Error('Plugin directory must be inside the current workspace')
      // All problems go into one error, a line each, so the agent sees them together.
      const problems = await installer.problems(folder)
      if (problems.length > 0) throw new Error(problems.join('\n'))

      // Gets the resolved folder that was just checked, not the path as the agent wrote it.
      const installed = await installer.install(folder)
      const { id, version, displayName, adds } = installed
      return textResult(
        [
          `Created and installed ${displayName} (${id} ${version}).`,
          additionsText(adds),
          nextStep(installed),
          `Source: ${folder}`,
        ].join('\n'),
        { plugin: { id, displayName, sourcePath: folder } },
      )
    },
  })
}

function nextStep({ everyProject, needsConsent }: InstalledPlugin) {
  // Decides first, because a plugin that isn't on everywhere has to be turned on by the person
  // whether or not it needs consent.
  if (!everyProject)
    return "The person turns it on in a project's Plugins sheet, which also asks them to approve what it asks for."
  return needsConsent
    ? 'It applies by itself to every project it suits, once the person approves what it asks for on its page under Plugins.'
    : 'It applies by itself to every project it suits.'
}

function additionsText(adds: PluginAdditions) {
  // Kinds with a count of zero are dropped and the rest keep the order of ADDITIONS: 1 skill, 0
  // panels and 3 tools give "1 Skill · 3 tools". The plural is a bare s, so each word there has to
  // form it that way.
  const parts = ADDITIONS.filter(([kind]) => adds[kind] > 0).map(
    ([kind, word]) => `${adds[kind]} ${word}${adds[kind] === 1 ? '' : 's'}`,
  )
  // With no parts, join gives an empty string, which is falsy and lets the fallback through.
  return parts.join(' · ') || 'No components'
}

export interface PluginFork {
  /** The copy's folder, from the workspace. */
  path: string
  version: string
  /** In a project from elsewhere, a copy that asks for something waits for the person. */
  needsConsent: boolean
}

/** Copies an installed plugin into the project. */
export type ForkPlugin = (id: string) => Promise<PluginFork>

/**
 * Requires the function, unlike installPlugin, so the caller leaves the tool out when it has none.
 */
export function forkPlugin(fork: ForkPlugin) {
  return defineTool({
    name: 'fork_plugin',
    label: 'Copy Plugin to Project',
    description:
      "Copy an installed plugin into this project, at .brivalto/plugins/<publisher>/<name>/, to change it for this project only. In this project the copy replaces the installed plugin, with the same id, settings and data. Fork first, then edit the copy's files; never edit the installed plugin. Forking again replaces the copy with the installed version, and deleting the folder goes back to the installed plugin. project_guide with topic plugins gives the package layout.",
    parameters: Type.Object({
      id: Type.String({ minLength: 3, description: "The installed plugin's id, publisher/name" }),
    }),
    async execute(_callId, { id }, signal) {
      signal?.throwIfAborted()
      // fork gets no signal, so a cancel counts only before the copy begins.
      const { path, version, needsConsent } = await fork(id)
      // Starts with a space because it is appended directly after a full stop.
      const consent = needsConsent
        ? " This project came from elsewhere, so the copy runs only once the person allows it in the project's Plugins sheet."
        : ''
      // path must not end in a slash, since the text adds one after it in both places.
      return textResult(
        `Copied ${id} ${version} to ${path}/. In this project the copy replaces the installed plugin; edit its files there. Its manifest is ${path}/.brivalto-plugin/plugin.json.${consent}`,
        { plugin: { id, path, version } },
      )
    },
  })
}
