import type { Ref } from 'react'
import basisUrl from 'three/examples/jsm/libs/basis/basis_transcoder.wasm?url'
import 'three/examples/jsm/libs/draco/gltf/draco_wasm_wrapper.js?url'
import dracoUrl from 'three/examples/jsm/libs/draco/gltf/draco_decoder.wasm?url'
import 'three/examples/jsm/libs/basis/basis_transcoder.js?url'
import meshoptUrl from './meshopt-decoder.js?url&no-inline'

/** What we use of the 3D viewer's element. */
export interface ModelViewer extends HTMLElement {
  readonly loaded: boolean
  readonly modelIsVisible: boolean
  readonly availableAnimations: string[]
  readonly paused: boolean
  play(): void
  pause(): void
}

interface ModelViewerProps {
  ref?: Ref<ModelViewer>
  src: string
  alt: string
  loading: 'eager'
  cameraControls: boolean
  interactionPrompt: 'none'
  animationName?: string
  shadowIntensity: number
  inert: boolean
}

declare module 'react' {
  namespace JSX {
    interface IntrinsicElements {
      'model-viewer': ModelViewerProps
    }
  }
}

let module: Promise<unknown> | undefined

export function isModelViewerLoaded() {
  return customElements.get('model-viewer') !== undefined
}

/** Loads the viewer once for the whole window. After a failure the next call tries again. */
export async function loadModelViewer(): Promise<void> {
  module ??= importViewer()
  await module.catch((error: unknown) => {
    module = undefined
    throw error
  })
}

async function importViewer() {
  const decoders = [folder(dracoUrl), folder(basisUrl)]
  // The viewer would fetch the decoders of compressed models from the network.
  Object.assign(globalThis, {
    ModelViewerElement: {
      dracoDecoderLocation: decoders[0],
      ktx2TranscoderLocation: decoders[1],
      meshoptDecoderLocation: meshoptUrl,
    },
  })
  const { ModelViewerElement } = await import('@google/model-viewer')
  // A model can name textures and buffers elsewhere: a misled agent could send text away in their addresses.
  ModelViewerElement.mapURLs((url) =>
    ['blob:', 'data:', ...decoders].some((start) => url.startsWith(start)) ? url : 'data:,',
  )
}

function folder(url: string) {
  return new URL('.', new URL(url, document.baseURI)).href
}
