import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  gameFrame: {
    leave: ['{{key}} leaves the game', '按 {{key}} 离开游戏'],
  },
})
