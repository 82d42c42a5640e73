import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  projectAttention: {
    waiting: ['Waiting for you', '等待你处理'],
    unread: ['New result', '有新结果'],
    running: ['Working', '正在工作'],
  },
})
