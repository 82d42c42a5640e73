/*
 * Gives the components that draw the canvas's nodes and edges, looked up by type key. Both tables
 * are module constants, so their identity stays the same from render to render.
 */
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
  group: GroupNode,
  text: TextNode,
  image: ImageNode,
  video: VideoNodeSettings,
  audio: AudioNode,
  'model-3d': Model3DNode,
  'animate-3d': AnimationNode,
  asset: LibraryAssetNode,
  file: FileNode,
  plugin: PluginNode,
}

export const EDGE_TYPES = { reference: ReferenceEdge }

/**
 * The two branches are separate component types, so React remounts the node, and drops its local
 * state, when `backgroundRemoval` changes between set and unset.
 */
function ImageNode(props: NodeViewProps<'image'>) {
  return props.data.backgroundRemoval ? (
    <BackgroundRemovalNode {...props} />
  ) : (
    <ImageNodeSettings {...props} />
  )
}
