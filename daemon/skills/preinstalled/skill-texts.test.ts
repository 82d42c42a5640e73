/*
 * Holds the texts of the Skills against the code, so that renaming a tool or moving a reference
 * file fails here. Tool definitions are built with empty services to collect their names, then the
 * Markdown files of each Skill are searched for tool names and links.
 */
import { glob, readFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { parseSkillMetadata } from '#shared/skills/skill-metadata.ts'
import { createCanvasTools } from '../../canvas/agent-tools/index.ts'
import { catalogDefinition } from '../../game/playtest-tools/definition.ts'
import { publicTools } from '../../mcp/outside-agents/tool-catalogue.ts'
import { createAgentTools, type AgentToolServices } from '../../tools/agent-tools/index.ts'
import type { ToolDefinition } from '../../tools/tool-definition.ts'

const root = join(import.meta.dirname, '../../..')
const project = { id: 'p', type: 'web-game', workspacePath: '/' } as ProjectRecord

/** Every tool that an agent can have. Listing them uses none of their services. */
function agentTools(): ToolDefinition[] {
  const none = {} as never
  // Just the name matters to these tests, so the remaining fields are borrowed from another tool.
  const named = (name: string) => ({ ...catalogDefinition(), name, label: name, execute: none })
  const services: Required<AgentToolServices> = {
    media: none,
    askQuestionnaire: none,
    searchWeb: none,
    plugins: none,
    forkPlugin: none,
    assets: { search: none, add: async () => '' },
    gameSdk: none,
    multiplayer: none,
    canvasTools: createCanvasTools(project, none),
    panelScreenshots: none,
    browserUse: named('browser_use'),
    gameUse: named('game_use'),
  }
  return createAgentTools(project, services)
}

test.each([
  { folder: 'resources/skills/*', tools: () => agentTools() },
  { folder: 'integrations/skills', tools: () => publicTools(agentTools()) },
])('$folder names only tools and files that exist', async ({ folder, tools }) => {
  const names = new Set(tools().map(({ name }) => name))
  const skills = await Array.fromAsync(glob(`${folder}/*/SKILL.md`, { cwd: root }))
  // A pattern that matches no folder would otherwise pass without checking anything.
  expect(skills.length).toBeGreaterThan(0)
  for (const path of skills) {
    const skill = dirname(path)
    const { name, description = '' } = parseSkillMetadata(await readFile(join(root, path), 'utf8'))
    expect([name, description.length > 0 && description.length <= 1024]).toEqual([basename(skill), true])
    for await (const file of glob(`${skill}/**/*.md`, { cwd: root })) {
      const text = await readFile(join(root, file), 'utf8')
      // Finds words in backticks with at least one underscore: `game_use` is checked, a single
      // word such as `canvas` isn't. Any other snake_case word in backticks therefore fails the
      // test unless a tool has that name.
      const unknown = Array.from(text.matchAll(/`([a-z0-9]+(?:_[a-z0-9]+)+)`/g), ([, tool]) => tool!)
      expect(unknown.filter((tool) => !names.has(tool), file)).toEqual([])
      // Links count from the Skill's own folder, even when the file that holds them lies deeper.
      for (const [, link = ''] of text.matchAll(/\]\((references\/[^)]+)\)/g))
        await expect(readFile(join(root, skill, link)), link).resolves.toBeDefined()
    }
  }
})
