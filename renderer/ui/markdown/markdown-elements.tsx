import type { MarkedToken, Token } from 'marked'
import { memo } from 'react'
import { t } from '../../i18n/translate.ts'
import { MarkdownCodeBlock } from './markdown-code-block.tsx'
import { MarkdownImage } from './markdown-image.tsx'
import { MarkdownLink } from './markdown-link.tsx'
import './texts.ts'

/** One block, written in the direction of its own first letter; re-rendered only when its token changes. */
export const MarkdownBlock = memo(function MarkdownBlock({ token }: { token: Token }) {
  return <Element token={token as MarkedToken} dir="auto" />
})

function MarkdownTokens({ tokens }: { tokens: readonly Token[] | undefined }) {
  return tokens?.map((token, at) => <Element key={at} token={token as MarkedToken} />)
}

function Element({ token, dir }: { token: MarkedToken; dir?: 'auto' }) {
  switch (token.type) {
    case 'paragraph':
      return (
        <p dir={dir}>
          <MarkdownTokens tokens={token.tokens} />
        </p>
      )
    case 'text':
      return token.tokens ? <MarkdownTokens tokens={token.tokens} /> : decodeEntities(token.text)
    case 'heading': {
      const Heading = `h${token.depth}` as 'h1'
      return (
        <Heading dir={dir}>
          <MarkdownTokens tokens={token.tokens} />
        </Heading>
      )
    }
    case 'strong':
    case 'em':
    case 'del':
    case 'blockquote': {
      const Tag = token.type
      return (
        <Tag dir={dir}>
          <MarkdownTokens tokens={token.tokens} />
        </Tag>
      )
    }
    case 'list': {
      const List = token.ordered ? 'ol' : 'ul'
      return (
        <List dir={dir} start={token.start || undefined}>
          {token.items.map((item, at) => (
            <li key={at} className={item.task ? 'is-task' : undefined}>
              <MarkdownTokens tokens={item.tokens} />
            </li>
          ))}
        </List>
      )
    }
    case 'checkbox':
      return (
        <input
          type="checkbox"
          checked={token.checked}
          disabled
          aria-label={t(token.checked ? 'markdown.taskDone' : 'markdown.taskOpen')}
        />
      )
    case 'table':
      return (
        // The keyboard scrolls a wide table once it has the focus.
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
        <div dir={dir} className="markdown-table" role="group" aria-label={t('markdown.table')} tabIndex={0}>
          <table>
            <thead>
              <tr>
                {token.header.map((cell, at) => (
                  <th key={at} align={cell.align ?? undefined}>
                    <MarkdownTokens tokens={cell.tokens} />
                  </th>
                ))}
              </tr>
            </thead>
            <tbody>
              {token.rows.map((row, at) => (
                <tr key={at}>
                  {row.map((cell, column) => (
                    <td key={column} align={cell.align ?? undefined}>
                      <MarkdownTokens tokens={cell.tokens} />
                    </td>
                  ))}
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      )
    case 'code':
      return <MarkdownCodeBlock text={token.text} language={token.lang?.match(/^\S+/)?.[0]} />
    case 'codespan':
      return <code>{token.text}</code>
    case 'link':
      return (
        <MarkdownLink href={decodeEntities(token.href)} text={plainText(token)}>
          <MarkdownTokens tokens={token.tokens} />
        </MarkdownLink>
      )
    case 'image':
      return (
        <MarkdownImage
          source={decodeEntities(token.href)}
          alt={decodeEntities(token.text)}
          title={token.title ? decodeEntities(token.title) : undefined}
        />
      )
    case 'hr':
      return <hr />
    case 'br':
      return <br />
    case 'html': // raw HTML is shown as text
    case 'escape':
      return token.text
    case 'space':
    case 'def':
    case 'list_item': // drawn by its list
      return null
  }
}

/** The text of a token without its marks, for the clipboard. */
function plainText(token: Token): string {
  const { tokens, text = '' } = token as { tokens?: Token[]; text?: string }
  return tokens?.length ? tokens.map(plainText).join('') : decodeEntities(text)
}

const decoder = document.createElement('textarea')

/** A `textarea` decodes entities without parsing any markup. */
function decodeEntities(text: string): string {
  return text.replace(/&(?:#\d+|#x[\da-f]+|[a-z][a-z\d]*);/gi, (entity) => {
    decoder.innerHTML = entity
    return decoder.value
  })
}
