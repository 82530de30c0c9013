/*
 * Builds the elements of a chip by hand and wraps them in a ProseMirror node view. The chip's text
 * and attributes come from the document node; its sign depends on the node's type and kind. The
 * remove button changes the document through a transaction and leaves the elements to the editor.
 */
import type { Node } from 'prosemirror-model'
import type { EditorView, NodeView } from 'prosemirror-view'
import { iconStrokeWidth } from '../../../ui/icons/icon.tsx'
import { type IconName, iconPaths } from '../../../ui/icons/icon-paths.ts'
import { chipElementAttrs, chipTextForm } from './chips.ts'

/** How a chip looks in the editor: a sign, its name and a button that takes it out. */
export function inlineChipNodeView(node: Node, view: EditorView, getPosition: () => number | undefined): NodeView {
  const text = chipTextForm(node)
  const remove = element('button', {
    type: 'button',
    class: 'vx-inline-chip-remove',
    'aria-label': `Remove ${text}`,
    tabindex: '-1',
  })
  remove.textContent = '×'
  // The editor keeps its selection.
  remove.onmousedown = (event) => event.preventDefault()
  remove.onclick = () => {
    // Edits before the chip move it, so its position is asked for at the click. It is undefined
    // once the node has left the document.
    const position = getPosition()
    if (position === undefined) return
    view.dispatch(view.state.tr.delete(position, position + node.nodeSize))
    view.focus()
  }

  const label = element('span', { class: 'vx-inline-chip-label' })
  label.textContent = text.replace(/^[@/#]/, '')
  const dom = element('span', chipElementAttrs(node))
  dom.append(glyphOf(node), label, remove)
  return {
    dom,
    // Events on the button are kept from the editor; those on the rest of the chip still reach it.
    stopEvent: ({ target }) => target instanceof Element && remove.contains(target),
    // These elements are not editable text, so the editor must not read changes in them back into
    // the document.
    ignoreMutation: () => true,
  }
}

function glyphOf({ type, attrs }: Node): HTMLElement {
  // The button's label already names the chip with its sign, so screen readers skip the glyph.
  const glyph = element('span', { class: 'vx-inline-chip-glyph', 'aria-hidden': 'true' })
  if (type.name === 'toolChip') glyph.append(drawIcon('command'))
  else if (type.name === 'contextChip')
    glyph.append(drawIcon(attrs.chipKind === 'url' ? 'arrow-up-right' : 'paperclip'))
  else glyph.textContent = type.name === 'skillChip' ? '/' : attrs.chipKind === 'pr' ? '#' : '@'
  return glyph
}

const SVG = 'http://www.w3.org/2000/svg'

/** The kit's icons, for an editor that draws its own elements. */
function drawIcon(name: IconName): SVGElement {
  // SVG elements need their namespace: made with `createElement` they would be unknown HTML
  // elements and draw nothing.
  const icon = document.createElementNS(SVG, 'svg')
  const attributes = { viewBox: '0 0 24 24', width: 14, height: 14, fill: 'none', stroke: 'currentColor' }
  const line = { 'stroke-width': iconStrokeWidth, 'stroke-linecap': 'round', 'stroke-linejoin': 'round' }
  for (const [attribute, value] of Object.entries({ ...attributes, ...line }))
    icon.setAttribute(attribute, String(value))
  for (const data of iconPaths[name]) {
    const path = icon.appendChild(document.createElementNS(SVG, 'path'))
    path.setAttribute('d', data)
  }
  return icon
}

function element(tag: string, attributes: Readonly<Record<string, string>>): HTMLElement {
  const made = document.createElement(tag)
  for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, value)
  return made
}
