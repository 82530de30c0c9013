import { type ComponentChildren, cloneElement, type VNode } from 'preact'
import { eastAsian, type MarkdownNode, type MarkdownViews, markdownViews, schemeOf } from '#platform/page/index.ts'
import { CodeText } from '../../../ui/code/code-text.tsx'
import { CopyButton } from '../../../ui/primitives/copy-button.tsx'
import { linkedFile } from './linked-file.ts'

const plainViews = markdownViews()

/** How messages draw what they hold, where plain elements wouldn't do. */
export const messageViews: MarkdownViews = {
  ...plainViews,
  // Bullets and columns stand on the side where the words begin. What has no such parts needs no more than its style.
  List: (list, draw) => cloneElement(plainViews.List(list, draw) as VNode, { dir: 'auto' }),
  Blockquote: (quote, draw) => cloneElement(plainViews.Blockquote(quote, draw) as VNode, { dir: 'auto' }),
  // Beside Hebrew, the dot of `.gitignore` would stand behind it.
  InlineCode: ({ value }) => <code dir="ltr">{value}</code>,
  CodeBlock: ({ value, language }) => (
    <pre>
      <code>
        <CodeText code={value} language={language} />
      </code>
    </pre>
  ),
  Table: ({ header, rows }, draw) => (
    <div class="vx-markdown-table-wrap" dir="auto">
      <table>
        <thead>
          <tr>{draw(header)}</tr>
        </thead>
        <tbody>
          {rows.map((row) => (
            <tr>{draw(row)}</tr>
          ))}
        </tbody>
      </table>
    </div>
  ),
  TableCell: (cell, draw) => {
    const Tag = cell.header ? 'th' : 'td'
    const density = tableCellDensity(cell)
    return (
      <Tag
        class={density === 'normal' || cell.header ? undefined : `vx-md-td-${density}`}
        style={cell.align === 'None' ? undefined : { textAlign: cell.align.toLowerCase() }}
      >
        {draw(cell.children)}
      </Tag>
    )
  },
  Link: (link, draw) => (
    <MessageLink url={link.url} title={link.title} text={plainText(link)}>
      {draw(link.children)}
    </MessageLink>
  ),
  // To load a picture would tell its server that the reply is being read.
  Image: ({ url, alt, title }) => (
    <MessageLink url={url} title={title} text={alt}>
      {alt || url}
    </MessageLink>
  ),
}

/** The same, with a button on each block of code that copies it. */
export const withCopyButtons = (views: MarkdownViews): MarkdownViews => ({
  ...views,
  CodeBlock: (block, draw) => (
    <div class="vx-md-code">
      {views.CodeBlock(block, draw)}
      <div class="vx-md-code-copy">
        <CopyButton copyValue={block.value} size="2xs" uniform ariaLabel="Copy code" />
      </div>
    </div>
  ),
})

/** The same, with the matches of a search marked in every text. */
export const withMarks = (views: MarkdownViews, mark: (text: string) => ComponentChildren): MarkdownViews => ({
  ...views,
  Text: ({ value }) => mark(value),
  InlineCode: ({ value }) => <code dir="ltr">{mark(value)}</code>,
  CodeBlock: ({ value }) => (
    <pre>
      <code>{mark(value)}</code>
    </pre>
  ),
})

interface MessageLinkProps {
  readonly url: string
  readonly title: string | null
  readonly text: string
  readonly children: ComponentChildren
}

/**
 * A page opens beside the program, a file at the right of the chat: the page as a whole listens for that. With an `href`, the
 * browser would look for it on the web.
 */
const MessageLink = ({ url, title, text, children }: MessageLinkProps) => {
  const file = linkedFile(url)
  if (file) {
    return (
      // biome-ignore lint/a11y/useValidAnchor: see above
      <a role="link" tabIndex={0} data-file={file} title={title ?? url}>
        {children}
      </a>
    )
  }
  if (!schemeOf(url)) return <>{children}</> // a place in the text
  const link = (
    <a href={url} title={title ? `${title}\n${url}` : url} target="_blank" rel="noreferrer">
      {children}
    </a>
  )
  const host = hostBehind(url, text)
  return host ? [link, <span class="vx-md-host"> ({host})</span>] : link
}

/** The site that a link leads to, when its text names another one; empty otherwise. */
function hostBehind(url: string, text: string): string {
  const named = /(?:https?:\/\/|www\.)[^\s/?#]+/i.exec(text)?.[0]
  if (!named) return ''
  const hostOf = (address: string) => URL.parse(address)?.hostname.replace(/^www\./, '') ?? ''
  const host = hostOf(url)
  // What stands before an @ is a name at the site, however much it looks like one.
  const isTold = !named.includes('@') && host === hostOf(/^www/i.test(named) ? `https://${named}` : named)
  return isTold ? '' : host
}

/** Short words stay on one line, sentences get room. Chinese and Japanese ones are shorter and have no blanks. */
export function tableCellDensity(cell: MarkdownNode<'TableCell'>): 'compact' | 'prose' | 'normal' {
  const text = plainText(cell).trim()
  if (text && text.length <= 18) return 'compact'
  return eastAsian.test(text) || (text.length >= 32 && /\s/.test(text)) ? 'prose' : 'normal'
}

function plainText(node: MarkdownNode): string {
  if ('value' in node) return node.value
  if ('alt' in node) return node.alt
  return 'children' in node ? node.children.map(plainText).join('') : ' '
}
