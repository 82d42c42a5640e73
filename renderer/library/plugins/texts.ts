/*
 * Registers the English and Chinese texts of the plugins page. Importing the file is enough, as
 * the call runs on load, which is why the views import it without taking a name from it.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

// Each entry is a pair, English first and Chinese second. The tab keys must keep the form of tab
// value plus `Tab`, because the header and the panel build them from the current tab.
addTexts({
  plugins: {
    title: ['Plugins', '插件'],
    discoverTab: ['Discover', '发现'],
    installedTab: ['Installed', '已安装'],
    mineTab: ['Mine', '我的'],
    updatesAvailable: ['Updates available', '有可用更新'],
    searchLabel: ['Search plugins', '搜索插件'],
    search: ['Search the market', '搜索市场'],
    searchInstalled: ['Search installed plugins', '搜索已安装的插件'],
    searchMine: ['Search my plugins', '搜索我的插件'],
    add: ['Add', '添加'],
    createWithAi: ['Create with AI', '用 AI 创建'],
    addMcp: ['Connect an MCP server', '连接 MCP 服务器'],
    loading: ['Loading plugins…', '正在加载插件…'],
    loadingPlugin: ['Loading the plugin…', '正在加载插件…'],
    detailPane: ['Plugin details', '插件详情'],
    noMatch: ['No plugin matches', '没有匹配的插件'],
    noneInstalled: ['No plugins installed', '尚未安装插件'],
  },
  pluginAdd: { menu: ['Add a plugin…', '添加插件…'] },
  pluginStore: {
    notFound: ['Plugin not found', '找不到此插件'],
    notFoundHint: ['It isn’t installed, and Discover doesn’t list it.', '它未安装，“发现”中也没有收录。'],
    browse: ['Browse plugins', '浏览插件'],
  },
  pluginSafeMode: {
    title: ['Safe mode', '安全模式'],
    hint: [
      'No plugin runs until Brivalto is started normally.',
      '在正常启动 Brivalto 之前，插件都不会运行。',
    ],
    restartNormally: ['Restart normally', '正常重启'],
  },
})
