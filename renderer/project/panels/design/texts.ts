import { addTexts } from '../../../i18n/dictionaries.ts'

addTexts({
  designDoc: {
    label: ['Design documents', '设计文档'],
    loading: ['Loading documents…', '正在加载文档…'],
    switchDocument: ['Switch document: {{title}}', '切换文档：{{title}}'],
    documents: ['Documents', '文档'],
    newDocument: ['New document', '新建文档'],
    read: ['Read', '阅读'],
    edit: ['Edit', '编辑'],
    split: ['Split', '分栏'],
    reference: ['Reference in the next message', '在下一条消息中引用'],
    outline: ['Outline', '大纲'],
    empty: ['No design document yet', '还没有设计文档'],
    emptyDetail: [
      'Write down how the game plays. The agent reads it when it builds.',
      '写下游戏的玩法，Agent 在制作时会参考它。',
    ],
    askAgent: ['Ask the agent to write one', '让 Agent 撰写'],
  },
})
