/*
 * Registers the words for connecting outside agents and for the list of recent ones, as soon as it
 * is imported.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

// Pairs of English and Chinese. `otherClients` is both a heading and a prefix: code joins it with
// the command, arguments and environment texts, so those stay short. `recentDetail` is asked for
// without an ending and has a singular and a plural form; its `{{time}}` is already a finished
// phrase such as "yesterday".
addTexts({
  externalAgents: {
    loading: ['Loading…', '正在加载…'],
    title: ['Let other agents use Brivalto', '允许其他 Agent 使用 Brivalto'],
    description: [
      'Agents outside the application can then make media, edit the canvas and playtest your projects.',
      '应用之外的 Agent 可以为你的项目生成媒体、编辑画布并试玩游戏。',
    ],
    desktopOnly: [
      'Other agents can connect only while Brivalto runs as the desktop application.',
      '只有在桌面应用中运行 Brivalto 时，其他 Agent 才能连接。',
    ],
    manual: ['Connect an agent', '连接 Agent'],
    manualHint: [
      'Run the line for your agent in a terminal once. Brivalto opens automatically when the agent needs it.',
      '在终端中运行一次对应 Agent 的命令。Agent 需要时会自动打开 Brivalto。',
    ],
    otherClients: ['Other agents', '其他 Agent'],
    otherClientsCommand: ['Command', '命令'],
    otherClientsArguments: ['Arguments', '参数'],
    otherClientsEnvironment: ['Environment', '环境变量'],
    skill: ['Skill that teaches agents these tools', '教 Agent 使用这些工具的技能'],
    recent: ['Recently connected', '最近连接'],
    recentDetail_one: ['{{time}} · {{count}} call', '{{time}} · {{count}} 次调用'],
    recentDetail_other: ['{{time}} · {{count}} calls', '{{time}} · {{count}} 次调用'],
    online: ['Connected', '已连接'],
    offline: ['Not connected', '未连接'],
  },
})
