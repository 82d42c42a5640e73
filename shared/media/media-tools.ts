/** The most frames, grid cells or input images of one operation. */
export const MAX_MEDIA_FRAMES = 100
/** Bounds an operation's outputs together, its temporary files, and its intermediate images. */
export const MAX_MEDIA_OUTPUT_BYTES = 128 * 1024 * 1024
export const MAX_MEDIA_TOTAL_PIXELS = 64_000_000

/** The categories of an image node's toolbar on the canvas. Splitting a grid has a picker of its own. */
export const MEDIA_TOOL_GROUPS = [
  { id: 'image-processing', operations: ['remove-image-background', 'crop-image'] },
  { id: 'gif-frames', operations: ['extract-gif-frames', 'compose-gif', 'compose-video'] },
] as const

/** Whether an operation takes an ordered selection of several images. */
export function isMultiImageOperation(operation: string): boolean {
  return ['compose-gif', 'compose-image-layers', 'compose-video'].includes(operation)
}
