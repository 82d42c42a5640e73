const OWN_SPELLING = new Map(
  '2D 3D AI API CLI CSS FPS GDScript GLB glTF GPU HTML HUD iOS JSON MCP NPC PDF QA RPG SDK SFX SVG UI URL UX VFX WebGL WebGPU'
    .split(' ')
    .map((word) => [word.toLowerCase(), word]),
)

/** A name for an id that has none: "gdscript_npc-ai" is "GDScript NPC AI". */
export function humanizeId(id: string): string {
  return id
    .split(/[._-]+/)
    .filter(Boolean)
    .map((word) => OWN_SPELLING.get(word.toLowerCase()) ?? word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ')
}
