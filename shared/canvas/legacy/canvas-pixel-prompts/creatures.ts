/**
 * Holds the pixel-art briefs for creature sheets, one for monsters and one for animals. Both ask
 * for sixteen sprites of one individual, in four sections of four, so each section is one row and
 * sprites 9 to 12 form the third. MATERIALS gives both presets a 4 by 4 grid, which must change
 * together with the section list and the closing requirement. Here the third row is an attack and
 * the fourth runs from damage to defeat. The section titles direct the model and are not to be
 * drawn. The plain `USER REQUEST: {user_prompt}` paragraph is matched literally by
 * pixelMaterialPrompt, so it can't take the bold headings' style.
 */
export const MONSTER = `Create one pixel-art MONSTER reference and combat action sheet for a 2D video game, from the provided reference image and the user's description.

USER REQUEST: {user_prompt}

**MANDATORY ASSET TYPE: MONSTER**

Design one creature that a player reads as a threatening monster the moment it enters the screen.

It must never read as an ordinary human, a warrior in costume or a plain animal.

If the reference shows a person, an animal or an object, keep its recognizable idea and push the anatomy until it is clearly monstrous.

**MONSTER VISUAL IDENTITY**

Start with the silhouette: filled with one flat color, it should already look dangerous.

Pick two or three threatening features that suit the concept, and exaggerate them:

- oversized jaws, fangs or tusks
- long claws, pincers or blade-like limbs
- horns, spikes or jagged armor plates
- glowing, hollow or unnaturally many eyes
- a hunched, swollen or otherwise distorted body
- tentacles, torn wings, a barbed tail or other unnatural growths

Give those features the pixels they need and keep the rest of the body simple; a monster with every feature at once has no shape to remember.

Use a dark palette with one or two vivid danger accents, placed where the player should look: the eyes, the mouth, a weak point or the part that strikes.

Keep enough difference in value between the dark tones that the limbs separate from the body.

**PRIMARY OBJECTIVE**

Produce a working sheet from which an animator can build this enemy: how it looks from each side, how it moves, how it attacks and how it dies.

Every sprite must be usable alone, at gameplay size, against a busy level.

**REFERENCE FIDELITY**

Read the reference as a design concept, not as a picture to trace.

Carry over its body plan, its most recognizable shapes, its main color relationships and its signature marks.

Leave behind its pose, background, lighting and surface rendering, and rebuild the creature at the selected density.

Where the reference hides a side or a limb, infer it from what is visible and then keep to that decision.

Where the user's description asks for a change, the description wins.

**SHEET STRUCTURE**

Arrange sixteen sprites in four horizontal sections of four, which makes a 4-column by 4-row sheet. The section titles are directions for you; do not draw them.

Section 1 — Monster Turnaround:
Front view, three-quarter view, side view and back view, all in the same neutral stance and at the same height.

Section 2 — Movement Poses:
Four successive key poses of the way this anatomy travels, whether it walks, crawls, slithers, hops or flies. Show the weight shifting from pose to pose.

Section 3 — Combat Sequence:
Ready stance, wind-up, strike and recovery of one attack that uses the monster's main threatening feature.

Section 4 — Damage and Defeat:
Flinching from a hit, staggering, collapsing and lying defeated.

**STRICT CREATURE CONSISTENCY**

All sixteen sprites show the same individual with the same design.

Keep the number and placement of limbs, eyes, horns, wings and tails fixed.

Keep its proportions, body mass, markings, palette and outline treatment fixed.

A feature on one side of the body stays on that side when the creature turns.

Only the pose and the viewing angle change; it gains no weapon, armor or second form along the way.

**GAMEPLAY ACTION READABILITY**

Give each pose a silhouette of its own and one clear line of action.

The wind-up is the player's warning: pull the body visibly away from the direction of the attack.

The strike has the longest reach on the sheet, and the recovery looks open to a counterattack.

Keep the attacking part clear of the torso, so that it does not disappear into the body.

The hurt poses must never be mistaken for attacks, and the defeated pose sits clearly lower than any living one.

Face the same direction in the movement, combat and damage sections.

**LAYOUT AND OUTPUT**

Place the sprites on an even, invisible grid of equal cells, with one complete creature per cell.

Use one scale for the whole sheet, chosen so that the widest strike still fits in its cell, and one ground line per row.

Leave clear space around every sprite, including the tips of horns, wings and tails.

Use a transparent background where supported, otherwise one plain color that the monster does not use.

Include no text and no scenery.

**STRICTLY AVOID**

An ordinary human, a plain animal or a friendly mascot in place of a monster.

Several species, color variants or evolution stages on one sheet.

One pose copied with tiny changes, and limbs that appear or vanish between sprites.

Cropped or overlapping sprites, uneven cells and changes of scale.

Effects that hide the body, ground planes, grid lines, titles, labels, health bars and watermarks.

**FINAL REQUIREMENT**

Deliver one 4-column by 4-row pixel-art sheet of a single, unmistakably threatening monster: four turnaround views, four movement poses, four combat poses and four poses from damage to defeat, ready to be cut along the grid.`

