import type { Citation } from './citation-channel.ts'

/** What a person has selected in a reply. */
export interface AssistantSelection extends Citation {
  /** Where the toolbar stands, in pixels from the corner of its container. */
  readonly top: number
  readonly left: number
}

export const maxCitationChars = 2000

/** Half of the toolbar, and a little room. */
const LEAST_LEFT_PX = 80
const LEAST_RIGHT_PX = 90
const ABOVE_TEXT_PX = 40
const LEAST_TOP_PX = 8

/** Null when nothing is selected in the container, or not in one reply alone. */
export function readAssistantSelection(container: Element): AssistantSelection | null {
  const selection = getSelection()
  const text = selection?.toString().trim()
  if (!selection || !text) return null
  const range = selection.getRangeAt(0)
  const source = findCitationSource(range.startContainer)
  if (!source || source !== findCitationSource(range.endContainer) || !container.contains(source)) return null

  const selected = range.getBoundingClientRect()
  const around = container.getBoundingClientRect()
  const middle = Math.round(selected.left - around.left + selected.width / 2)
  return {
    messageId: source.dataset.assistantCitationSource ?? '',
    text,
    top: Math.max(LEAST_TOP_PX, Math.round(selected.top - around.top - ABOVE_TEXT_PX)),
    left: Math.max(LEAST_LEFT_PX, Math.min(middle, around.width - LEAST_RIGHT_PX)),
  }
}

const findCitationSource = (node: Node): HTMLElement | null => {
  const element = node instanceof Element ? node : node.parentElement
  return element?.closest<HTMLElement>('[data-assistant-citation-source]') ?? null
}
