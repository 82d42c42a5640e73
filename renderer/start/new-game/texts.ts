import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  newGame: {
    types: ['Type of project', '项目类型'],
    unavailableType: [
      'No installed plugin offers this type of project. Choose another type.',
      '没有已安装的插件提供此类项目。请选择其他类型。',
    ],
  },
  home: {
    placeholder: ['Describe what you want to make…', '描述你想制作的内容…'],
    startBlank: ['Start blank', '从空白开始'],
    importFolder: ['Open a folder', '打开文件夹'],
  },
  createDialog: {
    newProject: ['New project', '新建项目'],
    firstMessage: ['First message', '第一条消息'],
    namedFromPrompt: ['Named after your first message', '根据第一条消息命名'],
    type: ['Type', '类型'],
    usesFolder: ['The project uses this folder as it is.', '项目会直接使用此文件夹。'],
    newFolder: ['The project gets a new folder here.', '项目会在此处新建文件夹。'],
    chooseAnother: ['Choose another', '另选文件夹'],
    opening: ['Choosing…', '正在选择…'],
    allows: ['Creating it allows {{name}} to', '创建即允许 {{name}}'],
    createAndStart: ['Create and start', '创建并开始'],
    noFolderChooser: [
      'Brivalto found no folder chooser on this computer. Install Zenity or KDialog, then start it again.',
      '未在这台电脑上找到文件夹选择器。请安装 Zenity 或 KDialog，然后重新启动 Brivalto。',
    ],
    restartForFolders: [
      'Folders can be chosen in the desktop app. If you use it, restart Brivalto and try again.',
      '只能在桌面应用中选择文件夹。如果你正在使用桌面应用，请重启 Brivalto 后再试。',
    ],
    incompatiblePlugins: [
      'The plugins you mention don’t work together in one project. Remove one of them.',
      '你提到的插件不能在同一个项目中使用。请移除其中一个。',
    ],
    pluginsFailed: ['The plugins couldn’t be loaded.', '无法加载插件。'],
  },
  creator: {
    workspace: ['Folder', '文件夹'],
    chooseFolder: ['Choose a folder', '选择文件夹'],
    folderInUse: ['{{name}} already uses this folder.', '{{name}}已在使用此文件夹。'],
    openProject: ['Open project', '打开项目'],
  },
})
