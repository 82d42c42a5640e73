import type { MediaCatalog, MediaCatalogEntry, MediaProviderStatus } from '../media-catalog.ts'
import type { CloudConnectionState } from './cloud-models.ts'
import type { Model3DOperation, Model3DProtocol, PolycountRange } from './model3d-operations.ts'

/** A 3D model in the catalog, or a processing connection in the operation list. */
export interface Model3DCatalogEntry extends MediaCatalogEntry {
  /** Absent for the cloud's models, and for a plugin's that declare no option profile. */
  protocol?: Model3DProtocol
  /** Absent means images only. */
  operations?: readonly Model3DOperation[]
  referenceImageLabels?: string[]
  estimatedCredits?: number
  maxReferenceImages: number
  polycount: PolycountRange
  /** Only on a plugin's processing entry. */
  remeshPolycount?: PolycountRange
  supportsTexture?: boolean
  supportsPbr?: boolean
  defaults?: { texture: boolean; pbr: boolean }
  /** The cloud's short name of a tier. */
  generationLabel?: string
}

export type Model3DCatalog = MediaCatalog<
  Model3DCatalogEntry,
  MediaProviderStatus & { cloud?: CloudConnectionState }
>

/** What only some vendors and operations take. */
export interface Model3DOptions {
  pose?: 'a-pose' | 't-pose'
  textureModel?: string
  textureQuality?: 'fast' | 'standard' | 'detailed' | 'extreme'
  rigModel?: string
  rigType?: string
  animateInPlace?: boolean
}

export type Model3DRig = Pick<Model3DOptions, 'rigModel' | 'rigType'>

/** Which way a model's front faces. */
export type ForwardAxis = '+X' | '+Z'

export interface Model3DInspection {
  triangles: number
  textured: boolean
  rigged: boolean
  /** Clip names, in file order. */
  animations: string[]
}

/** The credits of the person's account at a vendor. */
export interface Model3DBalance {
  balance: number
  /** Held for tasks that still run. */
  frozen?: number
}
