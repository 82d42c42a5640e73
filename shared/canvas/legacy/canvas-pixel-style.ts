/** Marks a prompt as a finished pixel-art prompt. */
export const GLOBAL_PIXEL_ART_HEADING = '**GLOBAL PIXEL ART STYLE REQUIREMENTS**'

/**
 * Matched as one whole string by `withPixelArtStyle` and `withGlobalPixelStyle` to avoid adding it
 * twice. A prompt that contains an edited or shortened copy does not match and receives this text
 * as well.
 */
export const GLOBAL_PIXEL_ART_STYLE_REQUIREMENTS = `${GLOBAL_PIXEL_ART_HEADING}

Make genuine low-resolution game pixel art. Design it directly on the selected logical grid, the way a pixel artist places one pixel at a time; never paint a high-resolution picture and pixelate it afterwards.

Build every form from square pixels, deliberate clusters, stepped contours and hard-edged shading. The density instructions set the size, the palette and how much detail the work can carry.

**REFERENCE DESIGN, NOT REFERENCE RENDERING**

A reference tells you who or what the subject is: its silhouette, proportions, main structures and colors. Keep its pose, viewing angle or composition only where the task asks for them. When there is no reference, the user's description decides the design.

Rebuild the rendering on the selected grid, even when the reference is already pixel art. Map its colors into the selected palette, and merge or drop any detail that the grid cannot show clearly.

Related assets, views and frames share one pixel scale, one palette, one depth of shading and one identity. A larger view gets more room, never smaller pixels or a finer rendering.

Avoid smooth illustration, photorealism, 3D rendering, anti-aliasing, gradients, blur, vector lines, photographic texture, noise and mixed pixel sizes. Small clusters are welcome wherever they read clearly.`

/**
 * Depends on the sentence that `dimensions` writes for a grid whose unit is "frame"; without it,
 * "per-frame logical size" refers to nothing.
 */
export const PIXEL_SPRITE_SEQUENCE_REQUIREMENTS = `**SPRITE PIXEL BUDGET**

Design every cell at the per-frame logical size of the density instructions, then enlarge the whole sheet once, uniformly, with nearest-neighbor scaling. A larger output shows larger blocks, never more detail. The layout grid only tells you where the frames go and stays invisible.

Use one palette and one depth of shading for all frames. Keep every contour on the same logical grid, so that outlines neither crawl nor change thickness when the frames are played.

Settle the design on the grid first, then animate that design unchanged. Let its identity rest on the head silhouette, the main costume shapes, the color blocks, the proportions and the essential equipment or species traits. Simplify or drop whatever exceeds the budget, and never bring it back once the subject moves.`

const DEFAULT_REQUEST = 'Follow the supplied reference and the asset requirements below.'

/**
 * Counts the artwork of the whole output, not of one cell. A plain background color comes on top,
 * so an opaque sheet may hold 17 colors.
 */
const PIXEL_ART_COLORS = 16

/** The one grid of all pixel art: the logical side of each kind of picture, in pixels. */
const PIXEL_ART = {
  sprite: 64,
  scene: 160,
  tile: 32,
  colors: PIXEL_ART_COLORS,
  style:
    'Work on a classic 16-bit game grid of medium square pixels and compact clusters. Shade each major material with 2–3 hard-edged tones. Actively remove secondary detail, even from a reference that is already pixelated. Merge repeated patterns into a few readable marks. Never merely redraw a fine-pixel design with larger blocks.',
}

/**
 * Serves as the complete `subject` budget and as the start of the `animation` budget, so an edit
 * here changes both.
 */
const SUBJECT_DETAIL =
  'Keep the main structural shapes and the marks that identify the subject. Draw a face as simple eye clusters with a few groups of hair or fur. Merge repeated decoration, and leave out shaded irises and extra glints.'

const EFFECT_DETAIL =
  'Keep the core, the outer edge and the few particles that carry the motion. Draw trails, arcs, droplets and fragments as solid clusters, without fine texture inside them.'

