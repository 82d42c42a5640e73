/*
 * Supplies a ready-made test package and a way to talk to the assistant of its panel.
 * `panelPlugin` only describes the package; it still has to be written and installed.
 * `askAssistant` expects a running service that knows the project, and its path and panel id match
 * the default id "acme/kit" and the panel "main".
 */
import type { PluginAssistantLine } from '#shared/plugins/pages/plugin-assistant.ts'
import type { TestService } from '../support/test-service.ts'
import type { TestPlugin } from './plugin-folders.ts'

export const MAIN_PANEL = { id: 'main', title: 'Main', area: 'right', entry: './ui/main.html' }
export const PAINT_TOOL = { name: 'paint', description: 'Paints.', input: './input.json' }

/** "acme/kit" with a panel, and a tool "paint" whose native code writes its `colour` to "paint.txt". */
export function panelPlugin(
  manifest: { contributes?: object; [field: string]: unknown } = {},
  activation = '',
): TestPlugin {
  // `contributes` comes after the spread manifest and is merged one level deep. Passing `{
  // contributes: { hooks: [] } }` keeps the default panel and tool, while passing `tools` replaces
  // the whole list.
  return {
    manifest: {
      icon: './icon.svg',
      ...manifest,
      contributes: { panels: [MAIN_PANEL], tools: [PAINT_TOOL], ...manifest.contributes },
    },
    native: `import fs from 'node:fs'
      export function activate(context) {
        context.registerTool('paint', ({ colour }) => {
          fs.writeFileSync(context.project.folder + '/paint.txt', colour)
          return 'Painted ' + colour
        })
        ${activation}
      }`,
    files: {
      'icon.svg': '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1"/>',
      'ui/main.html': '<!doctype html><title>Main</title>',
      'input.json': { type: 'object', properties: { colour: { type: 'string' } } },
    },
  }
}

/** Runs the main panel's assistant to its end. */
export async function askAssistant(service: TestService, projectId: string, request: object) {
  const response = await service.request(`/projects/${projectId}/plugin-assistant/acme/kit`, {
    body: { panel: 'main', ...request },
  })
  // The answer is one JSON value per line. The final newline is trimmed first, since an empty last
  // line would make `JSON.parse` throw.
  const lines = (await response.text()).trimEnd().split('\n')
  return lines.map((line) => JSON.parse(line) as PluginAssistantLine)
}
