/*
 * Collects pixel-art prompt texts under material keys and builds one prompt of its own, for nine
 * scenes of one subject in a 3×3 grid. The material texts are plain constants, while
 * `consistentScenesPrompt` assembles its text on each call. It puts the request first, lets
 * `pixelPromptWithRequest` add the global style, and then passes the result to `withPixelArtStyle`
 * for the size and detail rules.
 */
import { pixelPromptWithRequest, withPixelArtStyle } from '../canvas-pixel-style.ts'
import { PORTRAIT, RPG_CHARACTER, SIDE_VIEW_CHARACTER } from './characters.ts'
import { ANIMAL, MONSTER } from './creatures.ts'
import { BUILDING, SCENE, TERRAIN, TILESET } from './environments.ts'
import { ICON, MULTI_ANGLE, PROP } from './objects.ts'

/**
 * The keys double as the members of `PixelMaterial`, so renaming one also breaks code that still
 * uses the old name.
 */
export const PIXEL_MATERIAL_PROMPTS = {
  monster: MONSTER,
  'side-view-character': SIDE_VIEW_CHARACTER,
  tileset: TILESET,
  terrain: TERRAIN,
  building: BUILDING,
  prop: PROP,
  icon: ICON,
  animal: ANIMAL,
  scene: SCENE,
  portrait: PORTRAIT,
  'multi-angle': MULTI_ANGLE,
  'rpg-character': RPG_CHARACTER,
} as const
export type PixelMaterial = keyof typeof PIXEL_MATERIAL_PROMPTS

/**
 * Names no pixel size itself and points to the density instructions instead, so it makes sense
 * only in a prompt that also carries them. The 3×3 layout is repeated in the opening sentence and
 * in the `grid` option below; change them together.
 */
const SCENE_SECTIONS = `**SCENE PIXEL BUDGET**

Design each panel at the per-panel logical size of the density instructions, and the whole grid at their sheet size. Enlarge the finished sheet only by nearest-neighbor scaling. A close shot uses the same pixels as a wide one.

**PRIMARY OBJECTIVE**

Show nine related moments of one game, all starring the same recognizable subject. A player should believe they are nine screenshots drawn by one artist.

**MANDATORY 3×3 GRID STRUCTURE**

Lay out nine equal square panels in exactly 3 columns and 3 rows. Keep the boundaries straight and aligned across the whole sheet. Each panel holds one complete scene, and nothing spills into its neighbor.

**STRICT SUBJECT CONSISTENCY**

Settle the subject's design once, and keep these the same in all nine panels:

- head silhouette and hair color
- body proportions and anatomy
- main costume shapes and colors
- defining equipment or marks

**CONSISTENT GAME ART DIRECTION**

Use one art direction throughout: the same outline treatment, the same shading and the same logic of light. A night scene and a day scene draw on the same palette.

**SCENE VARIATION**

From panel to panel, vary only the action, pose, camera, composition, expression or setting. Give each panel its own idea, so that no two could be mistaken for each other.

**CHARACTER READABILITY**

Never draw the subject too small, or hide too much of it, to be recognized. Separate its silhouette from the setting by value, and keep the scenery behind it quiet.

**REFERENCE INTERPRETATION**

Take the subject's identity and essential colors from the reference. Stage each scene afresh and rebuild it at the selected density, instead of repeating the reference's pose and background.

**STRICTLY AVOID**

Missing, extra, merged or unequal panels; a redesigned subject; repeated scenes; a change of style or pixel size between panels; captions, speech bubbles, interface elements and watermarks.

**FINAL REQUIREMENT**

Deliver one image: an exact 3-column by 3-row grid of nine different pixel-art scenes, with the same subject recognizable at a glance in every one.`

export function consistentScenesPrompt(
  request: string,
  subjectDetails = 'Preserve the subject identity, design, and essential colors shown in the supplied reference image.',
): string {
  // The default for `subjectDetails` replaces only `undefined`. A blank string is trimmed to
  // nothing and leaves the label without details.
  const instructions = [
    'Create exactly one 3-row by 3-column grid containing nine distinct but visually consistent pixel-art game scenes, based on the supplied reference image.',
    `SUBJECT AND DETAILS: ${subjectDetails.trim()}`,
    SCENE_SECTIONS,
  ].join('\n\n')
  // The inner call has to run first: its label and request form the opening paragraph, after which
  // the density is inserted. A `scene` panel is 160 pixels wide, so three by three gives a 480×480
  // logical sheet.
  return withPixelArtStyle(pixelPromptWithRequest('USER REQUEST', request, instructions), 'scene', {
    assetType: ['subject', 'environment'],
    grid: { columns: 3, rows: 3, unit: 'panel' },
  })
}
