interface Selected {
  readonly anchorNode: Node
  readonly anchorOffset: number
  readonly focusNode: Node
  readonly focusOffset: number
}

/**
 * A text that grows is written anew with each word, and what somebody has selected in it would be lost, also where they
 * have only begun with it. Here it is selected again. `onSelected` hears of each new selection. The browser tells of that a
 * little later; `look` finds it at once.
 */
export function keepSelection(element: HTMLElement, onSelected: () => void) {
  let selected: Selected | null = null
  const look = () => {
    const before = selected
    selected = selectedIn(element)
    if (selected && !isEmpty(selected) && !(before && isSame(selected, before))) onSelected()
  }
  const texts = new MutationObserver((changes) => {
    if (!selected) return
    const { anchorNode, anchorOffset, focusNode, focusOffset } = selected
    const written = new Set(changes.map(({ target }) => target))
    // In a text that is written anew, the browser moves both ends to the beginning. Elsewhere the person has put them.
    const moved = {
      ...selected,
      anchorOffset: written.has(anchorNode) ? 0 : anchorOffset,
      focusOffset: written.has(focusNode) ? 0 : focusOffset,
    }
    const selection = getSelection()
    if (selection && isSame(moved, selection) && isLongEnough(selected))
      selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset)
  })
  texts.observe(element, { characterData: true, subtree: true })
  document.addEventListener('selectionchange', look)
  return {
    look,
    detach() {
      texts.disconnect()
      document.removeEventListener('selectionchange', look)
    },
  }
}

function selectedIn(element: HTMLElement): Selected | null {
  const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = getSelection() ?? {}
  if (!anchorNode || !focusNode || !element.contains(anchorNode)) return null
  return { anchorNode, anchorOffset, focusNode, focusOffset }
}

const isEmpty = ({ anchorNode, anchorOffset, focusNode, focusOffset }: Selected) =>
  anchorNode === focusNode && anchorOffset === focusOffset

const isSame = (a: Selected, b: Pick<Selection, keyof Selected>) =>
  a.anchorNode === b.anchorNode &&
  a.anchorOffset === b.anchorOffset &&
  a.focusNode === b.focusNode &&
  a.focusOffset === b.focusOffset

const isLongEnough = ({ anchorNode, anchorOffset, focusNode, focusOffset }: Selected) =>
  anchorOffset <= lengthOf(anchorNode) && focusOffset <= lengthOf(focusNode)

const lengthOf = (node: Node) => (node instanceof Text ? node.length : node.childNodes.length)
