import { useCallback } from 'react'
import { MarkdownContent } from '../../../ui/markdown/markdown-content.tsx'
import { MissingSkillFile, SkillMedia, type SkillFolder } from './skill-media.tsx'
import { resolveSkillPath } from './skill-paths.ts'

interface SkillMarkdownProps {
  folder: SkillFolder
  /** The document's own folder inside the Skill, empty for its root. */
  base: string
  text: string
}

/** A document of a Skill, whose pictures come from the Skill alone. */
export function SkillMarkdown({ folder, base, text }: SkillMarkdownProps) {
  const renderImage = useCallback(
    (source: string, alt: string) => {
      const path = resolveSkillPath(base, source)
      if (path === undefined) return <MissingSkillFile text={alt || source} title={source} />
      return <SkillMedia folder={folder} path={path} alt={alt} />
    },
    [folder, base],
  )
  return <MarkdownContent text={text} renderImage={renderImage} />
}
