import { addTexts } from '../../../i18n/dictionaries.ts'

addTexts({
  pluginFrame: {
    notRespondingTitle: ["{{name}} isn't responding", '{{name}}没有响应'],
    notRespondingHint: [
      "Reloading the panel loses what it hasn't saved.",
      '重新加载面板会丢失尚未保存的内容。',
    ],
    turnOff: ['Turn plugin off', '停用插件'],
    wait: ['Wait', '等待'],
    reload: ['Reload', '重新加载'],
  },
  pluginCommands: {
    askedBy: ['Asked by the plugin {{plugin}}', '来自插件 {{plugin}}'],
    confirm: ['Confirm', '确认'],
  },
  projectPlugins: { makeShared: ['Make a plugin for every project', '做成所有项目可用的插件'] },
  pluginLibrary: { added: ["{{name}} was added to the project's assets.", '已将 {{name}} 添加到项目素材。'] },
  pluginLog: { panelError: ['A panel of {{plugin}} ran into an error.', '{{plugin}} 的面板出错了。'] },
})
