// Highlights code in a worker: a long file takes longer than a frame.
import hljs from 'highlight.js/lib/common'
import glsl from 'highlight.js/lib/languages/glsl'
import type { HighlightAnswer, Highlighting, HighlightRequest } from './highlight.ts'

hljs.registerLanguage('glsl', glsl)
hljs.registerAliases(['gdscript', 'gd'], { languageName: 'python' }) // near enough to colour it

self.onmessage = ({ data: { code, language } }: MessageEvent<HighlightRequest>) => {
  self.postMessage('started' satisfies HighlightAnswer)
  const highlighting = hljs.getLanguage(language) && readMarkup(hljs.highlight(code, { language }).value)
  self.postMessage({ highlighting } satisfies HighlightAnswer)
}

/** highlight.js gives markup of nested spans. The page gets only where each piece ends, and the innermost kind around it. */
function readMarkup(markup: string): Highlighting {
  const names: Highlighting['names'] = [undefined]
  const open: number[] = []
  const ends: number[] = []
  const kinds: number[] = []
  for (const [part, name] of markup.matchAll(/<span class="(?:hljs-([\w-]+))?[^>]*>|<\/span>|[^<]+/g)) {
    if (part === '</span>') open.pop()
    else if (part.startsWith('<'))
      open.push(names.includes(name) ? names.indexOf(name) : names.push(name) - 1)
    else {
      ends.push((ends.at(-1) ?? 0) + part.replace(/&[^;]+;/g, '&').length)
      kinds.push(open.at(-1) ?? 0)
    }
  }
  return { ends: Uint32Array.from(ends), kinds: Uint8Array.from(kinds), names }
}
