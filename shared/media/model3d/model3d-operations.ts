export const MODEL3D_PROTOCOLS = ['meshy', 'tripo', 'hyper3d'] as const
/** Which vendor's API a 3D model is driven through. */
export type Model3DProtocol = (typeof MODEL3D_PROTOCOLS)[number]

export const MODEL3D_OPERATIONS = ['image', 'text', 'retexture', 'remesh', 'animate'] as const
export type Model3DOperation = (typeof MODEL3D_OPERATIONS)[number]

/** The model id under which a provider lists what it does to existing models: retexture, remesh, animate. */
export const MODEL3D_CONNECTION_ID = 'connection'

export interface PolycountRange {
  min: number
  max: number
  default: number
  /** Suggested face counts, ascending. */
  presets: number[]
}

export function protocolOperations(protocol: string | undefined): readonly Model3DOperation[] {
  return protocol === 'hyper3d' ? MODEL3D_OPERATIONS.slice(0, 3) : MODEL3D_OPERATIONS
}

/** The face counts that remeshing takes, whichever version generated the model. */
export function remeshPolycount(protocol?: string): PolycountRange {
  if (protocol === 'tripo')
    return { min: 500, max: 20_000, default: 4000, presets: [1000, 4000, 10_000, 20_000] }
  return {
    min: 100,
    max: protocol === 'meshy' ? 300_000 : 1_500_000,
    default: 30_000,
    presets: [1000, 4000, 10_000, 30_000, 100_000, 300_000],
  }
}

export function remeshPolycountFor(model?: {
  protocol?: string
  remeshPolycount?: PolycountRange
}): PolycountRange {
  return model?.remeshPolycount ?? remeshPolycount(model?.protocol)
}

/** One entry of a provider's animation library. */
export interface AnimationAction {
  id: number | string
  name: string
  category: string
  subCategory: string
  previewUrl?: string
}

export const TRIPO_RIG_V1 = 'v1.0-20240301'
/** Tripo's API has no listing of its animations. */
export const TRIPO_ANIMATIONS_V1: readonly string[] = `
  afraid agree angry_01 angry_02 angry_03 basketball_shot bow box_01 box_02 box_03 cast_a_spell cheer chop
  clap climb complain_01 complain_02 cross_body_crunch crossover_dribble cry dance_01 dance_02 dance_03
  dance_04 dance_05 dance_06 defeat_02 defeat_03 depressed dig dive dribble fall fire flee_01 flee_02 flip
  fold_arms football_catch football_save football_pass freaky frightened front_kick_01 front_kick_02
  frustrated_01 frustrated_02 golf greet_01 greet_02 greet_03 greet_04 heart_pose hit_to_body_01
  hit_to_body_02 hit_to_head hit_to_side hit_to_stomach hug hurt idle jump_down jump jump_rope_01
  jump_rope_02 laugh_01 laugh_02 lift_heavy look_around make_a_call_01 make_a_call_02 pitch_baseball
  play_mobile_game play_video_game press-up run_upstairs run scared_01 scared_02 scratch shoot shovel
  sing_01 sing_02 sing_03 sing_04 sit slash sob standing_relax surf swagger swim turn victory_celebration
  volleyball wait walk warm_up wave_goodbye_01 wave_goodbye_02`
  .trim()
  .split(/\s+/)
const TRIPO_BIPED_ANIMATIONS = [
  'idle',
  'walk',
  'run',
  'dive',
  'climb',
  'jump',
  'slash',
  'shoot',
  'hurt',
  'fall',
  'turn',
]

export function tripoActions(rigModel = TRIPO_RIG_V1, rigType = 'biped'): AnimationAction[] {
  const { prefix, names } = tripoLibrary(rigModel, rigType)
  return names.map((name) => ({
    id: `preset:${prefix}${name}`,
    name: name.replaceAll('_', ' ').replace(/\b\w/g, (letter) => letter.toUpperCase()),
    category: rigType,
    subCategory: rigModel,
  }))
}

/** The prefix ties an id to its rig version, so that ids of different versions never mix. */
function tripoLibrary(rigModel: string, rigType: string) {
  if (rigModel === TRIPO_RIG_V1) return { prefix: 'biped:', names: TRIPO_ANIMATIONS_V1 }
  if (rigType === 'biped') return { prefix: '', names: TRIPO_BIPED_ANIMATIONS }
  return { prefix: `${rigType}:`, names: [['serpentine', 'aquatic'].includes(rigType) ? 'march' : 'walk'] }
}
