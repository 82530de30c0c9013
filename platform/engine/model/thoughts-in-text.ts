const opening = '<think>'
const closing = '</think>'

export interface Said {
  readonly thought: string
  readonly text: string
}

/** Some servers leave a model's thoughts at the beginning of the text, between tags, which may come in pieces. */
export function separateThoughts() {
  let state: 'unknown' | 'thinking' | 'thought' | 'speaking' = 'unknown'
  let held = ''

  /** What was held is given out, but for what may yet turn out to be a tag. */
  function release(isLast: boolean): Said {
    if (state === 'unknown') {
      const start = held.trimStart()
      if (!isLast && start.length < opening.length && opening.startsWith(start)) return nothing
      state = start.startsWith(opening) ? 'thinking' : 'speaking'
      if (state === 'thinking') held = start.slice(opening.length).trimStart()
    }
    if (state === 'thinking') {
      const end = held.indexOf(closing)
      if (end < 0) return { thought: take(held.length - (isLast ? 0 : beginningOf(closing, held))), text: '' }
      const thought = take(end)
      take(closing.length)
      state = 'thought'
      return { thought, text: release(isLast).text }
    }
    if (state === 'thought') held = held.trimStart()
    if (held) state = 'speaking'
    return { thought: '', text: take(held.length) }
  }

  function take(length: number): string {
    const text = held.slice(0, length)
    held = held.slice(length)
    return text
  }

  return {
    take(text: string): Said {
      held += text
      return release(false)
    },
    end: () => release(true),
  }
}

const nothing: Said = { thought: '', text: '' }

/** How many characters at the end of a text could be the beginning of a tag. */
function beginningOf(tag: string, text: string): number {
  let length = Math.min(tag.length - 1, text.length)
  while (!text.endsWith(tag.slice(0, length))) length--
  return length
}
