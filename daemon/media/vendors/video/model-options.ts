/** The same at both vendors. */
export const VENDOR_ASPECT_RATIOS = ['adaptive', '21:9', '16:9', '4:3', '1:1', '3:4', '9:16']

export function wholeSeconds(shortest: number, longest: number): number[] {
  return Array.from({ length: longest - shortest + 1 }, (_, index) => shortest + index)
}
