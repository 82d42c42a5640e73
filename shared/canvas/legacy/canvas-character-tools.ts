/*
 * Builds the full image prompts for a character sheet, a 12-frame action sequence and a nine-pose
 * action sheet, and rewrites older boards so that their image nodes hold such a prompt as plain
 * text. The builders join the user's words to fixed instructions through pixelPromptWithRequest,
 * and a style helper then adds the pixel-art part. characterAssetPrompt stops before that second
 * step, so its callers wrap the result in withCharacterPixelArtStyle. A sequence prompt built from
 * a blank action is completed later by resolveContinuousActionPrompt. The functions keep no state
 * and don't modify their arguments.
 */
import type { AssetCanvasNode } from '../schemas/asset-canvas-schema.ts'
import {
  GLOBAL_PIXEL_ART_HEADING,
  PIXEL_SPRITE_SEQUENCE_REQUIREMENTS,
  pixelPromptWithRequest,
  withCharacterPixelArtStyle,
  withPixelArtStyle,
} from './canvas-pixel-style.ts'

/**
 * continuousActionsPrompt writes this text and resolveContinuousActionPrompt searches for it
 * literally, so both must use the same constant. If the wording changed, a prompt that already
 * holds the old one would no longer match, and its action would be appended at the end instead of
 * filling the gap.
 */
const ACTION_PLACEHOLDER = '{USER_ACTION}'
/**
 * Searched for only after `{USER_ACTION}`. It is ordinary English, so a template that happens to
 * contain this phrase has its first occurrence replaced by the action.
 */
const EARLIER_ACTION_PLACEHOLDER = 'the action described by the user'

/**
 * Serves both as the first line of SHEET_INSTRUCTIONS and as the mark by which
 * characterAssetPrompt knows a finished sheet. When the wording changes, the old wording needs a
 * constant of its own, as EARLIER_SHEET_OPENING has; otherwise a prompt that begins with it would
 * be taken for a description and wrapped a second time.
 */
const SHEET_OPENING =
  'Create a production-oriented 2D pixel art game character reference sheet based on the following description:'
const EARLIER_SHEET_OPENING =
  'Create a production-ready 2D game character reference sheet from this description:'
/**
 * Marks a prompt to be taken apart and rebuilt, not one to be passed through. It shares its first
 * words with EARLIER_SHEET_OPENING but goes on with "asset" where that has "reference sheet", so
 * the two `startsWith` checks can't match the same text.
 */
const OLDEST_OPENING = 'Create a production-ready 2D game character asset from this description:'
/**
 * Ends the user's words in a prompt that begins with OLDEST_OPENING. The blank line belongs to the
 * marker, so a description that uses the same sentence in the middle of a paragraph is not cut
 * there.
 */
const OLDEST_INSTRUCTIONS = '\n\nShow exactly one full-body character'

/**
 * The counts appear twice, in the layout sections and in the final requirement: one portrait,
 * three views and three expressions. Change them in both places, or the prompt contradicts itself.
 * The text mentions the classic density without defining it, which is why this prompt is
 * incomplete until a style helper has been applied.
 */