/**
 * Shared by `environment` and `terrain`, which differ in what they keep from a reference: the
 * first preserves its composition and perspective, the second only its biome, materials and
 * colors.
 */
const TERRAIN_CLUSTERS =
  'Where there are tiles, keep their edges, corners and transitions readable and compatible. Merge single leaves, grass blades, bricks and surface noise into sparse clusters.'

/**
 * The keys define `PixelAssetType` and also appear in the prompt in capitals: `effect` produces
 * "EFFECT DETAIL BUDGET: …".
 */
const ASSET_DETAILS = {
  subject: SUBJECT_DETAIL,
  animation: `${SUBJECT_DETAIL} Apply this budget alike in every frame, whether the subject is a person, a creature or an object. Spend it on readable motion, never on texture or ornament that changes between frames.`,
  effect: EFFECT_DETAIL,
  character:
    'Group the hair into roughly 3 to 5 major locks and draw the eyes as simple clusters. Leave out iris shading and extra glints, and reduce embroidery, chains and trim to a few marks. Do not bring the ornament back in close-ups.',
  creature:
    'Keep the species, its anatomy, every limb and its distinctive markings. Group individual hairs, scales and surface marks into broad patches.',
  environment: `Keep the composition, the perspective, terrain boundaries, architecture, paths and entrances. ${TERRAIN_CLUSTERS}`,
  terrain: `Keep the biome, materials and colors of a reference, but not its composition, camera or layout. ${TERRAIN_CLUSTERS}`,
  object:
    'Keep the functional silhouette, with its openings, handles, edges and identifying symbols; an icon must still read at a small size. Reduce engraving, gems, reflections and ornament to a few marks, in close-ups too.',
}

/**
 * States that pixel construction outranks simplification, because the budgets that follow ask for
 * less detail and could otherwise be read as a call for smooth, flat shapes.
 */
const DENSITY_RULES = `${PIXEL_ART.style} Pixel construction takes priority over detail reduction: at this density, square-pixel clusters and stair-step contours stay visible on outer silhouettes, diagonals, curves and internal color boundaries. A simplified shape is still built from pixels and never becomes a smooth, flat vector shape. Use no more than ${PIXEL_ART.colors} colors across all artwork in the full output, plus one plain background color or transparency. Reuse that palette in every view and frame.`

/**
 * Separates logical size from output size. A 256×192 logical sheet delivered at 1024×768, for
 * example, has visible blocks of 4×4 output pixels.
 */
const OUTPUT_SCALING =
  "The logical dimensions are design targets, not the provider's output dimensions. Enlarge the complete composition with one uniform nearest-neighbor scale. Derive the visible block size from the complete logical canvas and the actual output size, never from a fixed example of an output width. Keep the pixels square: where the output has another aspect ratio, leave plain margins rather than stretching pixels or adding detail."

/**
 * Added for `tile` alone, since the 32-pixel default would contradict a size given by the user. A
 * request for 16-pixel tiles in 8 columns and 8 rows means a 128×128 atlas.
 */
const TILE_OVERRIDE =
  'An explicit tile size or atlas layout from the user overrides these defaults: recalculate the complete logical atlas from that tile size and layout, and do not enforce the default dimensions at the same time.'

/**
 * Each member must also be a key of `PIXEL_ART` that holds a side length, because `dimensions`
 * looks the size up by this name.
 */
export type PixelArtKind = 'sprite' | 'scene' | 'tile'
type PixelAssetType = keyof typeof ASSET_DETAILS

export interface PixelArtOptions {
  /**
   * Several types give one budget paragraph each, in the order listed; leaving it out adds none.
   */
  assetType?: PixelAssetType | readonly PixelAssetType[]
  /** `unit` is the word for one cell, such as "frame". */
  grid?: { columns: number; rows: number; unit: string }
  /** A 16:9 character reference sheet; takes precedence over `grid`. */
  referenceSheet?: boolean
}

