/*
 * Adds the English and Chinese labels for the command menu, the sidebar’s new project entry and
 * the settings navigation, as a side effect of being imported.
 */
import { addTexts } from '../i18n/dictionaries.ts'

// Keys are paths, such as `settings.nav.network`, so moving a label breaks its lookups.
// `accountGroup` and `account` read alike but are separate keys, so either can be reworded alone.
addTexts({
  commandMenu: {
    goTo: ['Go to', '前往'],
    projects: ['Projects', '项目'],
    settings: ['Settings', '设置'],
    actions: ['Actions', '操作'],
    toggleAppearance: ['Switch between light and dark', '切换浅色和深色外观'],
  },
  sidebar: { newProject: ['New project', '新建项目'] },
  settings: {
    nav: {
      general: ['General', '通用'],
      appearance: ['Appearance', '外观'],
      ai: ['AI', 'AI'],
      agents: ['Agents', 'Agent'],
      providers: ['Providers', '服务商'],
      webSearch: ['Web search', '网页搜索'],
      usage: ['Usage', '用量'],
      connections: ['Connections', '连接'],
      mcpConnections: ['MCP connections', 'MCP 连接'],
      mcpServer: ['MCP server', 'MCP 服务器'],
      network: ['Network', '网络'],
      accountGroup: ['Account', '账户'],
      account: ['Account', '账户'],
      about: ['About', '关于'],
    },
  },
})
