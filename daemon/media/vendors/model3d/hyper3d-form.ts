import { sizeText } from '#shared/core/limit-text.ts'
import { ownEntry } from '#shared/core/record.ts'
import type { Model3DUsageSettings } from '#shared/models/custom-models/index.ts'
import { Model3DGenerationError } from '../../media-error.ts'
import type { Model3DGenerationInput } from '../../model3d/model3d.ts'
import {
  base64Of,
  faceCount,
  GLB,
  isTextRequest,
  MAX_REFERENCE_BYTES,
  REFERENCE_EXTENSIONS,
  refused,
  requireImageCount,
  textureChoices,
} from './request-checks.ts'

interface FormFile {
  bytes: Uint8Array
  mediaType: string
  name: string
}

type FormField = [name: string, value: string | FormFile]

/** Checks a request and gives the fields of its submission, in their order. */
export function hyper3DFields(
  input: Model3DGenerationInput,
  settings: Model3DUsageSettings | undefined,
): FormField[] {
  const { model, operation = 'image', images, source, prompt = '', options } = input
  const isRetexture = operation === 'retexture'
  if (!settings) throw refused('The selected Hyper3D model is unavailable')
  if (operation === 'remesh') throw refused('Hyper3D does not support remeshing')
  if (operation === 'text' && !isTextRequest(input))
    throw refused('Add a text prompt without reference images')
  if (isRetexture && (!source?.length || images.length !== 1))
    throw refused('Hyper3D retexture requires one source GLB and one reference image')
  if (operation === 'image') requireImageCount(input, settings.maxReferenceImages)
  const faces = faceCount('Hyper3D', input, settings.polycount)
  const { texture, pbr } = textureChoices(
    input,
    settings,
    'The selected model does not support these texture options',
  )

  const shading = pbr ? 'PBR' : 'Shaded'
  const fields = {
    prompt: prompt.trim(),
    model: isRetexture && source && { bytes: source, mediaType: GLB, name: 'model.glb' },
    TAPose: options?.pose && 'true',
    tier: !isRetexture && model.id,
    texture_mode: !isRetexture && model.id.startsWith('Gen-2.5-') && 'medium',
    geometry_file_format: 'glb',
    mesh_mode: !isRetexture && 'Raw',
    quality_override: !isRetexture && String(faces),
    material: texture || isRetexture ? shading : 'None',
    resolution: isRetexture && 'Basic',
  }
  return [
    ...referenceFiles(input).map((file): FormField => [isRetexture ? 'image' : 'images', file]),
    ...Object.entries(fields).filter((field): field is FormField => Boolean(field[1])),
  ]
}

export function asFormData(fields: FormField[]): FormData {
  const form = new FormData()
  for (const [name, value] of fields) {
    if (typeof value === 'string') form.append(name, value)
    else form.append(name, new Blob([value.bytes], { type: value.mediaType }), value.name)
  }
  return form
}

/** What the journal takes its fingerprint of. */
export function asJournalInput(fields: FormField[]): string[][] {
  return fields.map(([name, value]) => [name, typeof value === 'string' ? value : base64Of(value.bytes)])
}

function referenceFiles({ images }: Model3DGenerationInput): FormFile[] {
  let total = 0
  return images.map(({ mediaType, data }, index) => {
    const extension = ownEntry(REFERENCE_EXTENSIONS, mediaType)
    if (!extension || !/^[A-Za-z0-9+/]*={0,2}$/.test(data))
      throw refused('Hyper3D references must be PNG or JPEG')
    const bytes = Buffer.from(data, 'base64')
    total += bytes.length
    if (bytes.length === 0 || total > MAX_REFERENCE_BYTES)
      throw new Model3DGenerationError(
        `Hyper3D references must total at most ${sizeText(MAX_REFERENCE_BYTES)}`,
        413,
      )
    return { bytes, mediaType, name: `reference-${index}.${extension}` }
  })
}
