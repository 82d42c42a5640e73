import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  models: {
    title: ['Models', '模型'],
    search: ['Search models', '搜索模型'],
  },
  modelSelector: {
    allModels: ['All models', '全部模型'],
    allProviders: ['All', '全部'],
    back: ['Back', '返回'],
    connect: ['Connect a model', '连接模型'],
    error: ['Models unavailable', '无法加载模型'],
    fast: ['Fast mode', '快速模式'],
    fastHint: ['Fast mode: quicker answers, higher usage', '快速模式：回答更快，用量更高'],
    loading: ['Loading models…', '正在加载模型…'],
    manage: ['Manage models', '管理模型'],
    model: ['Model', '模型'],
    noMatch: ['No matching models', '没有匹配的模型'],
    none: ['No model', '没有模型'],
    providers: ['Providers', '服务商'],
    reasoning: ['Thinking: {{level}}', '思考：{{level}}'],
    recent: ['Recent', '最近使用'],
    setup: ['Connect a model provider or a coding agent to begin.', '连接模型服务商或编程 Agent 即可开始。'],
    textModel: ['Text model: {{name}}', '文本模型：{{name}}'],
    textModelTitle: ['{{provider}} · {{name}}', '{{provider}} · {{name}}'],
    thinking: ['Thinking', '思考'],
  },
})
