/*
 * Registers the tuning panel's texts when the module is imported, which is why the panel imports
 * it for its side effect alone. Each entry is a pair, English first and Chinese second, and is
 * looked up by its path, such as "gameTuning.title".
 */
import { addTexts } from '../../../i18n/dictionaries.ts'

// Names in double braces are filled from the values passed to t, so both languages must use the
// same ones. The panel asks for "changed" with a count; the endings _one and _other hold its
// singular and plural forms.
addTexts({
  gameTuning: {
    title: ['Tune the game', '调整游戏'],
    close: ['Close', '关闭'],
    save: ['Save', '保存'],
    undo: ['Undo', '撤销'],
    revert: ['Revert', '还原'],
    resetValue: ["Go back to {{label}}'s saved value", '恢复“{{label}}”的已保存值'],
    invalidTitle: ["{{file}} can't be used", '无法使用 {{file}}'],
    fix: ['Ask the agent to fix it', '让 Agent 修复'],
    emptyTitle: ['Nothing to tune yet', '还没有可调整的内容'],
    empty: [
      'Ask the agent to gather the values that shape how the game feels, then tune them here with sliders.',
      '让 Agent 收集影响游戏手感的数值，然后在这里用滑块调整。',
    ],
    setUp: ['Ask the agent to set this up', '让 Agent 进行设置'],
    intro: [
      'Change values while the game runs. Nothing is saved until you save.',
      '在游戏运行时更改数值。点击保存后才会生效到项目。',
    ],
    connected: ['Connected to the running game', '已连接到正在运行的游戏'],
    notConnectedTitle: ["The game isn't listening yet", '游戏尚未响应'],
    notConnected: [
      "The game hasn't connected. It may not support tuning yet, or its security policy blocks it.",
      '游戏尚未连接。它可能还不支持调整，或被其安全策略拦截。',
    ],
    connect: ['Ask the agent to connect it', '让 Agent 连接'],
    notRunning: ['Start the game to see changes as you make them', '启动游戏即可实时看到更改'],
    saved: ['Saved to {{file}}', '已保存到 {{file}}'],
    undone: ['Save undone', '已撤销保存'],
    changed_one: ['{{count}} changed', '{{count}} 项更改'],
    changed_other: ['{{count}} changed', '{{count}} 项更改'],
    addMore: ['Ask the agent to add more', '让 Agent 添加更多'],
  },
})
