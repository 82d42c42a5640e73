interface ProjectStore {
  /** False once the files were put back to an earlier state, which calls for a new store. */
  isCurrent: () => boolean
}

/** Gives a project's store. It outlives the project's window, with its undo history and what a model is writing. */
export function keptStores<Store extends ProjectStore>(
  open: (projectId: string) => Store,
): (projectId: string) => Store {
  const stores = new Map<string, Store>()
  return (projectId) => {
    const known = stores.get(projectId)
    const store = known?.isCurrent() ? known : open(projectId)
    stores.set(projectId, store)
    return store
  }
}
