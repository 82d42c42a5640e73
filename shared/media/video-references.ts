import {
  defaultSeedanceReferenceMode,
  type VideoCatalogModel,
  type VideoReferenceMode,
} from './video-models.ts'

/** The output of another node of the board, or an asset of the project. */
export type VideoReference = { type: 'node'; nodeId: string } | { type: 'library'; assetId: string }

/** By alias, such as "Image2". An image that left the list keeps its entry, so its number is never given again. */
export type VideoReferenceAliases = Record<string, VideoReference>

const ALIAS_PREFIX = 'Image'
const MENTION = /@(Image[1-9]\d*)(?!\w)/g
const MAX_FRAMES = 2

export function sameVideoReference(left: VideoReference, right: VideoReference): boolean {
  return left.type === 'node'
    ? right.type === 'node' && left.nodeId === right.nodeId
    : right.type === 'library' && left.assetId === right.assetId
}

/** The saved aliases, and a new one for each reference that has none. */
export function videoReferenceAliases(
  references: readonly VideoReference[],
  saved: Readonly<VideoReferenceAliases> = {},
): VideoReferenceAliases {
  const aliases = { ...saved }
  let highest = Math.max(0, ...Object.keys(saved).map((alias) => Number(alias.slice(ALIAS_PREFIX.length))))
  for (const reference of references) {
    const hasAlias = Object.values(aliases).some((each) => sameVideoReference(each, reference))
    if (!hasAlias) aliases[`${ALIAS_PREFIX}${++highest}`] = reference
  }
  return aliases
}

/** Rewrites each "@Image7" into the image's position in the list that is sent. Throws when the image is gone. */
export function resolveVideoMentions(
  prompt: string,
  references: readonly VideoReference[],
  saved: Readonly<VideoReferenceAliases> = {},
): string {
  const aliases = videoReferenceAliases(references, saved)
  return prompt.replace(MENTION, (mention, alias: string) => {
    const named = aliases[alias]
    const index = named ? references.findIndex((each) => sameVideoReference(each, named)) : -1
    if (index < 0)
      throw new Error(`${mention} refers to a missing image. Remove the mention or add the image again.`)
    return `Image ${index + 1}`
  })
}

/** First and last frames are the fallback, because boards from before nodes stored a mode meant them. */
export function videoReferenceMode(
  model: VideoCatalogModel | undefined,
  requested?: VideoReferenceMode,
): VideoReferenceMode {
  if (!model?.referenceModes?.length) return model?.imageReferenceMode ?? 'frame'
  return requested ?? defaultSeedanceReferenceMode(model)
}

export function videoReferenceLimit(
  model: VideoCatalogModel | undefined,
  requested?: VideoReferenceMode,
): number {
  const limit = model?.maxImageReferences ?? 0
  return videoReferenceMode(model, requested) === 'frame' ? Math.min(MAX_FRAMES, limit) : limit
}

/** The aspect ratios that remain with this many images attached. The first is the default. */
export function videoReferenceAspectRatios(
  model: VideoCatalogModel | undefined,
  imageCount: number,
  requested?: VideoReferenceMode,
): string[] {
  if (!model) return []
  if (imageCount === 0) return model.aspectRatios
  if (videoReferenceMode(model, requested) === 'frame' && model.frameAspectRatios?.length)
    return model.frameAspectRatios
  return model.imageAspectRatios?.length ? model.imageAspectRatios : model.aspectRatios
}
