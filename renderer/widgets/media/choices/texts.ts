import { addTexts } from '../../../i18n/dictionaries.ts'

addTexts({
  audioStudio: {
    loadingSample: ['Loading sample… Click to cancel', '正在加载示例… 点击可取消'],
    playSample: ['Play official sample', '播放官方示例'],
    sampleFailed: ["Couldn't load the sample. Click to try again", '无法加载示例。点击可重试'],
    stopSample: ['Stop sample', '停止播放示例'],
  },
  chipSelect: {
    noMatches: ['No matches', '没有匹配项'],
    nothing: ['Nothing to choose', '没有可选项'],
    search: ['Search {{label}}', '搜索{{label}}'],
    select: ['Choose', '选择'],
  },
})
