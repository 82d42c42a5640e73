/**
 * Holds the pixel-art briefs for single characters: a side-view sprite, a portrait and a top-down
 * RPG sprite. Each asks for one image of one figure, so sheets and extra poses are ruled out in
 * the text, and the matching entries in MATERIALS have no grid. The `USER REQUEST: {user_prompt}`
 * paragraph must keep its exact wording and the blank line before it, because pixelMaterialPrompt
 * removes it by literal match. This brief names no sprite size and defers to the density
 * instructions, so a size written here could conflict with them.
 */
export const SIDE_VIEW_CHARACTER = `Create exactly one full-body pixel-art GAME CHARACTER sprite for a 2D video game, from the provided reference image and the user's description. Show the character from the side, as in a side-scrolling game, unless the user asks for another view.

USER REQUEST: {user_prompt}

MANDATORY ASSET TYPE: GAME CHARACTER SPRITE
Draw one complete character, from the top of the head to the soles of the feet, ready to be placed in a level. Use a standing or idle pose unless the user asks for another. Never turn the character into a monster unless asked.

REFERENCE INTERPRETATION
Take the identity from the reference: head shape, hairstyle, build, main costume shapes, colors and essential equipment. Redraw that design in side view, whatever angle the reference shows, and complete any cropped part in the same spirit. Leave its background and rendering behind.

LOGICAL SPRITE SIZE
Use the logical sprite size given in the density instructions.

CHARACTER DESIGN AND READABILITY
Block in the silhouette first, and make the facing direction obvious from the head, chest and feet. Separate hair, face, torso and legs into clear color blocks. Shade the far arm and leg one tone darker than the near ones, and hold equipment away from the body so that its shape reads. Keep the weight over the feet.

COMPOSITION AND OUTPUT
Center the character, alone, with a small margin on every side. Use a transparent background where supported, otherwise one plain color that the character does not use.

STRICTLY AVOID
Sprite sheets, extra poses or characters, portrait framing, cropped feet or weapons, scenery, ground planes, cast shadows, text and watermarks.

FINAL TARGET
One clean full-body sprite that is recognizable at gameplay size and can serve as the first frame of an idle animation.`

/**
 * The framing is closer than in the two sprite briefs, so the text holds the pixel size down
 * explicitly: a large face must not be read as a reason for finer pixels or soft shading. Likeness
 * rests on a few defining features instead. Framing is a default that the user can override, but
 * the single portrait without frame or text is not.
 */
export const PORTRAIT = `Create one pixel-art character portrait for a 2D video game, from the provided reference image and the user's description.

USER REQUEST: {user_prompt}

Keep the character recognizable through a few defining features: the shape of the head and hair, the skin and hair colors, the neckline of the costume and any signature mark or accessory. Choose the features that a friend would know them by, and let the rest go.

Frame the head and shoulders, or the upper body, unless the user asks for another framing. Leave a little room above the hair, and make the face the first thing the eye finds. Carry one clear expression with the brows, eyes and mouth.

Shade with hard-edged pixel clusters from one light direction, within the detail budget of the selected density. Treat the hair as a few large locks and the skin as a few flat planes. Being close to the face does not earn smaller pixels, soft blending or glossy eyes.

Use a simple flat background, or a transparent one where supported. Show one portrait only, without a frame, a name plate, a dialogue box or text.`

/**
 * Unlike SIDE_VIEW_CHARACTER, the viewing angle may come from the user or from the reference, and
 * three-quarter top-down applies only when neither names one. The plain background color must be
 * one the character doesn't use, since it would otherwise merge with parts of the sprite when the
 * background is removed.
 */
export const RPG_CHARACTER = `Create one pixel-art RPG character sprite for a 2D video game, from the provided reference image and the user's description.

USER REQUEST: {user_prompt}

Keep the identity of the reference in a compact RPG sprite: the hairstyle, the main costume shapes and colors, and the one or two pieces of equipment that tell the character's role. Enlarge the head a little if the face needs the room, and drop ornament that would turn into noise on a map.

Use a three-quarter top-down view, in which both the top of the head and the face are visible, unless the user or the reference names another. Give the character a neutral standing pose, with arms and feet distinct enough to animate.

Center the full character, with nothing cropped and a small margin all around. Use a transparent background where supported, otherwise one plain color that the character does not use.

Draw no background scenery, floor tiles, other characters, extra poses, interface elements or text.`
