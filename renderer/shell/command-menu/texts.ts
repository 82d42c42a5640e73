import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  commandMenu: {
    goTo: ['Go to', '前往'],
    projects: ['Projects', '项目'],
    settings: ['Settings', '设置'],
    actions: ['Actions', '操作'],
    toggleAppearance: ['Switch between light and dark', '切换浅色和深色外观'],
  },
  sidebar: { newProject: ['New project', '新建项目'] },
})
