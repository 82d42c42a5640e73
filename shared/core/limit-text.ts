const UNITS = [
  ['GB', 1024 ** 3],
  ['MB', 1024 ** 2],
  ['KB', 1024],
] as const

/** A limit in bytes as sentences name it: "500 MB". */
export function sizeText(bytes: number): string {
  const [unit, size] = UNITS.find(([, size]) => bytes >= size) ?? ['bytes', 1]
  return `${countText(bytes / size)} ${unit}`
}

/** A number as sentences write it: "1,000". Without `Intl`, whose loading would take 15 ms of every start. */
export function countText(count: number): string {
  return String(Math.round(count * 1000) / 1000).replace(/\B(?=(\d{3})+(?!\d))/g, ',')
}
