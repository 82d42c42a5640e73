import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  pluginCommands: { more: ['More commands', '更多命令'] },
  pluginStore: { doesNotSuitProject: ['This plugin doesn’t suit the project.', '此插件不适用于该项目。'] },
  projectPlugins: {
    /** The reason may be appended to these. */
    status: {
      'needs-consent': ['The plugin needs your permission first', '需要先授权此插件'],
      'not-installed': ['The plugin isn’t installed', '尚未安装此插件'],
      incompatible: [
        'The plugin doesn’t work with this version of Brivalto',
        '此插件与当前版本的 Brivalto 不兼容',
      ],
      'not-applicable': ['The plugin doesn’t suit the project', '此插件不适用于该项目'],
      disabled: ['The plugin is turned off', '此插件已停用'],
      invalid: ['The plugin is damaged', '此插件已损坏'],
    },
  },
})
