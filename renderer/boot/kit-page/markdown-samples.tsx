import { useState } from 'react'
import { flushSync } from 'react-dom'
import { Button } from '../../ui/kit/button.tsx'
import { MarkdownContent } from '../../ui/markdown/markdown-content.tsx'
import { Section } from './section.tsx'

const MESSAGE = `## The lantern

The beam now **sweeps** in *eight seconds*. Its speed is \`SWEEP\` in [beam.ts](src/light/beam.ts:12), and [this page](https://example.com/light) says why. [Elsewhere](../outside.md) is out of reach, and <b onclick="">markup</b> &amp; entities are text, as is [a script](javascript:document.title='ran').

1. Light the harbour
2. Turn the lamp
   - slowly at night
   - [faster](https://example.com) by day

- [x] Beam
- [ ] Fog

> A quiet sea shows every mistake.

| Scene | Lights | Time |
|---|--:|---|
| Harbour at night with a very long name | 12 | 0:42 |
| Pier | 3 | 0:08 |

\`\`\`ts
// one turn, in seconds
const sweep = 8
label("harbour")
\`\`\`

![A lantern](missing.png)

[Up to the lantern](#the-lantern)
`

export function MarkdownSample() {
  return (
    <Section title="Markdown">
      <MarkdownContent
        text={MESSAGE}
        baseDir=""
        workspacePath="/home/me/harbour"
        onOpenWorkspaceFile={() => {}}
        onOpenInBrowser={() => {}}
      />
    </Section>
  )
}

const LONG = 100_000
const WORDS = 100

/**
 * Measures appending a word to a message, at its start and after 100 KB. Kept out of CSS columns, which would lay out
 * the whole page again.
 */
export function GrowingMessage() {
  const [text, setText] = useState('')
  const [times, setTimes] = useState('')
  const grow = (from: string) => {
    const start = performance.now()
    for (let word = 1; word <= WORDS; word++) {
      flushSync(() => setText(from + 'and so on '.repeat(word)))
      document.body.getBoundingClientRect() // with its layout
    }
    return (performance.now() - start) / WORDS
  }
  const measure = () => {
    const long = MESSAGE.repeat(Math.ceil(LONG / MESSAGE.length))
    const short = grow(MESSAGE)
    flushSync(() => setText(long))
    setTimes(`${short.toFixed(2)} ms, ${grow(long).toFixed(2)} ms`)
  }
  return (
    <Section title="Markdown that grows">
      <div className="kit-row">
        <Button onClick={measure}>Measure</Button>
        <output>{times}</output>
      </div>
      <div className="kit-growing">
        <MarkdownContent text={text} />
      </div>
    </Section>
  )
}
