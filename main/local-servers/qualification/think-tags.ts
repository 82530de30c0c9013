export interface StrippedThinking {
  /** Every block of thinking is closed, and nothing is closed that wasn't open. */
  readonly balanced: boolean
  readonly sawThinkBlock: boolean
  /** What the model says. */
  readonly visibleContent: string
}

const [opening, closing] = ['<think>', '</think>']

/** Takes the thinking out of an answer. */
export function stripThinkTags(text: string): StrippedThinking {
  let visible = ''
  let position = 0
  let sawThinkBlock = false
  for (;;) {
    const start = text.indexOf(opening, position)
    const strayEnd = text.indexOf(closing, position)
    if (strayEnd >= 0 && (start < 0 || strayEnd < start)) {
      return { balanced: false, sawThinkBlock, visibleContent: text }
    }
    if (start < 0) return { balanced: true, sawThinkBlock, visibleContent: (visible + text.slice(position)).trim() }
    visible += text.slice(position, start)
    sawThinkBlock = true
    const next = text.indexOf(opening, start + opening.length)
    if (strayEnd < 0 || (next >= 0 && next < strayEnd)) {
      return { balanced: false, sawThinkBlock, visibleContent: visible }
    }
    position = strayEnd + closing.length
  }
}
