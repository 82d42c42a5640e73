/**
 * Holds three fixed prompt texts: a twelve-view item sheet, a single interface icon and a
 * nine-view turnaround. In each, `{user_prompt}` is literal text, because a template literal
 * substitutes only `${...}`. Each opens with one sentence and a blank line, which is where
 * `withPixelArtStyle` would insert its density paragraphs, ahead of the request line. The item
 * sheet states its count in several places: three sections of four cells make 4×3 = 12, and the
 * spare views for an item without states keep that total, so the sheet can still be cut along the
 * same grid.
 */
export const PROP = `Create one pixel-art reference sheet of a single ITEM or EQUIPMENT piece for a 2D video game, from the provided reference image and the user's description.

USER REQUEST: {user_prompt}

**MANDATORY ASSET TYPE: ITEM OR EQUIPMENT**

Draw one object that a player can pick up, wear, wield or use, such as a weapon, a tool, a piece of armor, a container or a consumable.

If the reference shows it held or worn, draw the object alone.

**PRIMARY OBJECTIVE**

Produce a working sheet that tells another artist all they need to put this item into a game: its shape from each side, how its parts are made and how it changes in use.

**REFERENCE FIDELITY**

Take the silhouette, proportions, construction, materials, main colors and identifying symbols from the reference.

Rebuild them at the selected density, keeping the parts that explain what the item does and reducing ornament to a few marks.

Infer hidden sides from the visible construction, and invent no new attachments.

**SHEET STRUCTURE**

Arrange twelve views in three horizontal sections of four, which makes a 4-column by 3-row sheet. The section titles are directions for you; do not draw them.

Section 1 — Main Item Views:
The whole item from four angles: front, three-quarter, side and back, all at one scale.

Section 2 — Detail References:
Four close-ups of its most important parts, such as the grip, the working edge, the fastening or the emblem. A close-up shows a part larger, with the same pixel size and no new ornament.

Section 3 — Functional States:
Four states that make sense for this item, seen from one angle. Choose from pairs such as:

- closed and open
- sheathed and drawn
- empty and full
- unlit and lit
- inactive and charged
- intact and damaged

If the item has no states, show four further useful views instead, such as from above, from below, lying on the ground and tilted for an inventory slot.

**STRICT ITEM CONSISTENCY**

All twelve cells show the same object with the same design.

Keep its proportions, number of parts, materials, palette and the placement of its symbols fixed.

A state changes only the part that the state affects.

**GAME ASSET READABILITY**

The silhouette alone should tell what the item is and which end to hold.

Tell materials apart by their shading: a sharp highlight for metal, a few grain marks for wood, broad folds for cloth, one bright glint for glass.

Thicken thin parts until they survive at inventory size, and light every view from the same direction.

**LAYOUT AND OUTPUT**

Place the views on an even, invisible grid of equal cells, one view centered in each, with clear space around it.

Use a transparent background where supported, otherwise one plain color that the item does not use.

**STRICTLY AVOID**

A collection of different items, upgrade tiers or color variants.

Hands, characters, pedestals, scenery and glows that hide the shape.

Overlapping views, inventory frames, grid lines, arrows, titles, labels and watermarks.

**FINAL REQUIREMENT**

Deliver one 4-column by 3-row pixel-art sheet of the same item: four main views, four detail close-ups and four functional states or further views, ready to be cut along the grid.`

/**
 * Asks for one symbol and no grid, so the size sentence that fits it is the one `dimensions`
 * returns when neither `grid` nor `referenceSheet` is set: 64×64 logical pixels for the default
 * `sprite` kind. Unlike the two sheet prompts, it does not refer to a selected density, and it
 * asks for legibility directly through even strokes, separated values and open gaps. The margin
 * keeps the symbol off the edges, so it can be cut out whole.
 */
export const ICON = `Create one pixel-art interface icon for a 2D video game, from the provided reference image and the user's description.

USER REQUEST: {user_prompt}

Let the reference give the meaning and the style: what the icon stands for, its key shape and its main colors.

Reduce that idea to one simple symbol with a strong silhouette. A player must recognize it at a small size, in a crowded toolbar.

Keep the stroke weight even, use a few well-separated values, and leave gaps wide enough that the shapes do not clog.

Center the symbol with a margin on every side, without text. Use a transparent background where supported, otherwise one plain color.

Avoid a smooth vector look, gloss, soft shadows, bevels and other 3D effects.`

/**
 * The cell order carries meaning: the eight outer cells form a ring in which neighbors differ by
 * an eighth of a turn, so front-right sits between front and right side. The center has no place
 * in that turn and takes the top-down view, which is why the rule on camera height names only the
 * eight outer views. Opposite sides must be drawn separately, because a mirrored view would move a
 * sword from the left hand to the right. Changing the number of cells means editing the layout,
 * the outer-view count and the output paragraph together.
 */
export const MULTI_ANGLE = `Create one pixel-art MULTI-ANGLE VIEW SHEET of a single subject for a 2D video game, from the provided reference image and the user's description.

USER REQUEST: {user_prompt}

MANDATORY LAYOUT: 3 × 3 VIEW GRID
Draw exactly nine views in an invisible 3 by 3 grid of equal cells, laid out like a compass seen from above. Top row: back-left, back, back-right. Middle row: left side, top-down, right side. Bottom row: front-left, front, front-right. The center cell looks straight down on the subject.

VIEW CONSISTENCY
Treat the subject as a figurine on a turntable: it holds one pose in every cell, and only the viewpoint changes. Keep its proportions, costume, equipment, markings and palette fixed. What it carries on its left stays on its left, so draw opposite views separately instead of mirroring them.

SCALE AND ALIGNMENT
Use one scale in every cell. Center each view in its cell, with a shared baseline for each row. In the eight outer views, keep the camera height the same and let the head, shoulders and other landmarks reach the same heights.

REFERENCE INTERPRETATION
Take the subject's identity, structure and colors from the reference, and rebuild them at the selected density. Infer unseen sides from what is visible, as plainly as possible, and show the same solution in every view that reveals them.

OUTPUT
Deliver one image with all nine views complete and clear of each other. Use one plain background, or a transparent one where supported, without grid lines or labels.

STRICTLY AVOID
Missing, repeated or misplaced angles, changes of pose, scale or design, cropped or overlapping views, extra subjects, scenery, compass marks, arrows, text and watermarks.`