/**
 * Shares the sheet layout of MONSTER but reverses its aim: true anatomy in place of exaggeration.
 * Rows two and three are the walk and the run, and "both rows" in the readability section means
 * these two, so a section inserted between them would make that phrase unclear. Each of them is a
 * loop of four poses in which the fourth leads back to the first, so the order of the named poses
 * is the playback order: contact, passing, opposite contact, opposite passing. The fourth row
 * holds four separate behaviors and has no such order. Species without a walk are given a way out,
 * so the row is still filled.
 */
export const ANIMAL = `Create one pixel-art ANIMAL reference and action sheet for a 2D video game, from the provided reference image and the user's description.

USER REQUEST: {user_prompt}

**MANDATORY ASSET TYPE: ANIMAL**

Draw one animal of one species, with the anatomy and posture that this species really has.

Do not turn it into a monster, a humanoid or a dressed-up mascot unless the user asks for that.

**PRIMARY OBJECTIVE**

Produce a working sheet from which an animator can bring this animal into a game: how it looks from each side, how it walks, how it runs and what it does when left alone.

A player should be able to name the species from the silhouette of any one sprite.

**REFERENCE FIDELITY**

Take the species, build, head shape, ears, muzzle or beak, tail, coat colors and distinctive markings from the reference.

Rebuild them at the selected density: fur, feathers and scales become a few broad patches that follow the form.

Leave the reference's pose, background and lighting behind, and infer hidden sides from the anatomy of the species.

**SHEET STRUCTURE**

Arrange sixteen sprites in four horizontal sections of four, which makes a 4-column by 4-row sheet. The section titles are directions for you; do not draw them.

Section 1 — Character Turnaround:
Front view, three-quarter view, side view and back view, all in the same relaxed stance.

Section 2 — Walking:
Four successive poses of one walk cycle seen from the side: contact, passing, opposite contact and opposite passing. An animal that does not walk shows its own slow way of moving.

Section 3 — Running:
Four successive poses of its fastest gait: gathering, pushing off, full stretch and landing.

Section 4 — Natural Behaviors:
Four different behaviors that fit the species, such as resting, feeding, grooming, sniffing, calling or standing alert.

**STRICT ANIMAL CONSISTENCY**

Every sprite shows the same individual with the same design.

Keep its body length, leg length, head size, ears, tail, palette and outline treatment fixed.

Markings stay on the same part of the body in every view and pose.

**ANIMATION READABILITY**

Make the poses clearly different from one another, in the spine, head and tail as well as in the legs.

Bend every joint the way it bends in the living animal, and shade the far legs one tone darker than the near ones.

Walking keeps the body level; running compresses and stretches it. Face the same direction in both rows, and let the fourth pose lead back into the first.

**LAYOUT AND OUTPUT**

Place the sprites on an even, invisible grid of equal cells, with one complete animal per cell, at one scale and on one ground line per row.

Leave clear space around ears, wings and tails.

Use a transparent background where supported, otherwise one plain color that the animal does not use.

**STRICTLY AVOID**

Several species, breeds or ages on one sheet, and markings that wander.

Extra or missing legs, human gestures and one pose repeated across a row.

Cropped or overlapping sprites, scenery, grid lines, titles, labels and watermarks.

**FINAL REQUIREMENT**

Deliver one 4-column by 4-row pixel-art sheet of the same recognizable animal: four turnaround views, four walking poses, four running poses and four natural behaviors, ready to be cut along the grid.`
