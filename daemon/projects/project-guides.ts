/** What the agent reads before it makes or changes something of this kind; nothing is written into the workspace. */
export const PROJECT_GUIDES = {
  plugins: `A project can carry plugins in \`.brivalto/plugins/<publisher>/<name>/\`, each a whole plugin package. In this project such a copy replaces the installed plugin with the same id; other projects keep the installed one.

To change an installed plugin for this project, call \`fork_plugin\` with its id and edit the copy's files. Never edit an installed plugin, and never rewrite a plugin from memory. Forking again replaces the copy with the installed version; deleting its folder goes back to the installed plugin. Settings, secrets and data are shared with the installed plugin. A copy's model providers, agents and app sessions are ignored. \`brivalto.json\` turns a copy off with the plugin's id mapped to \`false\` in \`plugins\`. Without a copy, an enabled plugin uses the current installation.

A plugin that only this project needs has the id \`project/\` followed by a name of lowercase letters, digits and hyphens, and lives in \`.brivalto/plugins/project/<name>/\`. A minimal manifest, \`.brivalto-plugin/plugin.json\`, with a panel and Skills:

\`\`\`json
{"id":"project/level-notes","version":"0.1.0","engines":{"brivalto-api":"^2.37.0"},"displayName":"Level notes","description":"Notes beside each level.","capabilities":{"project.files":"read"},"contributes":{"panels":[{"id":"main","title":"Level notes","area":"right","entry":"./ui/panel.html"}],"skills":"./skills/"}}
\`\`\`

Each Skill is a \`SKILL.md\` in its own folder under \`skills\`, with \`name\` and \`description\` front matter. A panel's area is right, left, center or bottom. Request only the capabilities that the page needs: \`project.files\` with "read" or "write", and the booleans \`composer\`, \`project.selection\`, \`project.history\` and \`project.usage\`; \`network\` lists the hosts that the page reaches.

The panel's page links the style sheet \`/_brivalto/plugin-ui.css\` and loads an external module script that imports \`connect\` from \`/_brivalto/plugin-ui.js\`; inline scripts are blocked. \`await connect()\` gives a host object. Its \`files\` reads and writes project files within the capabilities. Its \`request('net.fetch', { url, method, headers, body })\` reaches the listed hosts over HTTPS without cookies; redirects are returned, not followed, and the response's body is text.

A plugin in the project needs no icon and nothing to allow. Saved changes apply by themselves: the application reads the folder again and reloads the plugin's pages and native code. The project's Plugins sheet shows what loaded, and why a plugin there can't be used. A page's uncaught errors are in \`.brivalto/local/plugin-errors/<publisher>__<name>.log\`.

Panels in \`.brivalto/panels/\` no longer load. When asked, rewrite one as a project plugin: its page goes in \`ui\`, and the title, area and capabilities of its \`panel.json\` move to the manifest, with its network hosts as \`network\`.`,
} as const
