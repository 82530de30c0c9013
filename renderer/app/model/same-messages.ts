import type { AppMessage } from './transcript.ts'

/**
 * Whether two transcripts look the same, so that one that was loaded again needn't replace the one that is shown. Of
 * the activity only the last item is compared: nothing before it changes any more.
 */
export function sameMessageList(a: readonly AppMessage[], b: readonly AppMessage[]): boolean {
  return a === b || (a.length === b.length && a.every((message, index) => sameMessage(message, b[index]!)))
}

function sameMessage(a: AppMessage, b: AppMessage): boolean {
  if (a === b) return true
  const [aLast, bLast] = [a.activity.at(-1), b.activity.at(-1)]
  return (
    a.id === b.id &&
    a.role === b.role &&
    a.text === b.text &&
    a.errorText === b.errorText &&
    a.streaming === b.streaming &&
    a.isPartial === b.isPartial &&
    a.stats?.tokPerSec === b.stats?.tokPerSec &&
    a.stats?.ttftMs === b.stats?.ttftMs &&
    a.attachments?.length === b.attachments?.length &&
    a.activity.length === b.activity.length &&
    aLast?.kind === bLast?.kind &&
    Boolean(aLast?.running) === Boolean(bLast?.running) &&
    (aLast?.text ?? '') === (bLast?.text ?? '') &&
    (aLast?.output ?? '') === (bLast?.output ?? '')
  )
}
