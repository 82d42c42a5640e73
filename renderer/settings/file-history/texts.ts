/*
 * Registers the words for a project's file history, its clearing dialog, the calendar and the
 * automatic clearing. Importing the file is enough, since `addTexts` runs at once; the components
 * that use these keys import it for that effect alone.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

// Each entry is a pair, English first and Chinese second. Names in double braces are filled in by
// the caller and must be spelled the same in both languages. `period7` to `period365` are reached
// through a key built from the number of days, so a search for their full names won't find that
// use; they have to match `PERIODS`. The `_one` and `_other` endings hold the singular and plural,
// which are the same in Chinese.
addTexts({
  projectFileHistory: {
    title: ['File history', '文件历史'],
    hint: ['Kept so that turns can be undone.', '保留这些记录以便撤销对话轮次。'],
    hintAuto: ['Kept for {{period}} so that turns can be undone.', '保留 {{period}}，以便撤销对话轮次。'],
    size: ['{{size}} used', '已用 {{size}}'],
    unavailableShort: ['Unavailable', '不可用'],
    freeUp: ['Free up space', '释放空间'],

    dialogTitle: ['Clear file history', '清理文件历史'],
    dialogDescription: [
      'Your files and conversations stay as they are. Older turns can no longer be undone.',
      '你的文件和对话保持不变，但较早的轮次将无法再撤销。',
    ],
    period: ['Older than', '早于'],
    period7: ['7 days', '7 天'],
    period30: ['30 days', '30 天'],
    period90: ['90 days', '90 天'],
    period365: ['1 year', '1 年'],
    periodCustom: ['Custom', '自定义'],
    customDate: ['Pick a day', '选择日期'],
    previousMonth: ['Previous month', '上个月'],
    nextMonth: ['Next month', '下个月'],
    frees: ['will be freed', '将被释放'],
    turns_one: ['turn can no longer be undone', '个轮次将无法撤销'],
    turns_other: ['turns can no longer be undone', '个轮次将无法撤销'],
    before: ['Clears the history from before {{date}}.', '将清理 {{date}} 之前的历史。'],
    unavailable: ['The file history can’t be read right now.', '暂时无法读取文件历史。'],
    clear: ['Clear', '清理'],
    clearSize: ['Clear {{size}}', '清理 {{size}}'],
    clearing: ['Clearing…', '正在清理…'],
    nothing: ['Nothing to clear', '没有可清理的内容'],

    autoClear: ['Clear old history automatically', '自动清理旧历史'],
    autoClearHint: [
      'In every project. Older turns can no longer be undone.',
      '适用于所有项目。较早的轮次将无法再撤销。',
    ],
    autoClearOff: ['Off', '关闭'],
    autoClearConfirmTitle: ['Clear history older than {{period}}?', '清理早于 {{period}}的历史？'],
    autoClearConfirmDescription: [
      'In every project, turns older than this can no longer be undone. Files and conversations stay as they are.',
      '所有项目中早于此时间的轮次都将无法再撤销。文件和对话保持不变。',
    ],
    autoClearConfirm: ['Clear automatically', '自动清理'],
  },
})
