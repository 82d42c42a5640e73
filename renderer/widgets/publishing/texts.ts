import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  publish: {
    publishGame: ['Publish game', '发布游戏'],
    publish: ['Publish', '发布'],
    update: ['Publish update', '发布更新'],
    publishing: ['Publishing…', '正在发布…'],
    uploading: ['Uploading: {{sent}} of {{total}}', '正在上传：{{sent}} / {{total}}'],
    failed: ['The game wasn’t published.', '游戏未发布。'],
    askAgent: ['Ask the agent to fix it', '让 Agent 修复'],
    description: ['Description', '简介'],
    descriptionPlaceholder: ['What is it about, and how is it played?', '这是一款什么游戏？怎么玩？'],
    localDebug: [
      'Local debug: the game is published on this computer only, until Brivalto restarts.',
      '本地调试：游戏仅发布在这台电脑上，Brivalto 重启后失效。',
    ],

    cover: ['Cover', '封面'],
    notApplied: ['Not applied', '未应用'],
    automatic: ['Automatic', '自动'],
    automaticTitle: ['Takes the cover from the running game', '从运行中的游戏截取封面'],
    automaticLabel: ['Automatic cover', '自动封面'],
    coverPreview: ['Cover preview', '封面预览'],
    loadingCover: ['Loading the cover…', '正在加载封面…'],
    noCover: ['No cover yet', '还没有封面'],
    autoCaptured: ['A cover is captured when you play the game', '试玩游戏时会自动截取封面'],
    replaceCover: ['Choose a picture', '选择图片'],
    processingCover: ['Preparing the cover…', '正在处理封面…'],
    savingCover: ['Saving the cover…', '正在保存封面…'],
    cancelSelection: ['Discard', '放弃'],
    applyCoverButton: ['Apply cover', '应用封面'],
    applyCover: ['Apply or discard this cover before you publish.', '发布前请先应用或放弃此封面。'],
    coverApplied: ['The cover is saved.', '封面已保存。'],
    localCover: [
      'The cover is saved with the project. Players see it after the next update.',
      '封面随项目保存，下次发布更新后玩家才能看到。',
    ],

    contents: ['Contents', '内容'],
    contentsLoading: ['Measuring…', '正在统计…'],
    contentsPending: ['The size is known once the game has been built.', '游戏构建后才能得知大小。'],
    contentsSize_one: ['{{count}} file · {{size}}', '{{count}} 个文件 · {{size}}'],
    contentsSize_other: ['{{count}} files · {{size}}', '{{count}} 个文件 · {{size}}'],
    contentsFromBuild: [
      'From the last build. Publishing builds the game again.',
      '来自上次构建。发布时会重新构建游戏。',
    ],
    contentsOverLimit: [
      'A published game can have at most {{limit}} once packed. Remove or shrink its largest files.',
      '游戏打包后不能超过 {{limit}}。请删除或压缩最大的文件。',
    ],
    contentsLeftOut: [
      'Not published, since they may hold keys or can’t be read: {{files}}',
      '以下文件可能含有密钥或无法读取，不会发布：{{files}}',
    ],
    pathRoutes: [
      'Players would see an empty page: this game’s routes only work at the root of a website, and a shared game lies in a folder.',
      '玩家将看到空白页面：此游戏的路由只能在网站根目录下工作，而分享的游戏位于子目录中。',
    ],
    contentsLargest: ['Largest files', '最大的文件'],
    contentsFolders: ['By folder', '按文件夹'],
    contentsOptimized: [
      'Publishing shrinks PNG files without loss and removes location and camera data from pictures and videos.',
      '发布时会无损压缩 PNG 文件，并移除图片和视频中的位置和相机信息。',
    ],

    gamePublished: ['Your game is published', '游戏已发布'],
    publishedGame: ['Published game', '已发布的游戏'],
    gameCover: ['The game’s cover', '游戏封面'],
    success: ['It’s ready to play.', '现在可以游玩了。'],
    lastPublished: ['Last published', '上次发布'],
    unknownTime: ['Unknown time', '时间未知'],
    copyLink: ['Copy link', '复制链接'],
    linkCopied: ['Link copied', '链接已复制'],
    copyFailed: [
      'The link couldn’t be copied. Select it and copy it yourself.',
      '无法复制链接。请选中后手动复制。',
    ],
    openGame: ['Open the game in the browser', '在浏览器中打开游戏'],
    viewInCommunity: ['View in the community', '在社区中查看'],

    changeName: ['Change the page name', '更改页面名称'],
    pageName: ['Page name', '页面名称'],
    saveName: ['Save the page name', '保存页面名称'],
    nameHint: ['This name is the end of your game’s link.', '此名称是游戏链接的结尾部分。'],
    nameChecking: ['Checking…', '正在检查…'],
    nameAvailable: ['This name is free.', '此名称可用。'],
    nameCheckFailed: [
      'The name couldn’t be checked. You can still try to save it.',
      '无法检查此名称。你仍可以尝试保存。',
    ],
    nameTaken: ['Another game has this name.', '此名称已被其他游戏使用。'],
    nameReserved: ['This name is reserved.', '此名称已被保留。'],
    nameRules: [
      'Use 3 to 32 letters, digits or hyphens, with no hyphen at either end.',
      '请使用 3 到 32 个字母、数字或连字符，且不能以连字符开头或结尾。',
    ],
  },
  community: {
    link: ['Link', '链接'],
    viewOnProfile: ['View on your profile', '在个人主页中查看'],
  },
})
