/*
 * Registers the texts for Home, the project type choice and the examples. Registration is a side
 * effect of the import, so modules that use these keys import this one for that alone.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

// Each pair is English first, then Chinese. A placeholder such as {{name}} has to match the key
// that the caller passes to t.
addTexts({
  home: {
    firstTitle: ['What will you make?', '你想做什么？'],
    firstHint: [
      'Pick a starting point. Your agent builds the game while you watch.',
      '选择一种开始方式，Agent 会在你眼前把它做出来。',
    ],
    newGame: ['New game', '新游戏'],
    continue: ['Continue', '继续'],
    allProjects: ['All projects', '全部项目'],
    startFromTemplate: ['Start from a template', '从模板开始'],
  },
  projectTypeChoice: {
    more: ['More types', '更多类型'],
    pluginsAddTypes: ['Plugins add more types of project.', '插件可以添加更多项目类型。'],
  },
  examples: {
    play: ['Play', '试玩'],
    playName: ['Play {{name}}', '试玩{{name}}'],
    remix: ['Remix', '改编'],
    remixName: ['Remix {{name}}', '改编 {{name}}'],
    remixTitle: ['Make your own copy', '创建你自己的副本'],
    preparingRemix: ['Preparing…', '正在准备…'],
    loadingName: ['Loading {{name}}…', '正在加载{{name}}…'],
    exampleType: ['Example · {{type}}', '示例 · {{type}}'],
    downloadFailed: [
      'The example couldn’t be downloaded. Check your connection and try again.',
      '无法下载示例。请检查网络连接后重试。',
    ],
  },
})
