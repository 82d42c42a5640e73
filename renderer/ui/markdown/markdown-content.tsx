import { memo, useMemo, useState } from 'react'
import { ImageLoaderProvider } from '../images/use-image-loader.tsx'
import { classes } from '../kit/classes.ts'
import { MarkdownBlocks, type Blocks } from './markdown-blocks.ts'
import { MarkdownContext, type MarkdownOptions } from './markdown-context.ts'
import { MarkdownBlock } from './markdown-elements.tsx'
import './markdown-content.css'

interface MarkdownContentProps extends MarkdownOptions {
  text: string
  className?: string
}

/** Markdown from an agent or a file. Nothing in it is ever executed. A growing text re-renders only its end. */
export const MarkdownContent = memo(function MarkdownContent({
  text,
  className,
  projectId,
  workspacePath,
  baseDir,
  onOpenWorkspaceFile,
  onOpenInBrowser,
  renderImage,
  imageRevision,
}: MarkdownContentProps) {
  const [parser] = useState(() => new MarkdownBlocks())
  const options = useMemo(
    () => ({
      projectId,
      workspacePath,
      baseDir,
      onOpenWorkspaceFile,
      onOpenInBrowser,
      renderImage,
      imageRevision,
    }),
    [projectId, workspacePath, baseDir, onOpenWorkspaceFile, onOpenInBrowser, renderImage, imageRevision],
  )
  return (
    <ImageLoaderProvider>
      <MarkdownContext value={options}>
        <div className={classes('markdown-content', className)}>
          {parser.parse(text).map((blocks, at) => (
            <MarkdownSection key={at} blocks={blocks} />
          ))}
        </div>
      </MarkdownContext>
    </ImageLoaderProvider>
  )
})

const MarkdownSection = memo(function MarkdownSection({ blocks }: { blocks: Blocks }) {
  return (
    <div className="markdown-section" data-source-lengths={sourceLengths(blocks).join(' ')}>
      {blocks.map((block, at) => (
        <MarkdownBlock key={at} token={block} />
      ))}
    </div>
  )
})

const DRAWN_AS_ELEMENTS = new Set(['paragraph', 'heading', 'blockquote', 'list', 'table', 'code', 'hr'])

/**
 * How much of the source each of a section's elements stands for, with what follows it and has none. A section without
 * elements, such as one of raw HTML, has one length for all of its text.
 */
function sourceLengths(blocks: Blocks): number[] {
  const lengths: number[] = []
  let before = 0
  for (const { type, raw } of blocks) {
    if (DRAWN_AS_ELEMENTS.has(type)) lengths.push(raw.length + (lengths.length === 0 ? before : 0))
    else if (lengths.length > 0) lengths[lengths.length - 1]! += raw.length
    else before += raw.length
  }
  return lengths.length > 0 ? lengths : [before]
}
