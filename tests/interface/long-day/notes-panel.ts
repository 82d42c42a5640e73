import { PLUGIN_MANIFEST_PATH } from '#shared/plugins/plugin-package.ts'
import { pluginManifest } from '../../plugins/plugin-folders.ts'
import type { ScriptedStep } from '../../support/scripted-model-server.ts'
import { ICON } from '../plugins/notes-plugin.ts'

const FILES = {
  [PLUGIN_MANIFEST_PATH]: JSON.stringify(
    pluginManifest({
      id: 'personal/star-notes',
      displayName: 'Star notes',
      description: 'Keeps ideas beside the game.',
      icon: './icon.svg',
      capabilities: { 'project.files': 'write' },
      contributes: {
        panels: [{ id: 'notes', title: 'Star notes', area: 'center', entry: './ui/notes.html' }],
      },
    }),
  ),
  'icon.svg': ICON,
  'ui/notes.html': `<!doctype html>
<html lang="en">
  <title>Star notes</title>
  <link rel="stylesheet" href="/_brivalto/plugin-ui.css">
  <script type="module" src="/_brivalto/ui/1/index.js"></script>
  <script type="module" src="./notes.js"></script>
  <brv-page heading="Star notes" description="Ideas for the next level.">
    <brv-stack>
      <textarea aria-label="Idea" rows="4"></textarea>
      <div><brv-button>Keep it</brv-button></div>
      <output></output>
    </brv-stack>
  </brv-page>
</html>`,
  'ui/notes.js': `import { connect } from '/_brivalto/plugin-ui.js'
const host = await connect()
document.querySelector('brv-button').addEventListener('click', async () => {
  await host.files.write('ideas.txt', document.querySelector('textarea').value)
  document.querySelector('output').value = 'Kept in ideas.txt'
})`,
}

/** The Plugin Builder's agent writes the plugin and hands it over. */
export const MAKE_NOTES_PANEL: ScriptedStep[] = [
  {
    calls: Object.entries(FILES).map(([path, content]) => ({
      name: 'write',
      args: { path: `star-notes/${path}`, content },
    })),
  },
  { calls: [{ name: 'plugin_manage', args: { action: 'prepare', input: { path: 'star-notes' } } }] },
  { text: 'Write your ideas on the right.' },
]
