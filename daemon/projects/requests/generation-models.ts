import { MEDIA_MODEL_USAGES, type MediaModelUsage } from '#shared/core/contracts.ts'
import { isSameModel, type ModelRef } from '#shared/models/model-ref.ts'
import type { MediaModelDefaults, ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import type { ProjectManager } from '../project-manager/index.ts'

export interface GenerationModelServices {
  projects: ProjectManager
  /** Whether a model can be chosen for this kind of media now. */
  isModelOffered: (usage: MediaModelUsage, model: ModelRef) => Promise<boolean>
}

const LABELS: Record<MediaModelUsage, string> = {
  image: 'image',
  video: 'video',
  '3d': '3D',
  speech: 'speech',
  'sound-effect': 'sound effect',
  music: 'music',
}

/** Sets which models generate a project's media; a kind that is left out follows the choice for all projects. */
export async function setGenerationModels(
  { projects, isModelOffered }: GenerationModelServices,
  project: ProjectRecord,
  choices: Record<string, ModelRef | 'off'>,
): Promise<ProjectRecord> {
  const usages = Object.keys(choices)
  if (!usages.every(isUsage)) throw new RequestError(400, 'Unknown generation model setting')

  const models: MediaModelDefaults = {}
  for (const usage of usages) {
    const model = choices[usage]!
    if (model === 'off') continue
    const isCurrent = isSameModel(model, project.mediaModelDefaults?.[usage])
    if (!isCurrent && !(await isModelOffered(usage, model)))
      throw new RequestError(400, `The selected ${LABELS[usage]} model is not available`)
    models[usage] = model
  }
  const off = usages.filter((usage) => choices[usage] === 'off')
  return projects.setMediaModelDefaults(project.id, models, off)
}

function isUsage(value: string): value is MediaModelUsage {
  return MEDIA_MODEL_USAGES.some((usage) => usage === value)
}
