import type { ComponentChildren } from 'preact'

export interface FindOptions {
  readonly query: string
  readonly caseSensitive?: boolean
  /** The match that is looked at, counted through the whole message. */
  readonly activeIndex?: number | null
}

/** Marks what a person looks for. One message has one marker, which counts the matches of all its texts. */
export function findMarker({ query, caseSensitive = false, activeIndex }: FindOptions) {
  const wanted = new RegExp(query.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'), caseSensitive ? 'g' : 'gi')
  let found = 0
  return (text: string): ComponentChildren => {
    const pieces: ComponentChildren[] = []
    let end = 0
    for (const { 0: match, index } of text.matchAll(wanted)) {
      const isActive = found === activeIndex
      pieces.push(
        text.slice(end, index),
        <mark
          class="vx-find-mark"
          data-find-mark="true"
          data-find-active={isActive ? 'true' : undefined}
          data-testid={isActive ? 'thread-find-active-mark' : 'thread-find-mark'}
        >
          {match}
        </mark>,
      )
      found++
      end = index + match.length
    }
    return [...pieces, text.slice(end)]
  }
}
