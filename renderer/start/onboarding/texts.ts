import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  onboarding: {
    welcome: ['Welcome to Brivalto', '欢迎使用 Brivalto'],
    welcomeStep: ['Make it yours', '个性化设置'],
    providerStep: ['Connect a model', '连接模型'],
    gettingStarted: ['Getting started', '开始使用'],
    step: ['Step {{number}} of 2: {{title}}', '第 {{number}} 步，共 2 步：{{title}}'],
    continue: ['Continue', '继续'],
    skipStep: ['Skip for now', '暂时跳过'],
    enterStudio: ['Start making', '开始创作'],
    chooseProvider: ['Which AI should build your games?', '由谁来制作你的游戏？'],
    defaultModel: ['Default model', '默认模型'],
    loadingAgentModels: ['Looking for the agents’ models…', '正在查找 Agent 的模型…'],
    providerUnavailable: [
      'This provider is no longer offered. Choose another.',
      '此服务商已不再提供。请另选一个。',
    ],
    editProvider: ['Edit provider', '编辑服务商'],
    addProvider: ['Add a provider', '添加服务商'],
    connectProvider: ['Connect {{name}}', '连接 {{name}}'],
    keyLocal: ['Your key stays on this computer.', '密钥只保存在这台电脑上。'],
    preparing: ['Getting things ready…', '正在准备…'],

    detectedAgents: ['On this computer', '这台电脑上的 Agent'],
    localAgents: ['Other coding agents', '其他编程 Agent'],
    otherAgents: ['Also works with {{names}}', '也支持 {{names}}'],
    agentReady: ['Ready', '已就绪'],
    agentSignedOut: ['Signed out', '未登录'],
    useAgent: ['Use', '使用'],
    selected: ['Selected', '已选择'],

    providers: ['Model providers', '模型服务商'],
    addCustomProvider: ['Add a custom provider', '添加自定义服务商'],
    searchProviders: ['Search providers', '搜索服务商'],
    loadingProviders: ['Loading providers…', '正在加载服务商…'],
    noProviders: ['No providers match.', '没有匹配的服务商。'],
    noModels: ['None of its models is turned on', '未启用它的任何模型'],
    localModel: ['Runs on this computer', '在这台电脑上运行'],
    configure: ['Set up', '设置'],

    petPup: ['Pet the pup', '摸摸小狗'],
    pupBark: ['Woof!', '汪！'],
  },
  codingAgents: { notInstalled: ['Not installed', '未安装'] },
})
