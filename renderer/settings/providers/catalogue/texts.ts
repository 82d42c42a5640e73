/*
 * Adds the catalogue's texts to the shared dictionaries, each as an English and a Chinese version.
 * Components import the module only for this effect, which has to happen before they ask for a
 * text.
 */
import { addTexts } from '../../../i18n/dictionaries.ts'

// Both versions of a text need the same names in double braces, or a value would be missing in one
// language.
addTexts({
  providers: {
    fromPlugins: ['More from plugins', '来自插件的更多服务商'],
    fromPluginsHint: ['Plugins can add other providers.', '插件可以添加其他服务商。'],
    action: { manage: ['Manage', '管理'] },
    addCustom: ['Custom', '自定义'],
    filterAdded: ['Added', '已添加'],
    filterLabel: ['Filter providers by capability', '按能力筛选服务商'],
    gateway: ['Gateway', '网关'],
    labels: ['Provider labels: {{labels}}', '服务商标签：{{labels}}'],
    loadingProviders: ['Loading providers', '正在加载服务商'],
    manageHyper3d: ['Manage Hyper3D', '管理 Hyper3D'],
    noMatch: ['No providers match these filters.', '没有符合筛选条件的服务商。'],
    rowAction: ['{{action}} {{name}}', '{{action}} {{name}}'],
    start: ['Connect a provider to start', '连接一个服务商即可开始'],
    startHint: ['Pick one, then sign in or paste a key.', '选择一个，然后登录或粘贴密钥。'],
  },
})
