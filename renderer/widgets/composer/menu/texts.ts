import { addTexts } from '../../../i18n/dictionaries.ts'

addTexts({
  contextMenu: {
    trigger: ['Add files and more', '添加文件等内容'],
    attachFiles: ['Attach files', '添加文件'],
    design: ['Design document', '设计文档'],
    commandsAndSkills: ['Commands and skills', '命令和技能'],
    mentionPlugin: ['Mention a plugin', '提及插件'],
    publish: ['Publish', '发布'],
    publishHint: ['Share the game online', '在线分享游戏'],
    noMatch: ['Nothing matches', '没有匹配项'],
    list: {
      commands: ['Commands and skills', '命令和技能'],
      mentions: ['Plugins and skills', '插件和技能'],
      skills: ['Skills', '技能'],
    },
    section: {
      Commands: ['Commands', '命令'],
      Project: ['In this project', '此项目中'],
      Engines: ['Engines', '引擎'],
      Tools: ['Tools', '工具'],
      Skills: ['Skills', '技能'],
    },
    keys: {
      select: ['Select', '选择'],
      use: ['Use', '使用'],
      close: ['Close', '关闭'],
    },
  },
  planMode: {
    mode: ['Plan mode', '计划模式'],
    active: [
      'Plan mode is on: the agent plans and changes nothing',
      '计划模式已开启：Agent 只做计划，不做更改',
    ],
    exit: ['Leave plan mode', '退出计划模式'],
    turnOn: ['Plan first, change nothing yet', '先做计划，暂不更改'],
    turnOff: ['Go back to making changes', '恢复进行更改'],
    compact: ['Compact the conversation', '压缩对话'],
    compactHint: ['Summarise what was said to make room', '总结已有内容以腾出空间'],
    full: [' · {{percent}}% full', ' · 已用 {{percent}}%'],
  },
  later: {
    command: ['Send later', '稍后发送'],
  },
  skillRequest: {
    styleLabel: ['Skill from this style', '由此风格生成技能'],
    commandHint: ['Make a skill of this conversation', '将此对话制作成技能'],
  },
})
