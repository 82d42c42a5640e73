import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  panels: {
    browser: ['Browser', '浏览器'],
    canvas: ['Canvas', '画布'],
    chat: ['Chat', '对话'],
    design: ['Design', '设计文档'],
    empty: ['No panel is open', '没有打开的面板'],
    game: ['Game', '游戏'],
    plugin: ['Overview', '概览'],
    preset: {
      art: ['Art', '美术'],
      code: ['Code', '代码'],
      default: ['Default', '默认'],
    },
  },
  workspace: {
    agent: ['Agent', 'Agent'],
    tab: {
      assets: ['Assets', '素材'],
      code: ['Code', '代码'],
    },
  },
})
