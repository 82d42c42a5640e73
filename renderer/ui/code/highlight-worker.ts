// Highlights code in a worker: a long file takes longer than a frame.
import hljs from 'highlight.js/lib/common'
import glsl from 'highlight.js/lib/languages/glsl'
import type { CodePiece, HighlightAnswer, HighlightRequest } from './highlight.ts'

hljs.registerLanguage('glsl', glsl)
hljs.registerAliases(['gdscript', 'gd'], { languageName: 'python' }) // near enough to colour it

self.onmessage = ({ data: { code, language } }: MessageEvent<HighlightRequest>) => {
  self.postMessage('started' satisfies HighlightAnswer)
  const pieces = hljs.getLanguage(language) ? codePieces(hljs.highlight(code, { language }).value) : undefined
  self.postMessage({ pieces } satisfies HighlightAnswer)
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#x27': "'" }

/** Turns highlight.js's nested spans into flat pieces, each with its innermost kind. */
function codePieces(markup: string): CodePiece[] {
  const kinds: string[] = []
  const pieces: CodePiece[] = []
  for (const [part, opened] of markup.matchAll(/<span class="hljs-([\w-]+)[^>]*>|<\/span>|[^<]+/g)) {
    if (opened) kinds.push(opened)
    else if (part === '</span>') kinds.pop()
    else pieces.push([part.replace(/&([^;]+);/g, (_, name: string) => ENTITIES[name]!), kinds.at(-1)])
  }
  return pieces
}
