import { addTexts } from '../i18n/dictionaries.ts'

addTexts({
  chatStatus: {
    answersItself: [
      'If you don’t answer, the recommended answer is chosen soon.',
      '如果你不回答，稍后将自动选择推荐答案。',
    ],
    question: ['The agent asks: {{question}}', 'Agent 提问：{{question}}'],
    working: ['The agent is working', 'Agent 正在工作'],
  },
  commandMenu: {
    layout: ['Layout: {{name}}', '布局：{{name}}'],
    panels: ['Panels', '面板'],
    showPanel: ['Show {{panel}}', '显示{{panel}}'],
  },
  errorBoundary: {
    label: {
      conversation: ['The conversation', '对话'],
      workspace: ['The workspace', '工作区'],
    },
  },
  projectShell: {
    folderMissing: [
      'The project’s folder can’t be found at {{path}}. It may have been moved, renamed or deleted, or its drive isn’t connected.',
      '在 {{path}} 找不到项目文件夹。它可能已被移动、重命名或删除，或其所在的磁盘未连接。',
    ],
    jumpToLatest: ['Latest messages', '最新消息'],
    loading: ['Loading the conversation…', '正在加载对话…'],
    promptReturned: [
      'Your message could not be sent. It is back in the box.',
      '消息未能发送，已放回输入框。',
    ],
    promptReturnedBecause: ['Your message is back in the box: {{reason}}', '消息已放回输入框：{{reason}}'],
    reconnecting: ['Connection lost. Reconnecting…', '连接已断开，正在重新连接…'],
    runtimeUnreachable: [
      'Brivalto’s background service isn’t answering. Try again in a moment, or restart Brivalto.',
      'Brivalto 的后台服务没有响应。请稍后再试，或重启 Brivalto。',
    ],
    settings: ['Settings', '设置'],
    start: {
      'asset-canvas': ['Say what you want to draw or generate.', '告诉 Agent 你想绘制或生成什么。'],
      general: [
        'Say what you want to make. The agent writes it, and you try it here.',
        '说说你想做什么，Agent 会编写，你可以在这里试用。',
      ],
      'godot-game': [
        'Describe your game. The agent builds it in Godot.',
        '描述你的游戏，Agent 将在 Godot 中制作。',
      ],
      other: ['Say what you want to change.', '说说你想更改什么。'],
      changeTitle: ['What should change?', '想改什么？'],
      title: ['What should we make?', '我们来做点什么？'],
      'web-game': [
        'Describe your game. You can play it here as it grows.',
        '描述你的游戏，你可以在这里边做边玩。',
      ],
    },
    removed: ['It was removed.', '它已被移除。'],
    unavailable: ['This project can’t be opened', '无法打开此项目'],
  },
  skillRequest: {
    saved: ['New skill: {{name}}', '新技能：{{name}}'],
    updated: ['Skill updated: {{name}}', '技能已更新：{{name}}'],
    view: ['View', '查看'],
  },
})
