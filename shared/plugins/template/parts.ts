/*
 * Describes the optional pieces that a new plugin can start with, each as starter files plus the
 * manifest entries, capabilities, commands and strings that go with them. `templateParts` picks
 * the chosen pieces and calls one builder for each through `PARTS`; the builders share no state
 * and write nothing to disk. Ids and paths in a piece's manifest entries often appear again in its
 * files, so a rename has to be made in both.
 */
import type { ManifestCommand, PluginContributes } from '../manifest/contributions-schema.ts'
import type { PluginCapabilities } from '../manifest/schema.ts'

/** What a new plugin can begin with, in the order of its files. */
export const PLUGIN_TEMPLATE_PARTS = ['skills', 'panel', 'native', 'mcp', 'projectType'] as const
export type PluginTemplatePart = (typeof PLUGIN_TEMPLATE_PARTS)[number]

export interface PluginTemplateOptions {
  /** The author's GitHub name, in lowercase. */
  publisher: string
  /** Also the name of the plugin's folder and of its npm package. */
  name: string
  displayName: string
  /** One sentence. */
  description: string
  /**
   * Order and duplicates don't matter; absent means no parts.
   */
  parts?: readonly PluginTemplatePart[]
}

/** What one part adds to the package. `strings` are the texts that its manifest entries name. */
interface TemplatePart {
  /**
   * Keys are paths in the package without "./", while the manifest entries name the same files
   * with it.
   */
  files: Record<string, string>
  /**
   * Merged by top-level key with the other parts' entries, so each part needs keys of its own.
   */
  contributes: PluginContributes
  commands?: ManifestCommand[]
  capabilities?: PluginCapabilities
  /**
   * Keys are written without percent signs: the manifest's "%panel.title%" goes with
   * "panel.title".
   */
  strings?: Record<string, string>
}

/**
 * Has to name the file that `nativePart` adds as "native/index.mjs".
 */
export const NATIVE_ENTRY = './native/index.mjs'

const PARTS: Record<PluginTemplatePart, (options: PluginTemplateOptions) => TemplatePart> = {
  skills: skillsPart,
  panel: panelPart,
  native: nativePart,
  mcp: mcpPart,
  projectType: projectTypePart,
}

export function templateParts(options: PluginTemplateOptions): TemplatePart[] {
  // Filters the fixed list rather than the person's choice, so ['mcp', 'skills'] gives skills
  // first, then mcp.
  return PLUGIN_TEMPLATE_PARTS.filter((part) => options.parts?.includes(part)).map((part) =>
    PARTS[part](options),
  )
}

function skillsPart({ name, displayName }: PluginTemplateOptions): TemplatePart {
  return {
    contributes: { skills: './skills/' },
    files: {
      [`skills/${name}/SKILL.md`]: `---
name: ${yamlString(name)}
description: Say in one or two sentences what this Skill does and when the agent should use it.
---

# ${displayName}

Write the steps that the agent wouldn't work out by itself. Keep long details in files beside this one, and say here when to read each of them.
`,
    },
  }
}

/** A name such as 2048 would be read as a number. */
function yamlString(name: string) {
  // A leading digit is enough for quotes, but the words have to match whole: "3d-tools" and "null"
  // are quoted, "nullable" isn't.
  return /^\d|^(?:true|false|null)$/.test(name) ? `"${name}"` : name
}

function panelPart({ displayName, description, parts = [] }: PluginTemplateOptions): TemplatePart {
  // Escaped once for both the page's text and its attributes. `strings` takes the raw name, since
  // it ends up in JSON and not in HTML.
  const [heading, summary] = [escapeHtml(displayName), escapeHtml(description)]
  // Added only when the native part is chosen too, because `nativePart` declares the "hello"
  // command that it runs. It begins with a line break so that a page without it has no blank line.
  const button = `
        <brv-command-button variant="primary" command="hello">Say hello</brv-command-button>`
  // The panel's id "main" is what the "open" command's `openPanel` names, and the script finds its
  // paragraph by the id "project". Backticks and "${" in the script are escaped so that they reach
  // the file instead of being filled in here.
  return {
    contributes: {
      panels: [
        {
          id: 'main',
          title: '%panel.title%',
          icon: './assets/icon.svg',
          area: 'right',
          entry: './panel/index.html',
        },
      ],
    },
    commands: [
      {
        id: 'open',
        title: '%command.open%',
        run: { openPanel: 'main' },
        slots: [{ slot: 'project.menu' }],
      },
    ],
    strings: { 'panel.title': displayName, 'command.open': `Open ${displayName}` },
    files: {
      'panel/index.html': `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width" />
    <title>${heading}</title>
    <link rel="stylesheet" href="/_brivalto/plugin-ui.css" />
    <script type="module" src="/_brivalto/ui/1/index.js"></script>
    <script type="module" src="./main.js"></script>
  </head>
  <body>
    <brv-page heading="${heading}" description="${summary}">
      <brv-section heading="Project">
        <p id="project">Connecting…</p>${parts.includes('native') ? button : ''}
      </brv-section>
    </brv-page>
  </body>
</html>
`,
      'panel/main.js': `// The page components connect by themselves. A page can't load scripts from other sites.
import { connect } from '/_brivalto/plugin-ui.js'

const host = await connect()
const { name, type } = await host.project.info()
document.querySelector('#project').textContent = \`\${name} (\${type})\`
`,
    },
  }
}

