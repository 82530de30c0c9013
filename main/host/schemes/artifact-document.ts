/**
 * Turns what an agent wrote into a standalone document for a frame. A worker gets these functions as text, so they use
 * nothing but their parameters and each other.
 *
 * What they take out of a document could do no harm, because its policy forbids all of it. But it would leave holes in
 * the page, or shut out what the policy allows.
 */

export type ArtifactKind = 'html' | 'svg' | 'mermaid' | 'markdown' | 'code'

export interface ArtifactSource {
  kind: ArtifactKind
  title: string
  rawSource: string
  /** The policy that the document carries in itself. */
  cspMeta: string
}

/** Ready elements for the heads of documents, and the colours of diagrams. */
export interface ArtifactFrame {
  /** Makes sure that no script finds the bridge. */
  lockScript: string
  /** For a document with styles of its own: quiet edges. */
  backdrop: string
  baseStyle: string
  /** The base style in a body that scrolls by itself. */
  chromeStyle: string
  colors: { surface2: string; hairlineStrong: string; inkPrimary: string; inkMuted: string }
}

export function rewritePayload({ kind, title, rawSource, cspMeta }: ArtifactSource, frame: ArtifactFrame): string {
  const { lockScript, backdrop, baseStyle, chromeStyle, colors } = frame
  const meta = `<meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${escapeHtml(cspMeta)}">`
  const titleElement = `<title>${escapeHtml(title || 'Artifact Preview')}</title>`
  const documentOf = (head: string, body: string) =>
    `<!doctype html><html><head>${meta}${head}</head><body>${body}</body></html>`
  const framed = (body: string) => documentOf(titleElement + chromeStyle + lockScript, body)

  if (kind === 'svg') return framed(removeEvery('script', stripDangerousConstructs(rawSource)))
  if (kind === 'mermaid') return framed(renderOfflineMermaidSvg(rawSource, colors))
  if (kind === 'markdown' || kind === 'code') return framed(`<pre><code>${escapeHtml(rawSource)}</code></pre>`)

  const html = stripDangerousConstructs(rawSource)
  const ownHead = meta + backdrop + lockScript
  const headTag = /<head(?:\s[^<>]*)?>/i
  const htmlTag = /<html(?:\s[^<>]*)?>/i
  if (headTag.test(html)) return html.replace(headTag, (tag) => tag + ownHead)
  if (htmlTag.test(html)) return html.replace(htmlTag, (tag) => `${tag}<head>${ownHead}</head>`)
  return documentOf(lockScript + titleElement + baseStyle, html)
}

export function escapeHtml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')
}

export function stripDangerousConstructs(html: string): string {
  const withoutFrames = removeEvery('object|embed|applet|iframe|frame|frameset', removeOwnPolicy(html))
  const withoutScripts = removeElements('script', withoutFrames, (tag) => pointsOutside('src', tag))
  return removeTags('link', withoutScripts, (tag) => pointsOutside('href', tag))
}

