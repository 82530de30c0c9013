import { same } from '#platform/page/same.ts'
import { storedPrompt } from '../../cloud/sync/turn-events.ts'
import type { AppMessage } from './transcript.ts'

/** A prompt with all that was said to it, or what stands before the first prompt. */
type Turn = readonly AppMessage[]

/**
 * A conversation as the cloud has it, with the turns that only this machine has because they were said without the account.
 * Each stands behind the turn that it followed here and what other devices had said by then, or else in front of the next one
 * that both have. Of a turn that both have, the cloud's words count, unless there are more here.
 */
export function joinTranscripts(fromCloud: readonly AppMessage[], here: readonly AppMessage[]): readonly AppMessage[] {
  const [stored, turnsHere] = [turnsOf(fromCloud), turnsOf(here)]
  const found = findSame(turnsHere, stored)
  const whole = new Map<Turn, Turn>()
  const onlyHere = new Map<Turn | null, Turn[]>()
  const both = new Set(found.values())
  const lastBefore = (turn: Turn, before: Turn | null) => {
    let next = before ? stored.indexOf(before) + 1 : 0
    while (next < stored.length && !both.has(stored[next]!) && startOf(stored[next]!) < startOf(turn)) next++
    return stored[next - 1] ?? null
  }
  const next = turnsHere.map((turn) => found.get(turn)).find(Boolean)
  let before = stored[(next ? stored.indexOf(next) : stored.length) - 1] ?? null
  for (const turn of turnsHere) {
    const known = found.get(turn)
    if (known && turn.length >= known.length + (isUnanswered(known) ? 0 : 1)) whole.set(known, turn)
    before = known ?? lastBefore(turn, before)
    if (!known) onlyHere.set(before, [...(onlyHere.get(before) ?? []), turn])
  }
  return [null, ...stored].flatMap((turn) => [
    ...(turn ? (whole.get(turn) ?? turn) : []),
    ...(onlyHere.get(turn) ?? []).flat(),
  ])
}

/** The cloud forgets no turn. What failed and was asked again stands there twice, and is shown once. */
export function withoutRetried(messages: readonly AppMessage[]): readonly AppMessage[] {
  const turns = turnsOf(messages)
  const kept = turns.filter((turn, place) => !(isUnanswered(turn) && isSamePrompt(turn, turns[place + 1])))
  return kept.length < turns.length ? kept.flat() : messages
}

const isSamePrompt = (turn: Turn, next: Turn = []) =>
  promptOf(turn) === promptOf(next) && same(turn[0]?.attachments, next[0]?.attachments)

/** A prompt whose turn has failed before anything was said or done. */
const isUnanswered = ([prompt, ...replies]: Turn): boolean =>
  prompt?.role === 'user' && replies.length > 0 && replies.every(isEmptyReply)

export const isEmptyReply = ({ activity, rawText, streaming }: AppMessage): boolean =>
  !streaming && !rawText.trim() && activity.every(({ kind }) => kind === 'thought')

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
  const found = new Map<Turn, Turn>()
  for (const keyOf of [wordsOf, promptOf]) {
    const taken = new Set(found.values())
    const free = Map.groupBy(stored, (turn) => (taken.has(turn) ? null : keyOf(turn)))
    for (const turn of turnsHere) {
      const known = found.has(turn) ? undefined : free.get(keyOf(turn))?.shift()
      if (known) found.set(turn, known)
    }
  }
  return found
}

/** Of prompts that it keeps, this machine doesn't tell the time. */
const startOf = (turn: Turn): number => turn.find(({ startedAtMs }) => startedAtMs > 0)?.startedAtMs ?? 0

/** As far as the cloud remembers it. */
const promptOf = ([first]: Turn) => (first?.role === 'user' ? storedPrompt(first.text).trim() : '')

const wordsOf = (turn: Turn) => [promptOf(turn), ...turn.slice(1).map(({ text }) => text.trim())].join('\n')
