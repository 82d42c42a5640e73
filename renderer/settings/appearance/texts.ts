/*
 * Adds the English and Chinese texts of the appearance settings to the dictionary as soon as the
 * module is loaded.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

// Some keys are put together at run time from the values of APPEARANCES and PALETTES, so a search
// for the full key finds no use. A palette needs two entries: 'warm' reads `palettes.warm` for its
// label and `palettes.warmHint` for its description.
addTexts({
  settings: {
    appearance: {
      language: ['Language', '语言'],
      languageLabel: ['Interface language', '界面语言'],
      theme: ['Theme', '主题'],
      system: ['System', '跟随系统'],
      light: ['Light', '浅色'],
      dark: ['Dark', '深色'],
      palette: ['Palette', '配色'],
      paletteHint: ['The greys behind the interface.', '界面所用的灰色基调。'],
      pluginTheme: ['From {{plugin}}', '来自 {{plugin}}'],
      palettes: {
        neutral: ['Neutral', '中性'],
        neutralHint: ['Plain greys', '纯净的灰色'],
        warm: ['Warm', '暖色'],
        warmHint: ['Paper-like warm greys', '纸张般的暖灰色'],
        contrast: ['High contrast', '高对比度'],
        contrastHint: ['Layers pushed further apart', '层次更加分明'],
      },
      display: ['Display', '显示'],
      zoom: ['Zoom', '缩放'],
      zoomHint: ['Or press {{zoomIn}} and {{zoomOut}}', '也可以按 {{zoomIn}} 和 {{zoomOut}}'],
      chatFont: ['Chat font', '对话字体'],
      chatFontSample: [
        'Preview: a pixel-art puzzle game with three endings.',
        '预览：一款有三个结局的像素风解谜游戏。',
      ],
      fontDefault: ['Default', '默认'],
      fontSerif: ['Serif', '衬线'],
    },
  },
})
