/** A file or a link that is dropped where nothing takes it does nothing. The browser would open it. */
export function refuseStrayDrops() {
  for (const type of ['dragover', 'drop'] as const) {
    window.addEventListener(type, (event) => {
      const types = event.dataTransfer?.types ?? []
      const isText = event.target instanceof Element && event.target.matches(':read-write')
      if (
        event.defaultPrevented ||
        !(types.includes('Files') || (types.includes('text/uri-list') && !isText))
      )
        return
      event.preventDefault()
      event.dataTransfer!.dropEffect = 'none'
    })
  }
}
