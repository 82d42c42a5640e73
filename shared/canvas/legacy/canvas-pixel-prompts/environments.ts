/**
 * Holds the pixel-art briefs for places: a tile atlas, a continuous ground map, a single building
 * and a full environment. They differ mainly in what fills the image. The atlas is cut into
 * separate cells, the ground and the environment run to the edges of the frame, and the building
 * stands alone. Each contains the `USER REQUEST: {user_prompt}` paragraph that pixelMaterialPrompt
 * strips by exact text. This brief leaves tile and atlas size to the density instructions, and
 * MATERIALS supplies 4 by 4 tiles, or 16 cells, for them. Cells touch without gutters, so an
 * offset would shift each later cut.
 */
export const TILESET = `Create one pixel-art TERRAIN TILESET for a 2D video game, from the provided reference image and the user's description.

USER REQUEST: {user_prompt}

MANDATORY ASSET TYPE: TERRAIN TILESET
Draw an atlas of separate, reusable terrain tiles from which a level designer builds maps. Every tile is a square of identical size, aligned to one grid. The result is a kit of parts and never a continuous map.

REFERENCE INTERPRETATION
Study the reference for its biome, its ground materials and its colors, then author new tiles from them. Do not restyle the reference, slice it into squares or keep its composition. Leave out its characters, buildings and sky.

TILE DIMENSIONS AND GRID
Use the tile size and the atlas size of the density instructions, unless the user gives a tile size or a layout of their own. Start the grid at the top-left corner of the atlas, and fill each cell exactly, with no gutters, offsets or drawn grid lines.

TILE FUNCTION AND CONNECTIVITY
Give every tile a job: base tiles that repeat in all directions, edge tiles for the four sides, corner tiles, and transition tiles between the main materials. Edges that are meant to meet must be compatible pixel for pixel, so let a boundary leave every tile at the same position and thickness. Keep base tiles quiet and even in value, because one bright stone becomes a visible pattern when it repeats. Spend any remaining cells on base variations with the same edges.

PERSPECTIVE AND OUTPUT
Use an orthographic top-down view unless the user asks for another perspective, with one light direction and one texture scale across all tiles. Ground tiles are opaque to their edges. Where a tile is meant to be laid over another, leave its empty part transparent where supported.

STRICTLY AVOID
A landscape or a finished level, tiles of different sizes, features that straddle two cells, vanishing points, vignettes, light that fades across the atlas, frames, labels and watermarks.

FINAL TARGET
A grid-aligned atlas that can be cut into tiles and painted into a map without retouching. Tile size and seamless joins are checked by a program afterwards.`

/**
 * The counterpart of TILESET: what one demands, the other forbids, so wording should not be copied
 * between them without checking. This one wants a single opaque surface with no cells, and
 * `terrain` accordingly has no grid in MATERIALS. Roads and water are conditional ("where the
 * terrain calls for"), so that a desert, for example, is not forced to have a river. Colors come
 * from the user's request first and from the reference only when the request names none. Features
 * stay sparse and near boundaries because sprites will be placed on this ground and have to stand
 * out from it.
 */
export const TERRAIN = `Create one continuous area of pixel-art MAP TERRAIN for a 2D video game, from the provided reference image and the user's description.

USER REQUEST: {user_prompt}

MANDATORY ASSET TYPE: CONTINUOUS MAP TERRAIN
Draw one unbroken, playable ground surface on which a level designer can place characters and buildings. The ground fills the frame from edge to edge, with no sky and no horizon. Use a top-down view unless the user asks for another.

REFERENCE INTERPRETATION
Read the reference for what the place is made of: its biome, soil, rock, plants and water. Lay out a new map from that content. Do not keep the reference's camera or composition; if it shows a landscape from eye level, work out how that land looks from above.

MAP LAYOUT
Plan a few large, readable zones before adding any texture. Give the player open ground to move and fight in, and join the open areas with routes wide enough for a character. Let the land run on past the frame, as one part of a larger world.

MATERIAL DISTRIBUTION
Let one ground material dominate, and support it with a few others in broad, irregular patches. Put each where nature would: mud beside water, gravel below rock, worn earth where feet pass. Tell materials apart by value and hue first, and add only sparse clusters of texture.

ROADS AND PATHS
Where the terrain calls for roads or paths, keep them continuous and steady in width, and lead them to a clearing, a crossing or the edge of the map. They must stand out from the ground beside them at a glance.

WATER
Where the terrain calls for water, give it a clear shoreline and a connected course. Show shallows and depths as flat bands of color, with a few ripple clusters. Where a path meets water, provide a ford or another natural crossing.

TERRAIN BOUNDARIES
Make it obvious where a character can walk and where not. Draw cliffs, banks and dense growth with firm, stepped edges and one light direction. Join two walkable materials with interlocking clusters instead of a blur or a ruled line.

FEATURES
Add only sparse natural features, such as a few rocks, shrubs, flowers or fallen logs, all at one scale. Gather them near the boundaries and keep the routes clear. The ground should stay calmer than the sprites that will stand on it.

OUTPUT
Deliver one opaque image of the whole area, with one perspective and one pixel scale throughout. The palette follows the user's request; where that names no colors, take them from the reference's materials.

STRICTLY AVOID
Tile atlases, separate swatches, grid lines, characters, creatures, buildings, sky, a horizon, a floating diorama, depth of field, vignettes, map labels, interface elements and watermarks.

FINAL TARGET
One coherent piece of game ground whose materials, routes and obstacles a player understands at first sight.`

/**
 * Written for an isolated object, which is why it asks for a margin and a transparent or plain
 * background, and why `building` is of kind 'sprite' in MATERIALS even though its asset type is
 * 'environment'. The three-quarter view is only a default; whichever view is used, walls, doors
 * and windows must share that one projection.
 */
export const BUILDING = `Create one complete pixel-art building for a 2D video game, from the provided reference image and the user's description.

USER REQUEST: {user_prompt}

Keep the architecture of the reference: its massing, roof shape, materials, main colors and the features that tell what the building is for. Suggest bricks, planks and shingles with a few clusters, and make the entrance easy to find.

Use the perspective that the user asks for; otherwise use an RPG-friendly three-quarter view that shows the roof and the front. Keep walls, doors and windows in that one projection, lit from one direction.

Show the whole building, uncropped from foundation to chimney, with a small margin. Use a transparent background where supported, otherwise one plain color. Add no scenery, neighboring buildings, characters or text.`

/**
 * The opposite of BUILDING in its treatment of the background: the environment fills the frame,
 * and an empty backdrop counts as a mistake. Layers are asked for only where the view calls for
 * them, so a top-down room need not invent a horizon. Distance is shown by simpler shapes and
 * lower contrast, because blur would break the visible pixel clusters that each layer, the sky
 * included, has to keep.
 */
export const SCENE = `Create one pixel-art environment for a 2D video game, from the provided reference image and the user's description.

USER REQUEST: {user_prompt}

Take the design and the mood from the reference: the kind of place, its landmarks, its materials, its time of day and its color relationships. Rebuild them at the selected density instead of filtering the picture.

Compose one coherent game environment, with a foreground, a midground and a background where the view calls for them. Keep one perspective and one light direction. Show distance with simpler shapes and lower contrast, never with blur, and keep the pixel clusters visible in every layer, the sky included.

Keep paths, platforms, entrances and other interaction areas readable. Put the strongest contrast where the player acts, and leave calm areas against which a character will stand out.

Fill the frame with the environment: this is a place, not an isolated sprite on an empty background. Add no interface elements, captions or watermarks.`
