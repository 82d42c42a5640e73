import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  connections: {
    loading: ['Loading connections…', '正在加载连接…'],
    title: ['Your MCP servers', '你的 MCP 服务器'],
    description: ['Every project’s agent can use their tools.', '所有项目的 Agent 都可以使用它们的工具。'],
    add: ['Add a connection', '添加连接'],
    empty: ['No connections yet', '还没有连接'],
    emptyHint: [
      'Add a server by its address or command, or paste another program’s configuration.',
      '可以通过地址或命令添加服务器，也可以粘贴其他程序的配置。',
    ],
    manage: ['Manage', '管理'],
    untested: ['Not connected yet', '尚未连接'],
    delete: ['Delete', '删除'],
    deleteTitle: ['Delete this connection?', '要删除此连接吗？'],
    confirmDelete: [
      'Agents lose the tools of “{{name}}”, and its saved credentials are deleted.',
      'Agent 将无法再使用“{{name}}”的工具，已保存的凭据也会被删除。',
    ],
    name: ['Name', '名称'],
    pasteHint: [
      'The “mcpServers” part of another program’s configuration. Passwords and keys in it are stored encrypted.',
      '其他程序配置中的 “mcpServers” 部分。其中的密码和密钥会加密保存。',
    ],
    noServers: [
      'No servers found. Paste an object with “mcpServers”, or one that maps names to servers.',
      '未找到服务器。请粘贴包含 “mcpServers” 的对象，或由名称对应服务器的对象。',
    ],
    argsHint: [
      'Write the arguments as a JSON list, for example ["-y", "package-name"].',
      '请将参数写成 JSON 列表，例如 ["-y", "package-name"]。',
    ],
  },
  plugins: {
    enableName: ['Use {{name}}', '使用 {{name}}'],
    needsConfiguration: ['Needs settings', '需要填写设置'],
  },
  pluginControls: {
    changesApply: ['Changes apply from an agent’s next message.', '更改会从 Agent 的下一条消息开始生效。'],
    localCommand: ['Local command', '本地命令'],
    authorize: ['Sign in', '登录授权'],
    editConfiguration: ['Edit', '编辑'],
    openAuthorization: ['Open the sign-in page', '打开登录页面'],
    pasteCallback: [
      'If the browser ends on a page that doesn’t load, paste its address here',
      '如果浏览器最后停在无法加载的页面，请将其地址粘贴到这里',
    ],
    completeAuthorization: ['Complete sign-in', '完成登录'],
    mcpConfiguration: ['Configuration', '配置'],
    credentialsReferenced: [
      'Saved credentials appear as ${config.…}. Type a new value in place of one to replace it.',
      '已保存的凭据显示为 ${config.…}。输入新值即可替换。',
    ],
    connectionType: ['Connect by', '连接方式'],
    pasteConfig: ['Pasted JSON', '粘贴 JSON'],
    mcpUrl: ['Server address', '服务器地址'],
    command: ['Command', '命令'],
    arguments: ['Arguments', '参数'],
    mcpConfig: ['Configuration', '配置'],
    adding: ['Adding…', '正在添加…'],
    needsConfiguration: ['Still to fill in: {{fields}}', '仍需填写：{{fields}}'],
  },
})
