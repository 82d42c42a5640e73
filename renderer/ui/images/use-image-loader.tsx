/*
 * Connects components to an ImageLoaderStore: the hook subscribes to one key, reads its snapshot
 * while rendering and asks for the load in an effect. The store is the one passed in, else that of
 * the nearest provider, else one private to the component.
 */
import {
  createContext,
  use,
  useCallback,
  useEffect,
  useState,
  useSyncExternalStore,
  type ReactNode,
} from 'react'
import {
  IDLE_IMAGE,
  ImageLoaderStore,
  type ImageLoader,
  type ImageLoadSnapshot,
} from './image-loader-store.ts'

const ImageLoaderContext = createContext<ImageLoaderStore | undefined>(undefined)

/** Everything inside shares its images. */
export function ImageLoaderProvider({ children }: { children: ReactNode }) {
  const [store] = useState(() => new ImageLoaderStore())
  return <ImageLoaderContext value={store}>{children}</ImageLoaderContext>
}

/** The image of a key. A new revision loads it again; without a key there is none. */
export function useImageLoader(
  key: string | undefined,
  revision: unknown,
  loader: ImageLoader,
  store?: ImageLoaderStore,
): ImageLoadSnapshot & { retry: () => void } {
  const provided = use(ImageLoaderContext)
  const [own] = useState(() => new ImageLoaderStore())
  const images = store ?? provided ?? own

  // Kept stable, since useSyncExternalStore subscribes again whenever it is given a new function.
  const subscribe = useCallback(
    (listener: () => void) => (key === undefined ? () => {} : images.subscribe(key, listener)),
    [images, key],
  )
  const snapshot = useSyncExternalStore(subscribe, () => (key === undefined ? IDLE_IMAGE : images.read(key)))
  useEffect(() => {
    // The loader is a dependency, so callers should memoize it; an inline function would call load
    // after each render.
    if (key !== undefined) images.load(key, revision, loader)
  }, [images, key, revision, loader])
  const retry = () => {
    if (key !== undefined) images.load(key, revision, loader, true)
  }
  return { ...snapshot, retry }
}
