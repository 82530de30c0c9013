import { storedPrompt } from '../../cloud/sync/turn-events.ts'
import type { AppMessage } from './transcript.ts'

/** A prompt with all that was said to it, or what stands before the first prompt. */
type Turn = readonly AppMessage[]

/**
 * A conversation as the cloud has it, with the turns that only this machine has because they were said without the account.
 * Each stands behind the turn that it followed here, or else in front of the next one that both have. Of a turn that both
 * have, the cloud's words count, unless there are more here.
 */
export function joinTranscripts(fromCloud: readonly AppMessage[], here: readonly AppMessage[]): readonly AppMessage[] {
  const [stored, turnsHere] = [turnsOf(fromCloud), turnsOf(here)]
  const same = findSame(turnsHere, stored)
  const whole = new Map<Turn, Turn>()
  const onlyHere = new Map<Turn | null, Turn[]>()
  const next = turnsHere.map((turn) => same.get(turn)).find(Boolean)
  let before = stored[(next ? stored.indexOf(next) : stored.length) - 1] ?? null
  for (const turn of turnsHere) {
    const known = same.get(turn)
    if (known && turn.length > known.length) whole.set(known, turn)
    if (known) before = known
    else onlyHere.set(before, [...(onlyHere.get(before) ?? []), turn])
  }
  return [null, ...stored].flatMap((turn) => [
    ...(turn ? (whole.get(turn) ?? turn) : []),
    ...(onlyHere.get(turn) ?? []).flat(),
  ])
}

function turnsOf(messages: readonly AppMessage[]): readonly Turn[] {
  const turns: AppMessage[][] = []
  for (const message of messages) {
    if (message.role === 'user' || turns.length === 0) turns.push([])
    turns.at(-1)!.push(message)
  }
  return turns
}

/** People say "Go on" more than once: first those are found whose answers are the same, too. */
function findSame(turnsHere: readonly Turn[], stored: readonly Turn[]): ReadonlyMap<Turn, Turn> {
  const same = new Map<Turn, Turn>()
  for (const keyOf of [wordsOf, promptOf]) {
    const found = new Set(same.values())
    const free = Map.groupBy(stored, (turn) => (found.has(turn) ? null : keyOf(turn)))
    for (const turn of turnsHere) {
      const known = same.has(turn) ? undefined : free.get(keyOf(turn))?.shift()
      if (known) same.set(turn, known)
    }
  }
  return same
}

/** As far as the cloud remembers it. */
const promptOf = ([first]: Turn) => (first?.role === 'user' ? storedPrompt(first.text).trim() : '')

const wordsOf = (turn: Turn) => [promptOf(turn), ...turn.slice(1).map(({ text }) => text.trim())].join('\n')
