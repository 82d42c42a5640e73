import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  editorCanvas: {
    select: ['Select', '选择'],
    pan: ['Pan (hold Space)', '平移（按住空格键）'],
    zoom: ['Zoom', '缩放'],
    zoomIn: ['Zoom in', '放大'],
    zoomOut: ['Zoom out', '缩小'],
    resetZoom: ['Zoom to 100%', '缩放至 100%'],
    fit: ['Fit to view', '适应视图'],
    nodeHelp: [
      'Press Enter to select the node, the arrow keys to move it, Alt, Shift and an arrow key to resize it, and Delete to remove it.',
      '按 Enter 选中节点，用方向键移动，用 Alt+Shift+方向键调整大小，按 Delete 删除。',
    ],
    edgeHelp: [
      'Press Enter to select the connection and Delete to remove it.',
      '按 Enter 选中连线，按 Delete 删除。',
    ],
    nodeMoved: ['Moved to {{x}}, {{y}}', '已移动到 {{x}}, {{y}}'],
  },
})
