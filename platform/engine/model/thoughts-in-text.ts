const opening = '<think>'
const closing = '</think>'

export interface Said {
  readonly thought: string
  readonly text: string
}

/** Some servers leave a model's thoughts at the beginning of the text, between tags, which may come in pieces. */
export function separateThoughts() {
  let state: 'unknown' | 'thinking' | 'speaking' = 'unknown'
  let held = ''

  /** What was held is given out, but for what may yet turn out to be a tag. */
  function release(isLast: boolean): Said {
    if (state === 'unknown') {
      const start = held.trimStart()
      if (!isLast && opening.startsWith(start.slice(0, opening.length)) && start.length < opening.length) return nothing
      state = start.startsWith(opening) ? 'thinking' : 'speaking'
      if (state === 'thinking') held = start.slice(opening.length).trimStart()
    }
    const end = state === 'thinking' ? held.indexOf(closing) : -1
    if (end >= 0) {
      const said = { thought: held.slice(0, end), text: held.slice(end + closing.length).trimStart() }
      held = ''
      state = 'speaking'
      return said
    }
    const kept = state === 'thinking' && !isLast ? beginningOf(closing, held) : 0
    const given = held.slice(0, held.length - kept)
    held = held.slice(given.length)
    return state === 'thinking' ? { thought: given, text: '' } : { thought: '', text: given }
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
