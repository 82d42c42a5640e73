/*
 * Registers texts for the settings page and for the agents when it is imported, in pairs of
 * English and Chinese. The keys follow the nesting, as in navigation.backToApp.
 */
import { addTexts } from '../i18n/dictionaries.ts'

addTexts({
  navigation: { backToApp: ['Back to app', '返回应用'] },
  settings: {
    general: { projectLocationDefault: ['Default location', '默认位置'] },
    nav: { label: ['Settings sections', '设置分区'], billing: ['Billing', '账单'] },
  },
  agents: { rescan: ['Look again', '重新查找'] },
  codingAgents: {
    checking: ['Looking for coding agents…', '正在查找编程 Agent…'],
    installGuide: ['How to install', '安装指南'],
    loginCommand: ['Run this in a terminal, then check again.', '请在终端中运行此命令，然后重新检查。'],
    openAgain: ['Open again', '再次打开'],
    recheck: ['Check again', '重新检查'],
    copyCommand: ['Copy command', '复制命令'],
    copied: ['Copied', '已复制'],
  },
})
