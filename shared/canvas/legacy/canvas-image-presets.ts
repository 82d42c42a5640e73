/*
 * Turns an image preset and a description into the prompt text for generation.
 * canvasImagePresetPrompt trims the description and picks a path by preset: the text alone, a
 * dedicated builder, or one of the materials described in MATERIALS. For a material,
 * canvasMaterialStyle decides between a long pixel-art template and a short brief in the general
 * style. The pixel-art paths inside this module follow one order, first pixelPromptWithRequest to
 * join request and instructions, then withPixelArtStyle to add the style.
 */
import { characterAssetPrompt, continuousActionsPrompt } from './canvas-character-tools.ts'
import {
  consistentScenesPrompt,
  PIXEL_MATERIAL_PROMPTS,
  type PixelMaterial,
} from './canvas-pixel-prompts/index.ts'
import {
  pixelPromptWithRequest,
  withCharacterPixelArtStyle,
  withPixelArtStyle,
  type PixelArtKind,
  type PixelArtOptions,
} from './canvas-pixel-style.ts'

/**
 * The `as const` list is the source of the CanvasImagePreset type, so a name added here becomes a
 * valid preset at once. It then needs either a case in canvasImagePresetPrompt or an entry in
 * MATERIALS; without one, the lookup in the default branch no longer type-checks.
 */
export const CANVAS_IMAGE_PRESETS = [
  'free',
  'character-sheet',
  'quick-reskin',
  'continuous-sequence',
  'consistent-sequence',
  'side-view-character',
  'rpg-character',
  'multi-angle',
  'portrait',
  'monster',
  'animal',
  'scene',
  'terrain',
  'tileset',
  'building',
  'prop',
  'icon',
] as const
export type CanvasImagePreset = (typeof CANVAS_IMAGE_PRESETS)[number]
/**
 * Matters for the material presets only. The presets with a case of their own in
 * canvasImagePresetPrompt are built without reading it.
 */
export type CanvasMaterialStyle = 'pixel' | 'general'

/**
 * The inherited `assetType` and `grid` go to withPixelArtStyle along with `kind`. They don't
 * affect the general style, which is why `monster` can ask for a single sprite in `instruction`
 * and still carry a 4 by 4 grid.
 */
interface Material extends PixelArtOptions {
  /** The whole brief in the general style; the other fields are for the pixel style. */
  instruction: string
  /**
   * `scene` and `terrain` fill the frame and use 'scene', `tileset` uses 'tile', and the remaining
   * materials are 'sprite', including `building`, which is drawn alone on a plain background.
   */
  kind: PixelArtKind
  /** Stands in the request line when the description is blank. */
  fallback?: string
}

/**
 * Shared by `terrain` and `tileset`, whose subject can come from the reference image alone. The
 * phrase "the requirements below" relies on the request line standing above the instructions.
 */
const TERRAIN_FALLBACK =
  'Derive the terrain biome, materials, and palette from the supplied reference, then build a new asset that follows the requirements below.'

/**
 * The Record type demands an entry for each PixelMaterial, and canvasMaterialStyle uses the keys
 * at run time to tell materials from other presets. A grid has to agree with the wording of the
 * pixel template for the same material: 4 by 4 for `monster` and `animal` gives the sixteen
 * sprites that MONSTER and ANIMAL ask for. In `multi-angle` the general brief spells out its nine
 * views itself, because the grid is not passed on in that style.
 */
const MATERIALS: Record<PixelMaterial, Material> = {
  'side-view-character': {
    instruction:
      'Create a full-body side-view game character on a plain background, with a readable silhouette and consistent proportions.',
    kind: 'sprite',
    assetType: 'character',
  },
  'rpg-character': {
    instruction:
      'Create a top-down RPG character sprite with a complete body, clear equipment, and a plain background.',
    kind: 'sprite',
    assetType: 'character',
  },
  'multi-angle': {
    instruction:
      'Create a 3 × 3 sheet of nine views of one subject: back-left, back, and back-right on the top row; left side, top-down overhead, and right side in the middle; front-left, front, and front-right on the bottom row. Keep the same design, pose, and scale in every view on a plain background.',
    kind: 'sprite',
    assetType: 'subject',
    grid: { columns: 3, rows: 3, unit: 'view' },
  },
  portrait: {
    instruction:
      'Create a detailed character portrait with a clear face, expression, costume, and plain background.',
    kind: 'sprite',
    assetType: 'character',
  },
  monster: {
    instruction:
      'Create a complete game monster sprite with a menacing silhouette, exaggerated threatening features such as claws, fangs, or spikes, a dark palette with vivid danger accents, and a plain background.',
    kind: 'sprite',
    assetType: 'creature',
    grid: { columns: 4, rows: 4, unit: 'sprite' },
  },
  animal: {
    instruction:
      'Create a complete game animal sprite that looks naturalistic and recognizable, with accurate species anatomy, proportions, and colors on a plain background.',
    kind: 'sprite',
    assetType: 'creature',
    grid: { columns: 4, rows: 4, unit: 'sprite' },
  },
  scene: {
    instruction:
      'Create a game environment with coherent perspective, lighting, and readable foreground and background layers.',
    kind: 'scene',
    assetType: 'environment',
  },
  terrain: {
    instruction:
      'Create one continuous terrain area with coherent materials, consistent scale, and no tile atlas grid.',
    kind: 'scene',
    assetType: 'terrain',
    fallback: TERRAIN_FALLBACK,
  },
  tileset: {
    instruction:
      'Create a grid-aligned terrain tileset with equally sized square cells, compatible edges, corners, and transitions.',
    kind: 'tile',
    assetType: 'terrain',
    grid: { columns: 4, rows: 4, unit: 'tile' },
    fallback: TERRAIN_FALLBACK,
  },
  building: {
    instruction:
      'Create a complete game building asset with a readable silhouette, consistent perspective, and plain background.',
    kind: 'sprite',
    assetType: 'environment',
  },
  prop: {
    instruction:
      'Create a single game prop or equipment asset, centered on a plain background with a clear silhouette.',
    kind: 'sprite',
    assetType: 'object',
    grid: { columns: 4, rows: 3, unit: 'view' },
  },
  icon: {
    instruction:
      'Create a single game UI icon, centered in a square frame with a clear silhouette and no text.',
    kind: 'sprite',
    assetType: 'object',
  },
}

