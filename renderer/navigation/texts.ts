import { addTexts } from '../i18n/dictionaries.ts'

addTexts({
  navigation: { backTo: ['Back to {{page}}', '返回{{page}}'] },
  sidebar: {
    home: ['Home', '首页'],
    projects: ['Projects', '项目'],
    community: ['Community', '社区'],
    plugins: ['Plugins', '插件'],
    skills: ['Skills', '技能'],
  },
  community: { game: ['Game', '游戏'] },
})