const SHEET_INSTRUCTIONS = `${SHEET_OPENING}

**PRIMARY OBJECTIVE**

Draw one 16:9 reference sheet of one character, in hand-made low-resolution pixel art. Another artist should be able to draw this character's sprites and portraits from this sheet alone.

**MANDATORY REFERENCE SHEET LAYOUT**

Divide the sheet into a left section for the portrait and a right section for the studies, and keep this reading order:

Character reference → Main character portrait → Turnaround views → Expressions → Equipment details.

Separate the parts with empty space, and let none overlap another.

**LEFT SECTION — MAIN CHARACTER PORTRAIT**

Fill about 45–50% of the sheet with one large upper-body portrait that shows the character's face, bearing and main costume shapes. Group the hair into roughly 3 to 5 main locks. The portrait is larger because it covers more pixels, not because its pixels are smaller.

**RIGHT SECTION — CHARACTER TURNAROUND**

Across the top, draw three full-body views at one scale, on one baseline and in the same neutral stance:

1. Front view
2. Side view
3. Back view

Line up the head, shoulders, waist and feet across all three.

**RIGHT SECTION — FACIAL EXPRESSIONS**

Below the turnaround, draw three clearly different facial expressions that suit the character. Keep the head and hair the same, and carry each emotion with a few eye, brow and mouth clusters.

**RIGHT SECTION — EQUIPMENT AND COSTUME DETAILS**

At the bottom, add a few close-ups of the costume or equipment parts that matter most. Show how each is shaped and worn, and add no ornament that the full-body views lack.

**STRICT CHARACTER CONSISTENCY**

Every part of the sheet shows one recognizable character, identified by the same:

- head silhouette and hair color
- proportions and silhouette
- main costume shapes and colors
- essential equipment and marks

**REFERENCE INTERPRETATION**

Use references as design sources only. Take the character's identity from them and rebuild it at the classic density; never paste, trace or merely pixelate them. Infer unseen sides simply, and keep to that answer in every view.

**BACKGROUND AND PRESENTATION**

Use one plain, neutral background against which every silhouette reads, without frames, text or scenery.

**STRICTLY AVOID**

A smooth or painted portrait beside pixel sprites, mixed pixel sizes, different characters or outfits, missing or cropped views, overlapping studies, labels, logos and watermarks.

**FINAL REQUIREMENT**

Deliver one 16:9 pixel-art sheet of the same character, with all four components:

- one large upper-body portrait on the left
- three full-body views: front, side and back
- three facial expressions
- a few close-ups of costume or equipment`

/**
 * The 12 frames are 4 columns times 3 rows, the same numbers that continuousActionsPrompt passes
 * as `grid`. Frames run row by row, so frame 5 is the first cell of the second row. The fixed
 * camera, scale and baseline matter because the cells are successive frames: a subject recentered
 * in each cell would lose its own movement.
 */
const SEQUENCE_INSTRUCTIONS = `${PIXEL_SPRITE_SEQUENCE_REQUIREMENTS}

Use the supplied image as the design reference. Create one sprite sheet of 12 successive frames of the requested action, in exactly 4 columns and 3 rows, read left to right and then row by row.

Keep the subject's identity through its head silhouette, costume shapes, color blocks, equipment or species traits, and proportions. Use one palette and one camera angle in every frame.

Fill the whole image with 12 equal cells, without outer margins. Put one complete subject in each cell, at one scale, chosen so that the largest pose stays within about 80% of the cell height.

Fix the camera and the ground baseline. In a stationary gesture, planted feet stay on the same pixels; in a jump, roll or fall, let the body move freely against that baseline. Never recenter or rescale the subject from cell to cell.

Show one complete action in one full-body view, from anticipation to follow-through, and end in the pose that fits it. Loop back to the first frame only when the action repeats by nature, as walking or breathing does.

Keep every body part inside its own cell, on a plain background that matches the reference. Draw no grid lines, separators, labels or extra characters.`

/**
 * The entries are joined by single spaces into one paragraph, so each needs its own closing
 * punctuation. Nine poses fill the 3 by 3 grid that allActionsPrompt passes, and the third entry
 * has the model make up the difference: if the user names four actions, five more are added.
 */
const ALL_ACTIONS_INSTRUCTIONS = [
  'Use the supplied image as the subject design reference.',
  'Create one 3-row by 3-column sprite sheet of nine distinct full-body action poses of this subject.',
  'When fewer than nine actions are named, add useful game actions such as idling, running, jumping, attacking or taking a hit.',
  'Keep the subject recognizable through its head silhouette, main costume shapes, primary color blocks, essential equipment or species traits, and body proportions.',
  'Simplify secondary accessories and facial detail to the selected density once, and reuse that design in every cell.',
  'Keep the mapped palette, the camera angle and the selected pixel density consistent.',
  'Put one complete subject in each equal-sized cell, with a consistent scale and baseline, on a plain uniform background.',
  'Add no text, labels, borders, extra characters or unrelated objects.',
].join(' ')

/**
 * Looked up by a node's `generationMode` in normalizeLegacyCharacterModes. Each entry must return
 * a prompt with its style already applied. The two action builders do that themselves, while
 * characterAssetPrompt does not and therefore gets the wrapper here.
 */
const MODE_PROMPTS = {
  'character-asset': (description: string) => withCharacterPixelArtStyle(characterAssetPrompt(description)),
  'continuous-actions': continuousActionsPrompt,
  'all-actions': allActionsPrompt,
}

