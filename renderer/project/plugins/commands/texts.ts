import { addTexts } from '../../../i18n/dictionaries.ts'

addTexts({
  pluginCommands: {
    badLink: ["Its link isn't a valid web address.", '它的链接不是有效的网址。'],
    done: ['{{title}}: done', '{{title}}：已完成'],
    stopped: ['{{title}}: stopped', '{{title}}：已停止'],
  },
  pluginLog: {
    commandFailed: ['{{plugin}} failed: {{error}}', '{{plugin}} 出错：{{error}}'],
    viewLog: ['View log', '查看日志'],
  },
  pluginChanges: {
    history: ['Changes by plugins', '插件的更改'],
    hint: [
      "What plugins changed in this project's files, the newest first.",
      '插件对此项目文件的更改，最新的在前。',
    ],
    busy: ['Changes can be undone once the agent is done.', 'Agent 完成后才能撤销更改。'],
    empty: ['No plugin has changed a file yet', '还没有插件更改过文件'],
    files_one: ['{{count}} file changed', '更改了 {{count}} 个文件'],
    files_other: ['{{count}} files changed', '更改了 {{count}} 个文件'],
    failed: ['It failed: {{error}}', '失败：{{error}}'],
    unrecorded: ["Its changes couldn't be recorded yet.", '暂时未能记录它的更改。'],
    late: [
      'It was recorded late, so undoing it may take back other edits too.',
      '它是事后补记的，撤销时可能一并撤销其他修改。',
    ],
    cleared: ["It was cleared from the file history and can't be undone.", '已从文件历史中清除，无法撤销。'],
    undo: ['Undo', '撤销'],
    undone: ['Undone', '已撤销'],
  },
})
