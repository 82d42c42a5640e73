import { memo, type ComponentType } from 'react'
import type { NodeViewProps } from '../model/node-views.ts'
import { FileNode, LibraryAssetNode } from './asset-nodes.tsx'
import { AudioNode } from './audio/audio-node.tsx'
import { ReferenceEdge } from './chrome/reference-edge.tsx'
import { GroupNode } from './group-node.tsx'
import { BackgroundRemovalNode, ImageNodeSettings } from './media/image-node.tsx'
import { VideoNodeSettings } from './media/video-node.tsx'
import { AnimationNode } from './model3d/animation-node.tsx'
import { Model3DNode } from './model3d/model3d-node.tsx'
import { PluginNode } from './plugin-node.tsx'
import { TextNode } from './text-node.tsx'

export const NODE_VIEWS = {
  group: memoView(GroupNode),
  text: memoView(TextNode),
  image: memoView(ImageNode),
  video: memoView(VideoNodeSettings),
  audio: memoView(AudioNode),
  'model-3d': memoView(Model3DNode),
  'animate-3d': memoView(AnimationNode),
  asset: memoView(LibraryAssetNode),
  file: memoView(FileNode),
  plugin: memoView(PluginNode),
}

export const EDGE_TYPES = { reference: ReferenceEdge }

function ImageNode(props: NodeViewProps<'image'>) {
  return props.data.backgroundRemoval ? (
    <BackgroundRemovalNode {...props} />
  ) : (
    <ImageNodeSettings {...props} />
  )
}

/** The library also passes a view its position, which would draw it again in every frame of a drag. */
function memoView<Props extends { data: unknown; selected: boolean }>(View: ComponentType<Props>) {
  return memo(View, (before, after) => before.data === after.data && before.selected === after.selected)
}
