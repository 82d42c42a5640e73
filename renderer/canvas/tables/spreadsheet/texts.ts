import { addTexts } from '../../../i18n/dictionaries.ts'

addTexts({
  tableProblem: {
    number: ['Enter a finite number for a number cell.', '数字单元格需要输入有限的数字。'],
    boolean: ['Enter true or false for a boolean cell.', '布尔单元格需要输入 true 或 false。'],
    cellLength: ['Cells support up to 10,000 characters.', '单元格最多容纳 10,000 个字符。'],
    size: ['The table is too large.', '表格过大。'],
    columns: ['Tables support up to 100 columns.', '表格最多支持 100 列。'],
    rows: ['Tables support up to 1,000 rows.', '表格最多支持 1,000 行。'],
    openQuote: ['A quoted cell is missing its closing quote.', '带引号的单元格缺少结束引号。'],
    afterQuote: ['Unexpected text after a quoted cell.', '带引号的单元格后面有多余的文本。'],
    paste: [
      'Paste exceeds the table limit (1,000 rows, 100 columns).',
      '粘贴内容超出表格上限（1,000 行、100 列）。',
    ],
  },
})
