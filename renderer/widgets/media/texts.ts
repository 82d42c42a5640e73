import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  mediaDefaults: {
    usage: {
      image: ['Images', '图片'],
      video: ['Videos', '视频'],
      '3d': ['3D models', '3D 模型'],
      speech: ['Speech', '语音'],
      'sound-effect': ['Sound effects', '音效'],
      music: ['Music', '音乐'],
      transcription: ['Transcription', '语音转文字'],
    },
  },
  timeline: {
    generated3d: ['Generated 3D model', '生成的 3D 模型'],
    generatedImage: ['Generated image', '生成的图片'],
  },
  quota: {
    allowanceRemaining: ['Allowance left', '剩余额度'],
    dailyCredits: ['Daily credits', '每日积分'],
    dailyQuota: ['Daily allowance', '每日额度'],
    held: [' · {{amount}} {{unit}} held by running jobs', ' · 运行中的任务占用 {{amount}} {{unit}}'],
    leftToday: ['{{amount}} {{unit}} left today', '今日剩余 {{amount}} {{unit}}'],
    notEnough: ['Not enough left for this today.', '今日剩余额度不足。'],
    perGeneration_one: ['{{credits}} credit each', '每次 {{credits}} 积分'],
    perGeneration_other: ['{{credits}} credits each', '每次 {{credits}} 积分'],
    quotaUnavailable: ['The allowance can’t be shown right now.', '暂时无法显示额度。'],
    remaining: ['{{label}} left', '{{label}}剩余'],
    resets: ['Resets {{time}}', '{{time}} 重置'],
    signIn: ['Sign in for a free daily allowance', '登录即可获得每日免费额度'],
    temporarilyUnavailable: ['Temporarily unavailable', '暂时不可用'],
    checking: ['Checking your daily allowance…', '正在查询每日额度…'],
    unavailable: ['Not available', '不可用'],
    unit: {
      requests_one: ['request', '次请求'],
      requests_other: ['requests', '次请求'],
      tokens_one: ['token', '个 Token'],
      tokens_other: ['tokens', '个 Token'],
      images_one: ['image', '张图片'],
      images_other: ['images', '张图片'],
      models_one: ['model', '个模型'],
      models_other: ['models', '个模型'],
      credits_one: ['credit', '积分'],
      credits_other: ['credits', '积分'],
    },
  },
  assetCanvas: {
    op: {
      animate: ['Animate', '添加动画'],
      image: ['From images', '图片生成'],
      remesh: ['Remesh', '重建网格'],
      retexture: ['Retexture', '重新贴图'],
      text: ['From text', '文字生成'],
    },
  },
})
