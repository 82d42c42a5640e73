import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  // Sent to the shell as a whole group.
  notifications: {
    approval: ['The agent asks for your approval', 'Agent 正在等待你的批准'],
    question: ['The agent has a question', 'Agent 有一个问题'],
    plan: ['A plan is ready for you', '计划已准备好，等你查看'],
    completed: ['The agent has finished', 'Agent 已完成'],
    failed: ['The agent could not finish', 'Agent 未能完成'],
    waiting: ['Waiting for you', '等待你处理'],
    unread: ['New results', '有新结果'],
  },
  runAlerts: { finished: ['The agent has finished', 'Agent 已完成'] },
})
