import { subscription } from '#platform/page/index.ts'

/** A passage of a reply. */
export interface Citation {
  readonly messageId: string
  readonly text: string
}

const listeners = new Set<(citation: Citation) => void>()

/** Hands a passage to the composer on the page. */
export function publishCitation(citation: Citation): void {
  for (const listen of listeners) listen(citation)
}

export const citations = subscription<Citation>('vx-composer/Citations', (emit) => {
  listeners.add(emit)
  return () => listeners.delete(emit)
})