/** Takes out the document's own policy and base address, which would stand beside the ones it gets. */
export function removeOwnPolicy(html: string): string {
  const isPolicy = (tag: string) => /\shttp-equiv\s*=[\s"']*content-security-policy/i.test(tag)
  return removeTags('base', removeTags('meta', html, isPolicy))
}

/** Whether an attribute names something on another server, in the program or on this machine. */
export function pointsOutside(attribute: 'src' | 'href', tag: string): boolean {
  return new RegExp(`\\s${attribute}\\s*=[\\s"']*(?:https?:|//|vantrel:|file:)`, 'i').test(tag)
}

/** Removes elements, and the tags of those that never end. */
function removeEvery(names: string, html: string): string {
  return removeTags(names, removeElements(names, html))
}

/** Removes elements of some names ("frame|iframe"), each up to the next closing tag of any of them. */
export function removeElements(names: string, html: string, isUnwanted = (_tag: string) => true): string {
  let kept = ''
  let keptUpTo = 0
  let element: { start: number; isUnwanted: boolean } | undefined
  for (const { 0: tag, 1: slash, index } of html.matchAll(new RegExp(`<(/?)(?:${names})(?![\\w-])[^<>]*>?`, 'gi'))) {
    if (!slash) {
      element ??= { start: index, isUnwanted: isUnwanted(tag) }
      continue
    }
    if (element?.isUnwanted) {
      kept += html.slice(keptUpTo, element.start)
      keptUpTo = index + tag.length
    }
    element = undefined
  }
  return kept + html.slice(keptUpTo)
}

/** Removes opening tags of some names and leaves what follows them. */
function removeTags(names: string, html: string, isUnwanted = (_tag: string) => true): string {
  const tags = new RegExp(`<(?:${names})(?![\\w-])[^<>]*>`, 'gi')
  return html.replace(tags, (tag) => (isUnwanted(tag) ? '' : tag))
}

/** Draws a flowchart without its layout: the nodes below one another, in the order in which they are named. */
export function renderOfflineMermaidSvg(source: string, colors: ArtifactFrame['colors']): string {
  const { surface2, hairlineStrong, inkPrimary, inkMuted } = colors
  const lines = source.split(/\r?\n/).map((line) => line.trim())
  const [header = 'flowchart TD', ...statements] = lines.filter((line) => line && !line.startsWith('%%'))

  const id = '([\\w.]+(?:-[\\w.]+)*)'
  const label = '(?:\\s*\\["?([^\\]"]*)"?\\])?'
  const edge = new RegExp(`^${id}${label}\\s*--+>?\\s*(?:\\|[^|]*\\|\\s*)?${id}${label}`)
  const nodes = new Map<string, { label: string; top: number }>()
  const addNode = (name: string, label = name) => {
    const node = nodes.get(name) ?? { label, top: 24 + 74 * nodes.size }
    nodes.set(name, node)
    return node
  }
  const edges = statements.flatMap((statement) => {
    const [, from, fromLabel, to, toLabel] = edge.exec(statement) ?? []
    return from && to ? [{ from: addNode(from, fromLabel), to: addNode(to, toLabel) }] : []
  })
  if (nodes.size === 0) addNode('diagram', header)

  const height = Math.max(160, nodes.size * 74 + 40)
  const arrow =
    `<defs><marker id="vx-arrow" viewBox="0 0 10 10" refX="8" refY="5" markerWidth="6" markerHeight="6" ` +
    `orient="auto-start-reverse"><path d="M 0 0 L 10 5 L 0 10 z" fill="${inkMuted}"/></marker></defs>`
  const drawnEdges = edges.map(
    ({ from, to }) =>
      `<line x1="320" y1="${from.top + 44}" x2="320" y2="${to.top}" stroke="${inkMuted}" stroke-width="1.25" ` +
      `marker-end="url(#vx-arrow)"/>`,
  )
  const drawnNodes = [...nodes].map(
    ([name, { label, top }]) =>
      `<g class="vx-mmd-node" data-node-id="${escapeHtml(name)}">` +
      `<rect x="170" y="${top}" width="300" height="44" rx="8" fill="${surface2}" stroke="${hairlineStrong}"/>` +
      `<text x="320" y="${top + 27}" text-anchor="middle" fill="${inkPrimary}" font-size="13" ` +
      `font-family="ui-monospace, SFMono-Regular, Menlo, monospace">${escapeHtml(label)}</text></g>`,
  )
  return (
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 ${height}" width="100%" height="${height}" role="img" ` +
    `aria-label="Mermaid diagram">${arrow}${drawnEdges.join('')}${drawnNodes.join('')}</svg>`
  )
}

/** All of the above for a worker, which calls `rewritePayload`. */
export const artifactFunctions = [
  rewritePayload,
  escapeHtml,
  stripDangerousConstructs,
  removeOwnPolicy,
  pointsOutside,
  removeEvery,
  removeElements,
  removeTags,
  renderOfflineMermaidSvg,
].join('\n')