/**
 * Closes the general brief in place of the pixel-art instructions. The clean illustration style is
 * only a default, so a style named in the description or seen in a reference comes first.
 */
const GENERAL_STYLE =
  'Follow the art style requested in the description or shown in the supplied reference images. If no style is specified, use a clean game-asset illustration style.'

const RESKIN_FROM_ONE = 'Use the supplied reference image as the source for one reskinned game asset.'
/**
 * The order of the images carries the meaning here: the first is the person and the second the
 * clothing. Swapping the references would reverse the transfer.
 */
const RESKIN_FROM_TWO =
  'Use the first reference image as the person and the second reference image as the clothing design. Transfer the clothing from the second image onto the person in the first image.'
/**
 * Appended to either reskin sentence, so the wording must suit both one and two references.
 */
const RESKIN_RULES = [
  'Keep the same subject, silhouette, pose, proportions, camera angle, framing and composition.',
  'Change only the requested appearance, such as the costume, colors, surface materials or small accessories.',
  'Keep the background or the transparency of the source image.',
  'Output one finished image, not a comparison, a sprite sheet, an animation or a labeled diagram.',
].join(' ')

/** Material presets saved before the style could be chosen were generated as pixel art. */
export function canvasMaterialStyle(
  preset?: CanvasImagePreset,
  style?: CanvasMaterialStyle,
): CanvasMaterialStyle {
  // An explicit style wins, so ('monster', 'general') gives 'general', while 'monster' alone gives
  // 'pixel' and 'free' or no preset gives 'general'. `Object.hasOwn` looks at the table's own
  // keys, so an inherited name such as "toString" can't pass for a material.
  return style ?? (preset && Object.hasOwn(MATERIALS, preset) ? 'pixel' : 'general')
}

/** The prompt that generation used to send for a node with this preset. */
export function canvasImagePresetPrompt(
  preset: CanvasImagePreset | undefined,
  description: string,
  style?: CanvasMaterialStyle,
  referenceCount = 1,
): string {
  // The later comparisons and builders all see the trimmed text. For 'free' or no preset it is the
  // entire prompt, so a blank description gives an empty string.
  const subject = description.trim()
  switch (preset) {
    case undefined:
    case 'free':
      return subject
    case 'character-sheet':
      // characterAssetPrompt returns text without density instructions, so the wrapper is required
      // here, whereas continuousActionsPrompt below already includes its style.
      return withCharacterPixelArtStyle(characterAssetPrompt(subject))
    case 'continuous-sequence':
      return continuousActionsPrompt(subject)
    case 'consistent-sequence':
      return consistentScenesPrompt(subject)
    case 'quick-reskin':
      // The only case that reads `referenceCount`; its default of 1 selects the single-image
      // wording.
      return reskinPrompt(subject, referenceCount)
    default:
      // The cases above leave just the material presets, which lets the compiler accept `preset`
      // as a key of MATERIALS. In the general style `fallback` is not used, so a blank subject
      // leaves nothing after "Subject and details:".
      return canvasMaterialStyle(preset, style) === 'pixel'
        ? pixelMaterialPrompt(preset, subject)
        : `${MATERIALS[preset].instruction}\n\nSubject and details: ${subject}\n\n${GENERAL_STYLE}`
  }
}

function reskinPrompt(changes: string, referenceCount: number) {
  // The two-image wording starts at a count of 2 and also serves higher counts, although it speaks
  // of the first and second image only. A count of 0 gets the one-image wording.
  const instructions = `${referenceCount >= 2 ? RESKIN_FROM_TWO : RESKIN_FROM_ONE} ${RESKIN_RULES}`
  const prompt = pixelPromptWithRequest('Requested appearance changes', changes, instructions)
  return withPixelArtStyle(prompt, 'sprite', { assetType: 'subject' })
}

function pixelMaterialPrompt(preset: PixelMaterial, subject: string) {
  const { kind, assetType, grid, fallback } = MATERIALS[preset]
  // The template carries its own request paragraph, and pixelPromptWithRequest writes another
  // under the same label, so the first is cut out to avoid a duplicate with an unfilled
  // `{user_prompt}`. The match is literal, including the blank line in front; a template worded
  // differently would pass through uncut without an error.
  const instructions = PIXEL_MATERIAL_PROMPTS[preset].replace('\n\nUSER REQUEST: {user_prompt}', '')
  // `fallback` is undefined for materials other than `terrain` and `tileset`. When it is set, it
  // takes the request line if the subject is blank.
  const prompt = pixelPromptWithRequest('USER REQUEST', subject, instructions, fallback)
  return withPixelArtStyle(prompt, kind, { assetType, grid })
}
