/*
 * Registers the English and Chinese wording for the tool steps of the timeline, through a single
 * addTexts call that runs when the module is loaded. It exports nothing, so importing it matters
 * for that side effect alone. Each leaf of the table is a pair with English at index 0 and Chinese
 * at index 1; the small helpers above the call build such pairs where several wordings belong
 * together or share a verb. Names in double braces stay in the strings as placeholders for values
 * given later, so both halves of a pair must use the same placeholder names.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

/** A tool's name, and the timeline's wording while it runs, after one call and after several. */
type ToolWords = [name: string, running: string, done: string, doneMany: string]

/**
 * Turns two lists, one for each language, into four pairs, one for each form, which is the shape
 * the rest of the table has. For cropImage the result starts with name as ['Crop image', '裁剪图片']
 * and ends with doneMany as ['Cropped {{count}} images', '裁剪了 {{count}} 张图片']. The tuple type
 * makes the compiler reject a list with three or five entries. It can't notice two entries in the
 * wrong order, because all four are plain strings, so keep name, running, done and doneMany in
 * that order in both lists.
 */
function toolTexts(english: ToolWords, chinese: ToolWords) {
  // The two lists are joined by position alone: at index 1 of cropImage, 'Cropping an image' meets
  // '正在裁剪图片'. A wording moved in one language must therefore move in the other too, or a form
  // would show different meanings depending on the language. The const assertion keeps each result
  // a pair of exactly two strings in the type; without it the inferred type would be a string
  // array of unknown length, and the fixed places of English and Chinese would be lost to the
  // compiler.
  const [name, running, done, doneMany] = english.map((text, at) => [text, chinese[at]!] as const)
  // Calling map on a tuple gives an ordinary array, so the type no longer says that there are four
  // elements, and with checked index access each destructured name may be undefined. The
  // exclamation marks restore what ToolWords already guarantees for both parameters. They exist
  // only for the compiler and test nothing at run time: a shorter list forced in with a cast would
  // put undefined into the table without an error here. A fifth form would need a change in
  // ToolWords, in the destructuring and in this object.
  return { name: name!, running: running!, done: done!, doneMany: doneMany! }
}

/**
 * Keeps the two wordings of a playtest step together, the one for while it runs first and the one
 * for afterwards second. Both parameters have the same type, so swapped arguments would compile
 * and show 'Closed the game' while the game is still closing. Typing them as pairs also makes a
 * missing translation a compile error. The result differs from that of toolTexts: it has no name
 * and no wording for a count, so a playtest entry can't stand in for an entry under tools.
 */
const forms = (running: [string, string], done: [string, string]) => ({ running, done })

/**
 * Builds the wording of a file or folder step for two cases: the path is known, or it is not. For
 * the first, the verb is followed by a space and the placeholder in both languages, so ['Read',
 * '读取了'] becomes 'Read {{target}}' and '读取了 {{target}}', and a target of a.ts then reads 'Read
 * a.ts'. The second pair must be a complete phrase such as 'Read a file', since it is used as
 * given and the verb is not put before it. In a template literal only a dollar sign with a brace
 * starts a substitution, so the double braces survive as text.
 */
const target = (verb: [string, string], nothing: [string, string]) => ({
  with: [`${verb[0]} {{target}}`, `${verb[1]} {{target}}`] as const,
  without: nothing,
})

/**
 * Makes four wordings from one verb, for the combinations of a query that is there or not and a
 * folder that is there or not. 'Searching for' gives 'Searching for files' with neither, and with
 * the query fog and the folder src it ends up as 'Searching for “fog” in src'. The verb must
 * therefore read well before both a quoted query and the plain word for files. Whole phrases are
 * written for each language because the word order differs: Chinese puts the folder before the
 * verb in queryIn, so a shared ending for the folder would not work.
 */
const search = (english: string, chinese: string) => ({
  files: [`${english} files`, `${chinese}文件`] as const,
  filesIn: [`${english} files in {{target}}`, `${chinese} {{target}} 中的文件`] as const,
  query: [`${english} “{{query}}”`, `${chinese}“{{query}}”`] as const,
  queryIn: [`${english} “{{query}}” in {{target}}`, `在 {{target}} 中${chinese}“{{query}}”`] as const,
})

