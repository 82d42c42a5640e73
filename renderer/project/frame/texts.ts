import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  projectPlugins: { pluginsTab: ['Plugins', '插件'] },
  sidebar: {
    hideRail: ['Hide projects', '隐藏项目栏'],
    showRail: ['Show projects', '显示项目栏'],
  },
  pluginCommands: {
    openLink: ['Open link', '打开链接'],
    openLinkHint: ['It leads to {{host}}, outside the application.', '它将打开应用之外的 {{host}}。'],
    openLinkTitle: ['Open this link?', '打开此链接？'],
  },
  workspace: {
    exporting: ['Exporting “{{fileName}}”…', '正在导出“{{fileName}}”…'],
    exported: ['Exported “{{fileName}}”', '已导出“{{fileName}}”'],
    exportedToDownloads: ['Exported “{{fileName}}” to your downloads', '已将“{{fileName}}”导出到下载文件夹'],
    buildFailed: ['The web build failed', '网页版构建失败'],
    cancelExport: ['Cancel the export', '取消导出'],
    cancelPublishing: ['Cancel publishing', '取消发布'],
    exportedForRoot: [
      '{{file}} loads {{path}} from the root of its server, so the exported game doesn’t find it in a folder. Ask the agent to use relative addresses.',
      '{{file}} 从服务器根目录加载 {{path}}，导出的游戏放在子目录中时无法找到它。请让 Agent 改用相对地址。',
    ],
    exportedLocalRooms: [
      'The exported game can be played together on this computer only: its rooms run here.',
      '导出的游戏只能在这台电脑上联机，因为它的房间在这里运行。',
    ],
    opensFromFolder: [
      'To play it, unpack the file and double-click index.html.',
      '解压后双击 index.html 即可开始游戏。',
    ],
    opensFromServer: [
      'To play it, put it on a web server or a site for games. Opened from a folder, it may not work.',
      '请将它放到网页服务器或游戏网站上运行。直接从文件夹中打开可能无法正常运行。',
    ],
    exportWebBuild: ['Export web build', '导出网页版'],
    exportingWebBuild: ['Exporting web build…', '正在导出网页版…'],
    godotPublishing: ['A plugin is needed to publish Godot games', '发布 Godot 游戏需要安装插件'],
    noCommunity: ['This copy of Brivalto isn’t connected to a community.', '此 Brivalto 未连接到社区。'],
    publish: ['Publish', '发布'],
    published: ['The game is published', '游戏已发布'],
    publishToCommunity: ['Publish to the community', '发布到社区'],
    publishing: ['Publishing…', '正在发布…'],
    webBuildSuffix: ['web build', '网页版'],
  },
})
