import { addTexts } from '../i18n/dictionaries.ts'

addTexts({
  panels: {
    browser: ['Browser', '浏览器'],
    canvas: ['Canvas', '画布'],
    chat: ['Chat', '对话'],
    design: ['Design', '设计文档'],
    game: ['Game', '游戏'],
    plugin: ['Plugin', '插件'],
  },
  workspace: {
    tab: {
      assets: ['Assets', '素材'],
      code: ['Code', '代码'],
    },
  },
})
