import { addTexts } from '../i18n/dictionaries.ts'

addTexts({
  mediaDefaults: {
    usage: {
      image: ['Images', '图像'],
      video: ['Videos', '视频'],
      '3d': ['3D models', '3D 模型'],
      speech: ['Speech', '语音'],
      'sound-effect': ['Sound effects', '音效'],
      music: ['Music', '音乐'],
    },
  },
  quota: {
    checking: ['Checking your daily allowance…', '正在查询每日额度…'],
    unavailable: ['Not available', '不可用'],
    unit: {
      requests: ['requests', '次请求'],
      tokens: ['tokens', '个 token'],
      images: ['images', '张图像'],
      models: ['models', '个模型'],
      credits: ['credits', '点额度'],
    },
  },
})
