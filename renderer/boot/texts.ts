import { addTexts } from '../i18n/dictionaries.ts'

addTexts({
  runtimeNotice: {
    reconnecting: ['Reconnecting…', '正在重新连接…'],
    kept: ['Your work is kept.', '你的工作已保留。'],
    stopped: ['Brivalto’s service has stopped', 'Brivalto 的后台服务已停止'],
    restartHint: ['Restart it to go on.', '重启后即可继续。'],
    restart: ['Restart', '重启'],
    restartSafe: ['Restart without plugins', '不加载插件重启'],
  },
  errorBoundary: { label: { application: ['Brivalto', 'Brivalto'] } },
  boot: {
    missingPage: ['This page is still being built', '此页面仍在开发中'],
    missingPageHint: ['It comes with a later version.', '它将随后续版本推出。'],
    missingSettingsHint: [
      'Until then, language, look and models are in the first set-up.',
      '在此之前，可以在初始设置中更改语言、外观和模型。',
    ],
    setUp: ['Open the first set-up', '打开初始设置'],
    connectModel: ['Connect a model', '连接模型'],
  },
  pluginStore: { doesNotSuitProject: ['This plugin doesn’t suit the project.', '此插件不适用于该项目。'] },
  projectPlugins: {
    /** What follows may be the reason. */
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
