import {
  BoxIcon,
  FileTextIcon,
  ImageIcon,
  MusicIcon,
  RunningIcon,
  TableIcon,
  TextIcon,
  VideoIcon,
} from '../../ui/icons/icon-set.tsx'

export const NODE_ICONS = {
  text: TextIcon,
  document: FileTextIcon,
  table: TableIcon,
  image: ImageIcon,
  video: VideoIcon,
  audio: MusicIcon,
  'model-3d': BoxIcon,
  'animate-3d': RunningIcon,
}

/** By the kind of media that a node shows or a reference stands for. */
export const MEDIA_ICONS = { ...NODE_ICONS, model: BoxIcon, animation: RunningIcon }
