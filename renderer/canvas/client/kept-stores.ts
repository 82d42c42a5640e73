/** Gives a project's store. It outlives the project's window, with its undo history and what a model is writing. */
export function keptStores<Store>(open: (projectId: string) => Store): (projectId: string) => Store {
  const stores = new Map<string, Store>()
  return (projectId) => {
    const store = stores.get(projectId) ?? open(projectId)
    stores.set(projectId, store)
    return store
  }
}
