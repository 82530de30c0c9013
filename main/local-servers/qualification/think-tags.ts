export interface StrippedThinking {
  /** Every block of thinking is closed, and nothing is closed that wasn't open. */
  readonly balanced: boolean
  /** What the model says. */
  readonly visibleContent: string
}

const [opening, closing] = ['<think>', '</think>']

/** Takes the thinking out of an answer. */
export function stripThinkTags(text: string): StrippedThinking {
  let visible = ''
  let position = 0
  for (;;) {
    const start = text.indexOf(opening, position)
    const end = text.indexOf(closing, position)
    if (end >= 0 && (start < 0 || end < start)) return { balanced: false, visibleContent: text }
    if (start < 0) return { balanced: true, visibleContent: (visible + text.slice(position)).trim() }
    visible += text.slice(position, start)
    const next = text.indexOf(opening, start + opening.length)
    if (end < 0 || (next >= 0 && next < end)) return { balanced: false, visibleContent: visible }
    position = end + closing.length
  }
}
