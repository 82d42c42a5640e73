import { addTexts } from '../../../i18n/dictionaries.ts'

addTexts({
  pluginStore: {
    export: ['Export as a package', '导出为插件包'],
    exportTitle: ['Export {{name}}', '导出{{name}}'],
    exportDescription: [
      'You get a copy under a publisher’s name of your own, to develop and publish elsewhere.',
      '你会得到一份使用你自己发布者名称的副本，可在别处继续开发和发布。',
    ],
    exportPublisher: ['Publisher', '发布者'],
    exportPublisherHint: ['The copy’s id becomes {{id}}.', '副本的 ID 将为 {{id}}。'],
    exportFolder: ['Folder', '文件夹'],
    exportFolderHint: ['A new folder “{{name}}” is made in it.', '其中会新建文件夹“{{name}}”。'],
    exportAction: ['Export', '导出'],
    exported: ['The package is in {{folder}}', '插件包位于 {{folder}}'],
  },
  pluginBuilder: {
    publish: {
      action: ['Publish on GitHub', '发布到 GitHub'],
      title: ['Publish on GitHub', '发布到 GitHub'],
      signInHint: [
        'Sign in to GitHub to publish the plugin as a public repository of yours.',
        '登录 GitHub，将插件发布为你的公开仓库。',
      ],
      signInNote: [
        'Brivalto may then create and change your public repositories. You can sign out at any time.',
        '登录后，Brivalto 可以创建和修改你的公开仓库。你可以随时退出登录。',
      ],
      signIn: ['Sign in', '登录'],
      signOut: ['Sign out', '退出登录'],
      enterCode: [
        'Enter this code on GitHub. It is in your clipboard.',
        '请在 GitHub 上输入此代码。代码已复制到剪贴板。',
      ],
      waiting: ['Waiting for GitHub…', '正在等待 GitHub…'],
      openGitHub: ['Open GitHub', '打开 GitHub'],
      plugin: ['Plugin', '插件'],
      summary: [
        'Everyone can see the repository and its release. Your settings and keys stay here.',
        '所有人都能看到该仓库及其发布版本。你的设置和密钥会留在这台电脑上。',
      ],
      publish: ['Publish', '发布'],
      publishing: ['Publishing…', '正在发布…'],
      published: ['{{name}} {{version}} is published', '{{name}} {{version}} 已发布'],
      publishedHint: [
        'Others add it by the repository’s address. Its id there is {{id}}.',
        '其他人可以通过仓库地址添加它。它在那里的 ID 是 {{id}}。',
      ],
      openRelease: ['Open the release', '查看发布版本'],
    },
  },
})
