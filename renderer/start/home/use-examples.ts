/*
 * Supplies Home with the examples, their covers and the text for a failed example. The list is
 * read once the service is up, while a cover depends on both the example and the current runtime
 * generation.
 */
import { useCallback } from 'react'
import { EXAMPLE_DOWNLOAD_UNAVAILABLE, type ExampleSummary } from '#shared/projects/examples.ts'
import { ApiError, errorText } from '../../client/api-error.ts'
import { waitForService } from '../../client/api-request.ts'
import { getExampleCover, listExamples } from '../../client/requests/projects.ts'
import { useRead } from '../../client/use-read.ts'
import { useReadyGeneration } from '../../client/use-runtime-state.ts'
import { t } from '../../i18n/translate.ts'
import { ImageLoaderStore } from '../../ui/images/image-loader-store.ts'
import { useImageLoader } from '../../ui/images/use-image-loader.tsx'
import './texts.ts'

/** The games that come with the application. None until they are known. */
export function useExamples(): readonly ExampleSummary[] {
  // If the read fails, Home shows no examples.
  return useRead(['examples'], () => waitForService().then(listExamples)).data ?? []
}

/**
 * Kept at module level, so the store is shared by the components that show covers and outlives
 * them.
 */
const covers = new ImageLoaderStore()

export function useExampleCover(exampleId: string): string | undefined {
  const generation = useReadyGeneration()
  // The loader gets the same function until the example changes.
  const load = useCallback(() => getExampleCover(exampleId), [exampleId])
  return useImageLoader(exampleId, generation, load, covers).url
}

/**
 * An unavailable download gets its own advice about the connection; other errors keep their
 * general text.
 */
export function exampleErrorText(error: unknown): string {
  if (error instanceof ApiError && error.code === EXAMPLE_DOWNLOAD_UNAVAILABLE) {
    return t('examples.downloadFailed')
  }
  return errorText(error)
}