/** The character sheet prompt without its density instructions. A finished prompt passes unchanged. */
export function characterAssetPrompt(description: string): string {
  const text = description.trim()
  // The heading counts wherever it stands, but the openings count only at the very start, so a
  // description that merely quotes an opening further on is still treated as a description.
  // Without this check, running a finished prompt through again would nest one set of sheet
  // instructions inside another.
  const isFinished =
    text.includes(GLOBAL_PIXEL_ART_HEADING) ||
    text.startsWith(SHEET_OPENING) ||
    text.startsWith(EARLIER_SHEET_OPENING)
  if (isFinished) return text
  // Recovers the user's words from the oldest form. For the opening, then "a red knight", then a
  // blank line and "Show exactly one full-body character…", the slice drops the opening and the
  // split keeps what precedes the marker, which leaves "a red knight" with any whitespace around
  // it. If the marker is absent, the split returns the whole remainder, so nothing the user wrote
  // is lost. Element 0 exists even for an empty remainder.
  const request = text.startsWith(OLDEST_OPENING)
    ? text.slice(OLDEST_OPENING.length).split(OLDEST_INSTRUCTIONS, 1)[0]!
    : text
  return pixelPromptWithRequest('CHARACTER DESCRIPTION', request, SHEET_INSTRUCTIONS)
}

/** A blank action leaves `{USER_ACTION}` in the request line, which generation refuses until it is replaced. */
export function continuousActionsPrompt(action: string): string {
  const prompt = pixelPromptWithRequest('Requested action', action, SEQUENCE_INSTRUCTIONS, ACTION_PLACEHOLDER)
  // 4 columns by 3 rows must stay equal to the 12 frames that SEQUENCE_INSTRUCTIONS describes in
  // words; otherwise the style text and the instructions would ask for different sheets.
  return withPixelArtStyle(prompt, 'sprite', {
    assetType: 'animation',
    grid: { columns: 4, rows: 3, unit: 'frame' },
  })
}

/** Puts the action in the place of the first placeholder, or appends it when there is none. */
export function resolveContinuousActionPrompt(template: string, action: string): string {
  // An action of nothing but whitespace is refused before the template is looked at, so the error
  // comes even for a template without a placeholder.
  const text = action.trim()
  if (!text) throw new Error('Enter an action description before generating')
  // Placeholders are tried in this order, and only one occurrence of one of them is filled. With
  // the action " roll ", "Requested action: {USER_ACTION}" becomes "Requested action: roll". A
  // template that contains both texts keeps the older phrase as it is.
  const placeholder = [ACTION_PLACEHOLDER, EARLIER_ACTION_PLACEHOLDER].find((each) => template.includes(each))
  // A replacement string would give "$&" in the action a meaning.
  return placeholder ? template.replace(placeholder, () => text) : `${template}\n\nRequested action: ${text}`
}

export function allActionsPrompt(actions: string): string {
  // Passes no placeholder, unlike continuousActionsPrompt, so resolveContinuousActionPrompt has no
  // gap of this function's making to fill.
  const prompt = pixelPromptWithRequest('Requested actions', actions, ALL_ACTIONS_INSTRUCTIONS)
  return withPixelArtStyle(prompt, 'sprite', {
    assetType: 'animation',
    grid: { columns: 3, rows: 3, unit: 'frame' },
  })
}

/**
 * Turns image nodes with a `generationMode` into plain ones that hold the mode's full prompt.
 * Legacy: before beta.5.3, as are the mode values.
 */
export function normalizeLegacyCharacterModes<Board extends { nodes: AssetCanvasNode[] }>(
  board: Board,
): Board {
  // Nodes that need no change are returned as the same objects; only an image node with a mode is
  // copied.
  const nodes = board.nodes.map((node) => {
    if (node.type !== 'image') return node
    // Taking `generationMode` out of the copied data is what makes a second pass harmless: the
    // node no longer has a mode, so its finished prompt is not wrapped again.
    const { generationMode, ...data } = node.data
    return generationMode
      ? { ...node, data: { ...data, prompt: MODE_PROMPTS[generationMode](data.prompt) } }
      : node
  })
  // The result is a new board with a new `nodes` array even when no node changed, so comparing
  // references doesn't tell whether anything was converted. Other fields of the board are carried
  // over as they are.
  return { ...board, nodes }
}
