import { addTexts } from '../i18n/dictionaries.ts'

addTexts({
  codingAgents: {
    copyCommand: ['Copy command', '复制命令'],
    copied: ['Copied', '已复制'],
  },
})