// The wording for several calls does not count the same thing everywhere. With a count of 3,
// cropImage says 'Cropped 3 images', while canvasRead says 'Read the Canvas 3 times', because the
// same canvas is read again. The entries under summary are mostly lower-case fragments, meant to
// be joined with the separator into one sentence, as in 'Edited 2 files, read a file'. English
// needs both usedToolA and usedToolAn for its article, as in 'used an MCP tool', though their
// Chinese halves are equal; the Chinese separator has no space after it.
addTexts({
  timeline: {
    tools: {
      generateImage: toolTexts(
        ['Generate image', 'Generating an image', 'Generated an image', 'Generated {{count}} images'],
        ['生成图片', '正在生成图片', '生成了图片', '生成了 {{count}} 张图片'],
      ),
      removeBackground: toolTexts(
        [
          'Remove background',
          'Removing the background',
          'Removed a background',
          'Removed {{count}} backgrounds',
        ],
        ['去除背景', '正在去除背景', '去除了背景', '去除了 {{count}} 张图片的背景'],
      ),
      cropImage: toolTexts(
        ['Crop image', 'Cropping an image', 'Cropped an image', 'Cropped {{count}} images'],
        ['裁剪图片', '正在裁剪图片', '裁剪了图片', '裁剪了 {{count}} 张图片'],
      ),
      splitGrid: toolTexts(
        ['Split image', 'Splitting an image', 'Split an image', 'Split {{count}} images'],
        ['拆分图片', '正在拆分图片', '拆分了图片', '拆分了 {{count}} 张图片'],
      ),
      recallImage: toolTexts(
        [
          'Look at earlier image',
          'Looking at an earlier image',
          'Looked at an earlier image',
          'Looked at {{count}} earlier images',
        ],
        ['查看先前图片', '正在查看先前的图片', '查看了先前的图片', '查看了 {{count}} 张先前的图片'],
      ),
      recallHistory: toolTexts(
        [
          'Search history',
          'Searching earlier messages',
          'Searched earlier messages',
          'Searched earlier messages {{count}} times',
        ],
        ['搜索历史', '正在搜索较早的消息', '搜索了较早的消息', '搜索了 {{count}} 次较早的消息'],
      ),
      generateVideo: toolTexts(
        ['Generate video', 'Generating a video', 'Generated a video', 'Generated {{count}} videos'],
        ['生成视频', '正在生成视频', '生成了视频', '生成了 {{count}} 个视频'],
      ),
      videoFrames: toolTexts(
        [
          'Take video frames',
          'Taking frames from a video',
          'Took frames from a video',
          'Took frames from {{count}} videos',
        ],
        ['提取视频帧', '正在提取视频帧', '提取了视频帧', '提取了 {{count}} 个视频的帧'],
      ),
      composeVideo: toolTexts(
        ['Compose video', 'Composing a video', 'Composed a video', 'Composed {{count}} videos'],
        ['合成视频', '正在合成视频', '合成了视频', '合成了 {{count}} 个视频'],
      ),
      gifFrames: toolTexts(
        [
          'Take GIF frames',
          'Taking frames from a GIF',
          'Took frames from a GIF',
          'Took frames from {{count}} GIFs',
        ],
        ['提取 GIF 帧', '正在提取 GIF 帧', '提取了 GIF 帧', '提取了 {{count}} 个 GIF 的帧'],
      ),
      composeGif: toolTexts(
        ['Compose GIF', 'Composing a GIF', 'Composed a GIF', 'Composed {{count}} GIFs'],
        ['合成 GIF', '正在合成 GIF', '合成了 GIF', '合成了 {{count}} 个 GIF'],
      ),
      generate3d: toolTexts(
        [
          'Generate 3D model',
          'Generating a 3D model',
          'Generated a 3D model',
          'Generated {{count}} 3D models',
        ],
        ['生成 3D 模型', '正在生成 3D 模型', '生成了 3D 模型', '生成了 {{count}} 个 3D 模型'],
      ),
      animate3d: toolTexts(
        ['Animate 3D model', 'Animating a 3D model', 'Animated a 3D model', 'Animated {{count}} 3D models'],
        ['制作 3D 动画', '正在制作 3D 动画', '制作了 3D 动画', '制作了 {{count}} 个 3D 动画'],
      ),
      generateAudio: toolTexts(
        ['Generate audio', 'Generating audio', 'Generated audio', 'Generated audio {{count}} times'],
        ['生成音频', '正在生成音频', '生成了音频', '生成了 {{count}} 段音频'],
      ),
      mediaModels: toolTexts(
        [
          'Look up media models',
          'Looking up media models',
          'Looked up media models',
          'Looked up media models {{count}} times',
        ],
        ['查看媒体模型', '正在查看媒体模型', '查看了媒体模型', '查看了 {{count}} 次媒体模型'],
      ),
      canvasRead: toolTexts(
        ['Read Canvas', 'Reading the Canvas', 'Read the Canvas', 'Read the Canvas {{count}} times'],
        ['读取画布', '正在读取画布', '读取了画布', '读取了 {{count}} 次画布'],
      ),
      canvasEdit: toolTexts(
        ['Edit Canvas', 'Editing the Canvas', 'Edited the Canvas', 'Edited the Canvas {{count}} times'],
        ['编辑画布', '正在编辑画布', '编辑了画布', '编辑了 {{count}} 次画布'],
      ),
      canvasCheck: toolTexts(
        ['Check Canvas', 'Checking the Canvas', 'Checked the Canvas', 'Checked the Canvas {{count}} times'],
        ['检查画布', '正在检查画布', '检查了画布', '检查了 {{count}} 次画布'],
      ),
      canvasInit: toolTexts(
        ['Set up Canvas', 'Setting up the Canvas', 'Set up the Canvas', 'Set up the Canvas {{count}} times'],
        ['准备画布', '正在准备画布', '准备了画布', '准备了 {{count}} 次画布'],
      ),
      canvasMedia: toolTexts(
        [
          'Generate on Canvas',
          'Generating media on the Canvas',
          'Generated media on the Canvas',
          'Generated media on the Canvas {{count}} times',
        ],
        ['在画布上生成', '正在画布上生成媒体', '在画布上生成了媒体', '在画布上生成了 {{count}} 次媒体'],
      ),
      projectGuide: toolTexts(
        [
          'Read project guide',
          'Reading the project guide',
          'Read the project guide',
          'Read the project guide {{count}} times',
        ],
        ['阅读项目指南', '正在阅读项目指南', '阅读了项目指南', '阅读了 {{count}} 次项目指南'],
      ),
      panelScreenshot: toolTexts(
        ['Look at panel', 'Looking at a panel', 'Looked at a panel', 'Looked at {{count}} panels'],
        ['查看面板', '正在查看面板', '查看了面板', '查看了 {{count}} 个面板'],
      ),
      browser: toolTexts(
        ['Use browser', 'Using the browser', 'Used the browser', 'Used the browser {{count}} times'],
        ['使用浏览器', '正在使用浏览器', '使用了浏览器', '使用了 {{count}} 次浏览器'],
      ),
      webFetch: toolTexts(
        ['Read web page', 'Reading a web page', 'Read a web page', 'Read {{count}} web pages'],
        ['阅读网页', '正在阅读网页', '阅读了网页', '阅读了 {{count}} 个网页'],
      ),
      questionnaire: toolTexts(
        ['Ask questions', 'Asking questions', 'Asked questions', 'Asked questions {{count}} times'],
        ['提问', '正在提问', '提出了问题', '提问了 {{count}} 次'],
      ),
      subagent: toolTexts(
        ['Start sub-agent', 'Starting a sub-agent', 'Started a sub-agent', 'Started {{count}} sub-agents'],
        ['启动子 Agent', '正在启动子 Agent', '启动了子 Agent', '启动了 {{count}} 个子 Agent'],
      ),
      updatePlan: toolTexts(
        ['Update plan', 'Updating the plan', 'Updated the plan', 'Updated the plan {{count}} times'],
        ['更新计划', '正在更新计划', '更新了计划', '更新了 {{count}} 次计划'],
      ),
      installPlugin: toolTexts(
        ['Install plugin', 'Installing a plugin', 'Installed a plugin', 'Installed {{count}} plugins'],
        ['安装插件', '正在安装插件', '安装了插件', '安装了 {{count}} 个插件'],
      ),
      forkPlugin: toolTexts(
        [
          'Copy plugin',
          'Copying a plugin into the project',
          'Copied a plugin into the project',
          'Copied {{count}} plugins into the project',
        ],
        ['复制插件', '正在将插件复制到项目', '将插件复制到了项目', '将 {{count}} 个插件复制到了项目'],
      ),
      managePlugins: toolTexts(
        ['Manage plugins', 'Managing plugins', 'Managed plugins', 'Managed plugins {{count}} times'],
        ['管理插件', '正在管理插件', '管理了插件', '管理了 {{count}} 次插件'],
      ),
      gameSdk: toolTexts(
        [
          'Set up game SDK',
          'Setting up the game SDK',
          'Set up the game SDK',
          'Set up the game SDK {{count}} times',
        ],
        ['配置游戏 SDK', '正在配置游戏 SDK', '配置了游戏 SDK', '配置了 {{count}} 次游戏 SDK'],
      ),
      multiplayerSetup: toolTexts(
        [
          'Set up multiplayer',
          'Setting up multiplayer',
          'Set up multiplayer',
          'Set up multiplayer {{count}} times',
        ],
        ['配置多人游戏', '正在配置多人游戏', '配置了多人游戏', '配置了 {{count}} 次多人游戏'],
      ),
      multiplayerTest: toolTexts(
        [
          'Test multiplayer rules',
          'Testing multiplayer rules',
          'Tested multiplayer rules',
          'Tested multiplayer rules {{count}} times',
        ],
        ['测试多人规则', '正在测试多人游戏规则', '测试了多人游戏规则', '测试了 {{count}} 次多人游戏规则'],
      ),
      assetSearch: toolTexts(
        [
          'Search assets',
          'Searching for assets',
          'Searched for assets',
          'Searched for assets {{count}} times',
        ],
        ['搜索素材', '正在搜索素材', '搜索了素材', '搜索了 {{count}} 次素材'],
      ),
      assetUse: toolTexts(
        ['Add asset', 'Adding an asset', 'Added an asset', 'Added {{count}} assets'],
        ['添加素材', '正在添加素材', '添加了素材', '添加了 {{count}} 个素材'],
      ),
    },
    detail: {
      command: ['command', '命令'],
      commandFailed: ['The command failed.', '命令执行失败。'],
      customProvider: ['your own provider', '自定义服务'],
      diff: ['Changes', '更改'],
      diffTruncated: ['Only the first changes are shown.', '仅显示前面的更改。'],
      fallback: [
        '{{provider}} did not answer, so another provider was used.',
        '{{provider}} 未响应，已改用其他服务。',
      ],
      file: ['File', '文件'],
      fileChangeFailed: ['The file could not be changed.', '无法更改文件。'],
      input: ['Input', '输入'],
      operationFailed: ['This did not work.', '操作失败。'],
      output: ['Output', '输出'],
      outputTruncated: ['Only a part of the output is shown.', '仅显示部分输出。'],
      path: ['Folder', '文件夹'],
      provider: ['Provider', '服务'],
      query: ['Search', '搜索'],
      queryIn: ['{{query}} in {{path}}', '在 {{path}} 中搜索 {{query}}'],
      result: ['Result', '结果'],
      resultTruncated: ['Only a part of the result is shown.', '仅显示部分结果。'],
      results: ['Results', '结果'],
      resultsTruncated: ['Only the first results are shown.', '仅显示前面的结果。'],
      search: ['Search', '搜索'],
      shell: ['Command', '命令'],
      toolFailed: ['The tool failed.', '工具执行失败。'],
      toolImage: ['Image of the tool', '工具的图片'],
      toolImageNumber: ['Image {{number}} of the tool', '工具的图片 {{number}}'],
      unknownFile: ['Unknown file', '未知文件'],
      webSearchFailed: ['The search failed.', '搜索失败。'],
    },
    group: {
      edit: ['Editing files', '正在编辑文件'],
      list: ['Looking through folders', '正在查看文件夹'],
      read: ['Reading files', '正在读取文件'],
      search: ['Searching files', '正在搜索文件'],
      web: ['Searching the web', '正在搜索网页'],
    },
    playtest: {
      action: forms(['Playing a step', '正在操作一步'], ['Played a step', '操作了一步']),
      actions: forms(['Playing the game', '正在试玩游戏'], ['Played the game', '试玩了游戏']),
      capture: forms(
        ['Taking a picture of the game', '正在截取游戏画面'],
        ['Took a picture of the game', '截取了游戏画面'],
      ),
      close: forms(['Closing the game', '正在关闭游戏'], ['Closed the game', '关闭了游戏']),
      inspect: forms(['Looking at the game', '正在查看游戏'], ['Looked at the game', '查看了游戏']),
      open: forms(['Starting the game', '正在启动游戏'], ['Started the game', '启动了游戏']),
      other: forms(['Testing the game', '正在测试游戏'], ['Tested the game', '测试了游戏']),
    },
    pluginTool: ['{{plugin}}: {{tool}}', '{{plugin}}：{{tool}}'],
    preparing: {
      bash: ['Preparing a command', '正在准备命令'],
      edit: ['Preparing an edit', '正在准备编辑'],
      game_use: ['Preparing a test of the game', '正在准备测试游戏'],
      mcp: ['Preparing a tool', '正在准备工具'],
      other: ['Preparing: {{tool}}', '正在准备{{tool}}'],
      read: ['Preparing to read', '正在准备读取'],
      tool: ['Preparing a tool', '正在准备工具'],
      web_search: ['Preparing a search', '正在准备搜索'],
      write: ['Writing a file', '正在编写文件'],
    },
    queued: ['Next: {{tool}}', '接下来：{{tool}}'],
    ran: ['Ran {{command}}', '运行了 {{command}}'],
    running: ['Running {{command}}', '正在运行 {{command}}'],
    search: {
      finding: search('Finding', '查找'),
      searchedFor: search('Searched for', '搜索了'),
      searchedWeb: search('Searched the web for', '在网上搜索了'),
      searchingFor: search('Searching for', '正在搜索'),
      searchingWeb: search('Searching the web for', '正在网上搜索'),
    },
    stillComing: ['Left generating; the result goes to the canvas', '在后台继续生成，结果会放到画布上'],
    summary: {
      actionFailed: ['an action failed', '一项操作失败'],
      actionsFailed: ['some actions failed', '部分操作失败'],
      actionStopped: ['an action was stopped', '一项操作已停止'],
      actionsStopped: ['some actions were stopped', '部分操作已停止'],
      editedFile: ['edited a file', '编辑了一个文件'],
      editedFiles: ['edited {{count}} files', '编辑了 {{count}} 个文件'],
      playtested: ['tested the game', '测试了游戏'],
      ranCommand: ['ran a command', '运行了一条命令'],
      ranCommands: ['ran {{count}} commands', '运行了 {{count}} 条命令'],
      readFile: ['read a file', '读取了一个文件'],
      readFiles: ['read {{count}} files', '读取了 {{count}} 个文件'],
      searchedWeb: ['searched the web', '搜索了网页'],
      searchedWebMultiple: ['searched the web {{count}} times', '搜索了 {{count}} 次网页'],
      separator: [', ', '，'],
      usedPlugin: ['used {{name}}', '使用了 {{name}}'],
      usedToolA: ['used a {{name}} tool', '使用了 {{name}} 工具'],
      usedToolAn: ['used an {{name}} tool', '使用了 {{name}} 工具'],
      usedTools: ['Used tools', '使用了工具'],
      usedToolsNamed: ['used {{name}} tools', '使用了 {{name}} 工具'],
    },
    target: {
      edited: target(['Edited', '编辑了'], ['Edited a file', '编辑了文件']),
      editing: target(['Editing', '正在编辑'], ['Editing a file', '正在编辑文件']),
      listed: target(['Looked through', '查看了'], ['Looked through a folder', '查看了文件夹']),
      listing: target(['Looking through', '正在查看'], ['Looking through a folder', '正在查看文件夹']),
      read: target(['Read', '读取了'], ['Read a file', '读取了文件']),
      reading: target(['Reading', '正在读取'], ['Reading a file', '正在读取文件']),
      writing: target(['Writing', '正在编写'], ['Writing a file', '正在编写文件']),
    },
    used: ['Used {{tool}}', '使用了 {{tool}}'],
  },
})
