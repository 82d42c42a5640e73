/**
 * What a browser refuses to a page from a folder: modules, requests, workers, routes, a look into other files, and the
 * pixels of its pictures, which WebGL needs too. Scripts from elsewhere may ask for any of these. An address that ends
 * with a folder, such as a link to "/", shows a list of its files.
 */
const NEEDS_SERVER = new RegExp(
  [
    /(?<!@)\bimport\b|\btype\s*=\s*["'`]?module\b|\b(?:fetch|crossorigin)\b|XMLHttpRequest|EventSource|WebSocket|WebAssembly|(?:Worker|Worklet)\b/,
    /(?:push|replace)State|content(?:Window|Document)|cssRules|webgl|webgpu|getImageData|toDataURL|toBlob|captureStream|MediaElementSource/,
    /(?:\b(?:href|src|action|location)\s*=|\b(?:assign|open|location\.replace)\()\s*["'`](?:[^"'`:?#]*\/|\.\.?)["'`](?!\s*\+)/,
    /\.svg#|<track\b|<script[^>]*\ssrc\s*=\s*["']?(?:https?:)?\/\/|\bmask[^;{}]*url\(/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
)
/** An exported page has these values with it. */
const TUNING_REQUEST = /\bfetch\(\s*["'`][^"'`]*\btuning\.json[^)]*\)/g

/** Whether a game surely works when its page is opened by a double click. `texts`: its pages, styles and scripts. */
export function opensFromFolder(texts: string[]): boolean {
  return !texts.some((text) => NEEDS_SERVER.test(text.replace(TUNING_REQUEST, '')))
}
