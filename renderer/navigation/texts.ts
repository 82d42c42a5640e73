import { addTexts } from '../i18n/dictionaries.ts'

addTexts({
  settings: {
    nav: {
      general: ['General', '通用'],
      appearance: ['Appearance', '外观'],
      ai: ['AI', 'AI'],
      agents: ['Agents', 'Agent'],
      providers: ['Providers', '服务商'],
      webSearch: ['Web Search', '网页搜索'],
      usage: ['Usage', '用量'],
      connections: ['Connections', '连接'],
      mcpConnections: ['MCP Connections', 'MCP 连接'],
      mcpServer: ['MCP Server', 'MCP 服务器'],
      network: ['Network', '网络'],
      accountGroup: ['Account', '账号'],
      account: ['Account', '账号'],
      about: ['About', '关于'],
    },
  },
  navigation: { backTo: ['Back to {{page}}', '返回{{page}}'] },
  sidebar: {
    home: ['Home', '首页'],
    projects: ['Projects', '项目'],
    community: ['Community', '社区'],
    plugins: ['Plugins', '插件'],
    skills: ['Skills', '技能'],
  },
  community: { game: ['Game', '游戏'] },
})
