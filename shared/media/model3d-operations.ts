export const MODEL3D_PROTOCOLS = ['meshy', 'tripo', 'hyper3d'] as const
/** Which vendor's API a 3D model is driven through. */
export type Model3DProtocol = (typeof MODEL3D_PROTOCOLS)[number]

export const MODEL3D_OPERATIONS = ['image', 'text', 'retexture', 'remesh', 'animate'] as const
export type Model3DOperation = (typeof MODEL3D_OPERATIONS)[number]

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
