import { set } from '#platform/page/index.ts'
import { storedPrompt } from '../../cloud/sync/turn-events.ts'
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

/**
 * A transcript that was loaded again, with the shown messages wherever they tell the same. The cloud knows them by other
 * ids and remembers less of them; rows that were made anew would close what the person has opened.
 */
export function keepShown(loaded: readonly AppMessage[], shown: readonly AppMessage[]): readonly AppMessage[] {
  const byId = new Map(shown.map((message) => [message.id, message]))
  const loadedIds = new Set(loaded.map(({ id }) => id))
  const byText = Map.groupBy(shown, (message, index) => (loadedIds.has(message.id) ? null : keyOf(message, index)))
  return loaded.map((message, index) => {
    const known = byId.get(message.id) ?? byText.get(keyOf(message, index))?.shift()
    return known ? keep(known, message) : message
  })
}

/** Messages without a word are told apart by their place. */
const keyOf = (message: AppMessage, index: number) => `${message.role} ${wordsOf(message) || `#${index}`}`

/** As far as the cloud remembers them. */
const wordsOf = ({ role, text }: AppMessage) => (role === 'user' ? storedPrompt(text) : text).trim()

function keep(known: AppMessage, loaded: AppMessage): AppMessage {
  const isSettled = !known.streaming && !loaded.streaming && wordsOf(known) === wordsOf(loaded)
  if (isSettled && !known.isPartial && known.activity.length >= loaded.activity.length) return known
  return {
    ...loaded,
    id: known.id,
    activity: loaded.activity.map((row, index) => {
      const shownRow = known.activity[index]
      return shownRow?.kind === row.kind ? set(row, { id: shownRow.id }) : row
    }),
    durationMs: loaded.durationMs ?? known.durationMs,
    model: loaded.model ?? known.model,
    stats: loaded.stats ?? known.stats,
  }
}
