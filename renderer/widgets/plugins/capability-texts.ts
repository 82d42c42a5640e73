import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  pluginCapabilities: {
    native: [
      'Run its own code, which can do all that you can on this computer',
      '运行自己的代码，能在这台电脑上做你能做的一切',
    ],
    processes: [
      'Start these programs on your computer, through which it can do all that you can',
      '在你的电脑上启动这些程序，并能通过它们做你能做的一切',
    ],
    network: ['Send data to and get data from these sites', '与这些网站收发数据'],
    modules: ['Run code from these project folders in its panels', '在它的面板中运行这些项目文件夹里的代码'],
    filesWrite: [
      'Read, change and delete the project’s files, also those that decide what runs on your computer when the game starts',
      '读取、修改和删除项目的文件，包括决定启动游戏时在你的电脑上运行什么的文件',
    ],
    filesRead: ['Read the project’s files', '读取项目的文件'],
    selection: ['See what you have selected in the project', '查看你在项目中选中的内容'],
    composer: [
      'Fill in the chat box and add context to your next message',
      '填写聊天输入框，并为你的下一条消息附加上下文',
    ],
    history: ['See the project’s turns that changed files', '查看项目中修改过文件的轮次'],
    usage: ['See how much the project’s conversations used', '查看项目中对话的用量'],
    agent: ['Work with the project’s agent', '与项目的 Agent 协作'],
    game: ['Play your game and see its screen', '操作你的游戏并查看画面'],
    sessions: [
      'Read and write in the conversations of all projects, and keep running in the background',
      '读取所有项目的对话、在其中发消息，并在后台持续运行',
    ],
    models: ['Ask your language models, which may cost you money', '调用你的语言模型，可能产生费用'],
    media: [
      'Make pictures and sound with your models, which may cost you money',
      '用你的模型生成图片和声音，可能产生费用',
    ],
    library: ['Add files to the project’s media', '向项目的媒体素材中添加文件'],
    secrets: [
      'Read the keys and passwords that you enter in its settings',
      '读取你在它的设置中填写的密钥和密码',
    ],
  },
  projectPlugins: {
    allowHere: ['Allow here', '在此允许'],
    allowHereLets: ['Once allowed, it can', '允许后，它可以'],
    nativeWarning: ['This plugin can do all that you can', '此插件能做你能做的一切'],
    nativeWarningHint: [
      'It can read and change your files, start programs and reach any site, whatever else is listed here. Allow it only if you trust its author.',
      '无论这里还列出了什么，它都能读取和修改你的文件、启动程序、访问任何网站。请只在信任作者时允许。',
    ],
  },
  pluginAdd: { newAsk: ['New', '新增'] },
})
