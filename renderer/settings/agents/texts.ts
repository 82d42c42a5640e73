/*
 * Adds the English and Chinese texts of the agent settings to the dictionary. The call runs when
 * the module is loaded, which is why components import it without taking a name from it. They then
 * read a text with `t` by its path through the nested keys, so 'settings.agents.back' gives 'Back
 * to Agents' or its Chinese counterpart.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

// Each pair is English first, Chinese second, and both must use the same {{placeholders}}, because
// the caller passes one set of values for either language. The endings _one and _other are plural
// forms of one text: a count of 1 gives 'After 1 minute', 5 gives 'After 5 minutes'; the Chinese
// forms are equal since the noun doesn't change. In `unreadable`, {{problem}} stands before a
// further sentence, so it has to be a full sentence itself. Other modules add to the `settings`
// group too, so a new key must not collide with theirs.
addTexts({
  agents: {
    builtIn: ['Built in', '内置'],
    default: ['Default', '默认'],
    brivaltoNoModels: ['No models connected yet', '尚未连接模型'],
    manageModels: ['Manage models', '管理模型'],
  },
  mediaDefaults: { connectFirst: ['Connect a provider first', '请先连接服务商'] },
  questionnaire: {
    autoTitle: ['Answer questions automatically', '自动回答问题'],
    autoHint: [
      'When you don’t reply, the agent goes on with the answers it recommended.',
      '如果你没有回复，Agent 会采用它推荐的答案继续。',
    ],
    manual: ['Never', '从不'],
    afterMinutes_one: ['After {{count}} minute', '{{count}} 分钟后'],
    afterMinutes_other: ['After {{count}} minutes', '{{count}} 分钟后'],
  },
  settings: {
    agents: {
      notFound: ['Agent not found', '找不到该 Agent'],
      back: ['Back to Agents', '返回 Agent 列表'],
      manage: ['Open {{name}}', '打开 {{name}}'],
      brivaltoModel: [
        'Uses the models you connect in Providers · now {{model}}',
        '使用你在“服务商”中连接的模型 · 当前为 {{model}}',
      ],
      brivaltoSummary: ['Uses the models you connect in Providers', '使用你在“服务商”中连接的模型'],
      brivaltoDescription: [
        'The built-in agent, using the models you connect.',
        '内置 Agent，使用你连接的模型。',
      ],
      models: ['Models', '模型'],
      modelsHint: ['New conversations start on this model.', '新对话使用此模型。'],
      chatModel: ['Chat model', '对话模型'],
      chatModelHint: [
        'Also writes Canvas text, ideas, project names and plugin answers.',
        '也用于生成画布文本、灵感、项目名称和插件回答。',
      ],
      instructions: {
        group: ['Instructions', '指令'],
        title: ['Agent instructions', 'Agent 指令'],
        rowHint: ['Instructions for every project', '适用于所有项目的指令'],
        description: [
          'What Brivalto tells the agent, plus your own instructions.',
          'Brivalto 提供给 Agent 的指令，以及你自己的指令。',
        ],
        mine: ['My instructions', '我的指令'],
        mineHint: [
          "Applies to every project, for Brivalto's agent and coding agents. Changes apply from the next message.",
          '适用于所有项目中的 Brivalto Agent 和编程 Agent。更改从下一条消息起生效。',
        ],
        unreadable: [
          "Your saved instructions can't be used: {{problem}} Fix or remove the file to change them.",
          '无法使用已保存的指令：{{problem}} 请修复或删除该文件后再修改。',
        ],
        placeholder: [
          'For example: Reply in Chinese. Name files and code in English. Ask before adding a new library.',
          '例如：用中文回复。文件和代码用英文命名。添加新的库之前先问我。',
        ],
        count: ['{{count}} / {{max}} characters', '{{count}} / {{max}} 个字符'],
        saved: ['Saved', '已保存'],
        unsaved: ['Not saved yet', '尚未保存'],
        builtIn: ["Brivalto's instructions", 'Brivalto 的指令'],
        builtInHint: [
          'By project type, as a new project gets them.',
          '按项目类型列出，即新项目会收到的内容。',
        ],
        pluginBuilder: ['Plugin Builder', '插件构建器'],
        fullHint: [
          "To see what a conversation actually received, choose This conversation's instructions in its menu.",
          '要查看某个对话实际收到的内容，请在其菜单中选择“此对话的指令”。',
        ],
      },
    },
  },
})
