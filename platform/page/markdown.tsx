/*
 * Turns parsed nodes into Preact elements by looking up a view under each node's tag. Views draw
 * their children through the `draw` they are handed, which carries the same set of views, so a
 * replaced view also applies deep inside lists and tables. Addresses are set as they come;
 * checking their scheme is the work of `parseMarkdown`.
 */
import type { ComponentChildren, VNode } from 'preact'
import type { MarkdownDocument, MarkdownNode, MarkdownNodes, MarkdownRow } from './parse-markdown.ts'

/** How each kind of node is drawn; `draw` draws child nodes with the same views. */
export type MarkdownViews = {
  /**
   * Mapped over all tags, so a new kind of node does not compile until `markdownViews` has a view
   * for it.
   */
  readonly [Tag in keyof MarkdownNodes]: (node: MarkdownNode<Tag>, draw: DrawMarkdown) => ComponentChildren
}
export type DrawMarkdown = (nodes: MarkdownDocument) => ComponentChildren

/** Views of islands by name; an island without one draws nothing. */
export type IslandViews = Readonly<Record<string, (attributes: Readonly<Record<string, string>>) => VNode>>

/** Draws nodes of a parsed text. Nothing in them is ever read as HTML. */
export function drawMarkdown(nodes: MarkdownDocument, views: MarkdownViews): ComponentChildren {
  const draw: DrawMarkdown = (children) => drawMarkdown(children, views)
  // The compiler cannot link a node's tag to its view's parameter, hence the cast; it holds
  // because the tag itself is the key.
  return nodes.map((node) =>
    (views[node._tag] as (node: MarkdownNode, draw: DrawMarkdown) => ComponentChildren)(node, draw),
  )
}

/** A plain element for each kind of node. Replace single views with `{ ...markdownViews(), Table: … }`. */
export const markdownViews = (islands: IslandViews = {}): MarkdownViews => ({
  Heading: ({ level, children }, draw) => {
    const Tag = `h${level}` as 'h1'
    return <Tag>{draw(children)}</Tag>
  },
  Paragraph: ({ children }, draw) => <p>{draw(children)}</p>,
  CodeBlock: ({ value }) => (
    <pre>
      <code>{value}</code>
    </pre>
  ),
  // A list from 1 omits the attribute, while one from 3 gives `<ol start="3">`.
  List: ({ ordered, start, children }, draw) =>
    ordered ? <ol start={start === 1 ? undefined : start}>{draw(children)}</ol> : <ul>{draw(children)}</ul>,
  // Null means no task and draws no box; false is an open task and does.
  ListItem: ({ checked, children }, draw) => (
    <li>
      {checked !== null && (
        <input type="checkbox" checked={checked} disabled aria-label={checked ? 'Done' : 'Not done'} />
      )}
      {draw(children)}
    </li>
  ),
  Blockquote: ({ children }, draw) => <blockquote>{draw(children)}</blockquote>,
  ThematicBreak: () => <hr />,
  Table: ({ header, rows }, draw) => (
    <table>
      <thead>{drawRow(header, draw)}</thead>
      <tbody>{rows.map((row) => drawRow(row, draw))}</tbody>
    </table>
  ),
  TableCell: ({ header, align, children }, draw) => {
    const Tag = header ? 'th' : 'td'
    return <Tag style={align === 'None' ? undefined : { textAlign: align.toLowerCase() }}>{draw(children)}</Tag>
  },
  // The name comes from the text, so `::constructor{}` must not find what every object inherits.
  Island: ({ name, attributes }) => (Object.hasOwn(islands, name) ? islands[name]!(attributes) : null),
  Text: ({ value }) => value,
  InlineCode: ({ value }) => <code>{value}</code>,
  HardBreak: () => <br />,
  Emphasis: ({ children }, draw) => <em>{draw(children)}</em>,
  Strong: ({ children }, draw) => <strong>{draw(children)}</strong>,
  Strikethrough: ({ children }, draw) => <del>{draw(children)}</del>,
  Link: ({ url, title, children }, draw) => (
    <a href={url} title={title ?? undefined}>
      {draw(children)}
    </a>
  ),
  Image: ({ url, alt, title }) => <img src={url} alt={alt} title={title ?? undefined} />,
})

/**
 * Cells go through `draw`, so header and body rows both use the `TableCell` view.
 */
const drawRow = (cells: MarkdownRow, draw: DrawMarkdown) => <tr>{draw(cells)}</tr>
