/*
 * Registers the English and Chinese texts for the plugin market, its settings dialog and the facts
 * shown of a plugin. It exports nothing: modules import it for this effect, and the texts are then
 * looked up by their dotted path, such as "pluginMarketSettings.title".
 */
import { addTexts } from '../../../i18n/dictionaries.ts'

// Each entry is a pair, English first and Chinese second, and a name in double braces is filled in
// by the caller, so it must be spelled the same in both. The names under `downloads` and
// `downloadNotes` have to equal the download source values, because the dialog builds those keys
// from them. The limit in `extraHint` is written out as a word and doesn't follow the constant
// that hides the input, so a change of one needs a change of the other. `mainHintNoDefault` takes
// the place of `mainHint` when there is no default index to fall back on.
addTexts({
  plugins: {
    noMarket: ['No plugin market is set up', '尚未设置插件市场'],
    nothingToDiscover: ['Nothing to discover yet', '暂无可发现的插件'],
    browseEmpty: [
      'You can add plugins from GitHub, a folder or a file.',
      '你可以从 GitHub、文件夹或文件添加插件。',
    ],
    marketStale: [
      'The market can’t be read right now. This is an earlier list.',
      '暂时无法读取市场，显示的是之前的列表。',
    ],
    marketUnavailable: ['The market can’t be read.', '无法读取市场。'],
  },
  pluginCatalog: {
    get: ['Get', '获取'],
    size: ['Size', '大小'],
    updated: ['Updated', '更新时间'],
    firstPublished: ['First published', '首次发布'],
    starsShort: ['Stars', '星标'],
    gateway: ['Gateway', '网关'],
    showAllInSection: ['Show all {{count}}', '查看全部 {{count}} 个'],
  },
  pluginMarketSettings: {
    open: ['Market settings', '市场设置'],
    title: ['Market settings', '市场设置'],
    listedBy: ['Listed by', '收录于'],
    download: ['Download from', '下载来源'],
    downloadHint: [
      'A plugin that isn’t on GitHub comes from the mirror. Every download must match its signature.',
      '不在 GitHub 上的插件从镜像下载。所有下载都必须与其签名一致。',
    ],
    downloads: {
      auto: ['Automatic', '自动'],
      github: ['GitHub', 'GitHub'],
      mirror: ['The market’s mirror', '市场的镜像'],
      proxy: ['A proxy', '代理'],
    },
    downloadNotes: {
      auto: ['GitHub or the mirror, whichever works', 'GitHub 或镜像，哪个可用就用哪个'],
      github: ['The plugin’s release on GitHub', '插件在 GitHub 上的发布文件'],
      mirror: ['The copy that the market keeps', '市场保存的副本'],
      proxy: ['GitHub, through an address that you name', '通过你指定的地址访问 GitHub'],
    },
    proxy: ['Proxy address', '代理地址'],
    proxyHint: ['It is put before each GitHub download address.', '它会加在每个 GitHub 下载地址之前。'],
    indexes: ['Indexes', '索引'],
    main: ['Main index', '主索引'],
    mainHint: [
      'The list of plugins that Discover shows. Leave it empty for the default.',
      '“发现”中显示的插件列表。留空则使用默认地址。',
    ],
    mainHintNoDefault: [
      'The list of plugins that Discover shows. Without it there is no market.',
      '“发现”中显示的插件列表。不填则没有市场。',
    ],
    useDefault: ['Use default', '使用默认'],
    unreadable: ['Can’t be read', '无法读取'],
    extra: ['Further indexes', '其他索引'],
    extraHint: [
      'Up to five. They are read only when there is a main index.',
      '最多五个。只有设置了主索引才会读取。',
    ],
    trustHint: [
      'A market’s plugins can be added only once its key is trusted: save its plugin-market-keys.json in Brivalto’s data folder and restart. See docs/plugin-market.md.',
      '只有信任了市场的密钥，才能添加其中的插件：把它的 plugin-market-keys.json 存入 Brivalto 的数据文件夹并重启。详见 docs/plugin-market.md。',
    ],
    remove: ['Remove {{url}}', '移除 {{url}}'],
    add: ['Add', '添加'],
    saved: ['Saved', '已保存'],
  },
})