/** Adds the density instructions after the first paragraph, which keeps the person's request at the top. */
export function withPixelArtStyle(
  prompt: string,
  kind: PixelArtKind = 'sprite',
  options: PixelArtOptions = {},
): string {
  // Empty arrays are spread so that an absent part leaves no blank paragraph behind. The `flat`
  // call brings the three forms of `assetType` to one list: `undefined` becomes `[]`, a single
  // name becomes a list of one, and a list stays as it is. Only the global block is checked for
  // repeats, so style a prompt once; a second call would add the density paragraphs again.
  const density = [
    ...(prompt.includes(GLOBAL_PIXEL_ART_STYLE_REQUIREMENTS) ? [] : [GLOBAL_PIXEL_ART_STYLE_REQUIREMENTS]),
    '**PIXEL DENSITY: CLASSIC PIXELS**',
    kind === 'tile' ? `${dimensions(kind, options)} ${TILE_OVERRIDE}` : dimensions(kind, options),
    DENSITY_RULES,
    OUTPUT_SCALING,
    ...[options.assetType ?? []]
      .flat()
      .map((type) => `${type.toUpperCase()} DETAIL BUDGET: ${ASSET_DETAILS[type]}`),
  ].join('\n\n')
  const blankLine = prompt.indexOf('\n\n')
  // A prompt without a blank line has no opening paragraph to keep on top, so the density goes in
  // front of it.
  if (blankLine < 0) return `${density}\n\n${prompt}`
  // The second slice starts at the blank line itself, which therefore separates the density from
  // the rest without another separator.
  return `${prompt.slice(0, blankLine)}\n\n${density}${prompt.slice(blankLine)}`
}

/**
 * A `sprite` side of 64 makes the whole reference sheet 256×144 logical pixels, with each
 * full-body view held to 64×64.
 */
export function withCharacterPixelArtStyle(prompt: string): string {
  return withPixelArtStyle(prompt, 'sprite', { assetType: 'character', referenceSheet: true })
}

export function withGlobalPixelStyle(prompt: string, style = GLOBAL_PIXEL_ART_STYLE_REQUIREMENTS): string {
  // Repeating the call with the same style changes nothing, because the text is then already
  // present.
  return prompt.includes(style) ? prompt : `${style}\n\n${prompt}`
}

/** The request line, the global requirements, then the task's own instructions. */
export function pixelPromptWithRequest(
  label: string,
  request: string,
  instructions: string,
  fallback = DEFAULT_REQUEST,
): string {
  // Uses `||` rather than `??`, so a request of nothing but white space also takes the fallback.
  // The label with its request comes first, which gives `withPixelArtStyle` an opening paragraph
  // to insert after.
  return `${label}: ${request.trim() || fallback}\n\n${withGlobalPixelStyle(instructions)}`
}

/**
 * Returns one size sentence, trying the reference sheet first, then the grid, then a single
 * canvas.
 */
function dimensions(kind: PixelArtKind, { grid, referenceSheet }: PixelArtOptions) {
  const side = PIXEL_ART[kind]
  const square = `${side}×${side}`
  if (referenceSheet) {
    // The factors 4 and 9/4 give 16:9 for any side, and the height stays a whole number as long as
    // the side is divisible by 4.
    return `Design the entire 16:9 reference sheet on a logical canvas of ${side * 4}×${(side * 9) / 4} pixels. Fit each full-body view within a ${square} logical sprite budget. The main portrait may occupy more logical area, at the same pixel scale and detail budget.`
  }
  if (grid) {
    const { columns, rows, unit } = grid
    // Gives the cell size and the sheet size together, so that neither is mistaken for the other.
    // Sprites in 4 columns and 3 rows give 64×64 per cell and 256×192 for the sheet.
    return `The default logical size per ${unit} is ${square} pixels. With ${columns} columns and ${rows} rows, the complete sheet is ${side * columns}×${side * rows} logical pixels. These dimensions describe each cell and the complete sheet separately.`
  }
  // `kind` is printed as a word here, so a tile reads "32×32 logical tile canvas".
  return `Design this single asset on a ${square} logical ${kind} canvas. If the requested composition has another aspect ratio, widen the logical canvas to fit it, keeping square pixels and this detail budget.`
}
