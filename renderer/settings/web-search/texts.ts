/*
 * Adds the wording of the web search settings to the shared dictionaries as a side effect of being
 * imported; there is nothing to export. The nesting gives the keys, so `webSearch.toggle` in a
 * call of `t` finds the entry `toggle` under `webSearch`.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

// In each pair English comes first and Chinese second, and only this order tells them apart. The
// hint of the switch sits under `settings` because the form asks for it as
// `settings.webSearch.toggleHint`; moving it means changing that call too.
addTexts({
  settings: {
    webSearch: {
      toggleHint: ['Let the agent search the web when it needs to.', '允许 Agent 在需要时搜索网页。'],
    },
  },
  webSearch: {
    loading: ['Loading web search settings…', '正在加载网页搜索设置…'],
    toggle: ['Search the web', '搜索网页'],
    provider: ['Search service', '搜索服务'],
    providerLabel: ['Service that answers searches', '用于搜索的服务'],
    auto: ['Automatic', '自动'],
    autoDescription: [
      'Each conversation uses either Exa or Parallel.',
      '每个对话使用 Exa 或 Parallel 之一。',
    ],
    customMcp: ['Custom MCP server', '自定义 MCP 服务器'],
    customDescription: ['A search tool on a server of your own.', '使用你自己服务器上的搜索工具。'],
    customDescriptionLong: [
      'Searches go to this tool of your MCP server, over HTTP.',
      '搜索请求会通过 HTTP 发送给你的 MCP 服务器上的这个工具。',
    ],
    fallback: ['Fall back to the other service', '失败时改用另一个服务'],
    fallbackDescription: [
      'A search that fails on one is tried on the other.',
      '在一个服务上失败的搜索会在另一个服务上重试。',
    ],
    apiKeys: ['API keys', 'API 密钥'],
    exaKey: ['Exa API key', 'Exa API 密钥'],
    parallelKey: ['Parallel API key', 'Parallel API 密钥'],
    name: ['Name', '名称'],
    endpoint: ['Server address', '服务器地址'],
    toolName: ['Tool name', '工具名称'],
    bearerToken: ['Bearer token', 'Bearer 令牌'],
    replacePlaceholder: ['Type a new key to replace the saved one', '输入新密钥以替换已保存的密钥'],
    optional: ['Optional', '可选'],
    removeKey: ['Remove the saved key', '移除已保存的密钥'],
    saved: ['Web search settings saved.', '网页搜索设置已保存。'],
  },
})
