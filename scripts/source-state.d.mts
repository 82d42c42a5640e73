export function sourceState(sources: {
  folders: string[]
  files?: string[]
  isSource?: (path: string) => boolean
}): string
