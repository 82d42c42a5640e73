import { createElement, useEffect, useState, type ComponentType } from 'react'

/**
 * A component whose code loads when it is first drawn; until then it draws the placeholder, if there is one. A failed
 * load goes to the nearest error boundary. Not `React.lazy`: React holds back what follows a Suspense fallback for up to
 * 300 ms.
 */
export function lazyPart<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  Placeholder?: ComponentType,
): ComponentType<Props> {
  let loaded: ComponentType<Props> | undefined
  return function LazyPart(props: Props) {
    const [state, setState] = useState<{ Part?: ComponentType<Props>; failure?: Error }>({ Part: loaded })
    useEffect(() => {
      if (state.Part) return
      load().then(
        (Part) => setState({ Part: (loaded = Part) }),
        (failure: Error) => setState({ failure }),
      )
    }, [state.Part])
    if (state.failure) throw state.failure
    if (state.Part) return createElement(state.Part, props)
    return Placeholder && createElement(Placeholder)
  }
}