function nativePart({ displayName }: PluginTemplateOptions): TemplatePart {
  // The tool and the command are both called "hello" but are registered separately: the manifest's
  // tool goes with `registerTool`, `run.native` with `registerCommand`. `capabilities.native` also
  // makes `pluginPackageFiles` add the native entry point.
  return {
    capabilities: { native: true },
    contributes: {
      tools: [
        {
          name: 'hello',
          description: `Says hello from ${displayName}. Replace it with what the plugin does.`,
          input: './tools/hello.input.json',
        },
      ],
    },
    commands: [{ id: 'hello', title: '%command.hello%', run: { native: 'hello', changesFiles: false } }],
    strings: { 'command.hello': 'Say hello' },
    files: {
      'tools/hello.input.json': `{
  "type": "object",
  "properties": {
    "name": {
      "type": "string",
      "description": "Who to greet"
    }
  },
  "additionalProperties": false
}
`,
      'native/index.mjs': `// Runs in Brivalto's extension host, one process per project. Only the tools and commands that the manifest
// declares can be registered.
export function activate(context) {
  const folder = context.project?.folder ?? 'Brivalto'

  context.registerTool('hello', ({ name = 'there' }, call) => {
    call.progress('Saying hello…')
    return \`Hello, \${name}, from \${folder}\`
  })

  context.registerCommand('hello', () => \`Hello from \${folder}\`)
}
`,
    },
  }
}

function mcpPart({ displayName }: PluginTemplateOptions): TemplatePart {
  // The name "echo" has to agree in the manifest, in the script's `tools` and in `answer`.
  // Standard output carries the replies, so other output there would break the protocol. An
  // unknown method throws with code -32601, which `reply` turns into an error answer; an error
  // without a code gets -32603. In the script, `tools` has to stay above the loop, which awaits
  // lines until the input ends, while the functions below it are hoisted.
  return {
    capabilities: { processes: ['node'] },
    contributes: {
      mcpServers: [
        {
          id: 'server',
          title: '%mcp.title%',
          command: 'node',
          args: ['./mcp/server.mjs'],
          tools: ['echo'],
        },
      ],
    },
    strings: { 'mcp.title': displayName },
    files: {
      'mcp/server.mjs': `// Brivalto starts this server when an agent first needs one of its tools, and shows agents only the tools that the
// manifest names. Messages are JSON-RPC 2.0, one on each line of standard input and output.
import { createInterface } from 'node:readline'

const tools = [
  {
    name: 'echo',
    description: 'Gives back the text that it was given. Replace it with what the plugin does.',
    inputSchema: { type: 'object', properties: { text: { type: 'string' } }, required: ['text'] },
  },
]

for await (const line of createInterface({ input: process.stdin })) {
  if (!line.trim()) continue
  const { id, method, params = {} } = JSON.parse(line)
  if (id === undefined) continue // a notification
  console.log(JSON.stringify({ jsonrpc: '2.0', id, ...reply(method, params) }))
}

function reply(method, params) {
  try {
    return { result: answer(method, params) }
  } catch ({ code = -32603, message }) {
    return { error: { code, message } }
  }
}

function answer(method, params) {
  if (method === 'initialize') {
    return {
      protocolVersion: params.protocolVersion ?? '2025-06-18',
      capabilities: { tools: {} },
      serverInfo: { name: 'server', version: '0.1.0' },
    }
  }
  if (method === 'tools/list') return { tools }
  if (method === 'tools/call' && params.name === 'echo') {
    return { content: [{ type: 'text', text: String(params.arguments?.text ?? '') }] }
  }
  throw Object.assign(new Error(\`Unknown method \${method}\`), { code: -32601 })
}
`,
    },
  }
}

function projectTypePart({ displayName, description }: PluginTemplateOptions): TemplatePart {
  // The plugin's own name and description double as the project type's. They go raw into
  // `strings`; only the page's title is escaped. The "template/" prefix of the files has to match
  // the manifest's `template` folder.
  return {
    contributes: {
      projectTypes: [
        {
          id: 'game',
          title: '%type.title%',
          description: '%type.description%',
          icon: './assets/icon.svg',
          template: './template',
          preview: 'web',
        },
      ],
    },
    strings: { 'type.title': displayName, 'type.description': description },
    files: {
      'template/index.html': `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width" />
    <title>${escapeHtml(displayName)}</title>
  </head>
  <body>
    <canvas id="game" width="640" height="360"></canvas>
    <script type="module" src="./main.js"></script>
  </body>
</html>
`,
      'template/main.js': `const canvas = document.querySelector('#game')
const context = canvas.getContext('2d')
context.fillStyle = '#5b6cff'
context.fillRect(0, 0, canvas.width, canvas.height)
`,
      // npm leaves ".gitignore" out of a package; adding the package gives the file its dot back.
      'template/gitignore': 'node_modules/\ndist/\n',
    },
  }
}

function escapeHtml(text: string) {
  // "&" has to go first; otherwise the "&" of a fresh "&lt;" would be escaped again, to
  // "&amp;lt;". Single quotes stay as they are, so attributes filled with this text need double
  // quotes.
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
}
