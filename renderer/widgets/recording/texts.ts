import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  gameRecording: {
    start: ['Record the game', '录制游戏'],
    preparing: ['Getting ready to record', '正在准备录制'],
    stop: ['Stop recording', '停止录制'],
    shortcutHint: ['Or press {{shortcut}} while playing', '或在游戏中按 {{shortcut}}'],
    recordingStatus: ['Recording, {{time}}', '正在录制，{{time}}'],
    saving: ['Saving…', '正在保存…'],
    saveAgain: ['Save the recording again', '重新保存录制内容'],
    saved: ['Recording saved', '录制内容已保存'],
    failed: ['The recording failed', '录制失败'],
  },
})
