import { sizeText } from '#shared/core/limit-text.ts'
import { PLUGIN_JSON_MAX_BYTES } from '#shared/plugins/plugin-json.ts'
import { addTexts } from '../../../../i18n/dictionaries.ts'

const JSON_SIZE = sizeText(PLUGIN_JSON_MAX_BYTES)

addTexts({
  pluginControls: {
    invalidJson: [`Use a JSON object of at most ${JSON_SIZE}.`, `请使用不超过 ${JSON_SIZE} 的 JSON 对象。`],
    importJson: ['Import a JSON file', '导入 JSON 文件'],
    importJsonFor: ['Import a JSON file for {{field}}', '为{{field}}导入 JSON 文件'],
    fieldHelp: ['Help', '帮助'],
    connection: ['Connection', '连接'],
    status: ['Status', '状态'],
    enableConnection: [
      'The plugin can connect once it is on and allowed to run.',
      '插件启用并获准运行后才能连接。',
    ],
    enableStatus: ['This works once the plugin is on and allowed to run.', '插件启用并获准运行后才可使用。'],
    codeExpires: ['Valid until {{time}}', '{{time}} 前有效'],
    mcpServices: ['MCP servers', 'MCP 服务器'],
    testConnection: ['Test connection', '测试连接'],
    mcpDocs: ['Documentation', '文档'],
  },
  pluginAccess: {
    title: ['Remembered access', '已记住的授权'],
    detail: [
      'Applies wherever this plugin is enabled. Revoking stops future calls; it does not undo an action already dispatched.',
      '适用于所有启用此插件的地方。撤销会阻止之后的调用，但不会撤回已发出的操作。',
    ],
    empty: ['No remembered access.', '没有已记住的授权。'],
    revoke: ['Revoke', '撤销'],
    revokeLabel: ['Revoke access to {{label}}', '撤销对{{label}}的授权'],
  },
})
