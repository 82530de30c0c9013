import { workingFolder } from '../../base/files/resolve-directory.ts'
import { wordsIn } from '../transcripts/unspaced-scripts.ts'
import { forgottenValue, type MemoryLedgerEvent, type MemoryScope } from './ledger-event.ts'

/** Who asks. Without a folder or session, facts of all of them are seen. */
export interface MemoryPlace {
  readonly projectRoot?: string
  readonly sessionId?: string
}

/** What is true now, by all events. */
export interface MemoryFact extends MemoryPlace {
  readonly key: string
  readonly scope: MemoryScope
  readonly value: string
  readonly version: number
  /** Something else was remembered before, and nobody has settled it. */
  readonly conflict: boolean
  /** Up to four, the oldest first. */
  readonly priorValues: readonly string[]
}

/** Sorted by scope, then by key. */
export function activeFacts(events: readonly MemoryLedgerEvent[], place: MemoryPlace): MemoryFact[] {
  const facts = new Map<string, MemoryFact>()
  for (const event of events.filter(isVisibleFrom(place))) {
    const name = `${event.scope}:${event.key}`
    // What another folder has forgotten for all is gone here, too.
    if (event.op === 'forget' || event.value === forgottenValue) facts.delete(name)
    else facts.set(name, factAfter(event, facts.get(name)))
  }
  return [...facts.values()].toSorted((a, b) => collator.compare(a.scope, b.scope) || collator.compare(a.key, b.key))
}

function factAfter(event: MemoryLedgerEvent, before: MemoryFact | undefined): MemoryFact {
  const { key, scope, value, version, op, reason } = event
  const isSettled = op === 'revise' && reason === 'resolve'
  const differs = before !== undefined && before.value !== value
  const priorValues = before && !isSettled ? before.priorValues : []
  return {
    key,
    scope,
    value,
    version,
    conflict: !isSettled && ((op === 'remember' && differs) || before?.conflict === true),
    priorValues: differs && !isSettled ? [...priorValues.slice(-3), before.value] : priorValues,
    projectRoot: event.projectRoot ?? before?.projectRoot,
    sessionId: event.sessionId ?? before?.sessionId,
  }
}

/**
 * Facts of a folder or a session are seen there, and everywhere when they name none. They bear the folder's real name. Nobody
 * looks there: it may lie on a drive that sleeps, and these are the facts of all projects.
 */
export function isVisibleFrom(place: MemoryPlace): (event: MemoryLedgerEvent) => boolean {
  const here = place.projectRoot && normalizeProjectRoot(place.projectRoot)
  return ({ scope, projectRoot, sessionId }) => {
    if (scope === 'project') return !here || !projectRoot || projectRoot === here
    return scope === 'user' || !place.sessionId || !sessionId || sessionId === place.sessionId
  }
}

/** The same folder has many names. */
export const normalizeProjectRoot = (folder: string): string | undefined => workingFolder(folder) || undefined

const usualMatches = 10
const mostMatches = 20

/** Those that have most to do with the query; without words in it the first ones. */
export function findFacts(facts: readonly MemoryFact[], query: string, limit = usualMatches): readonly MemoryFact[] {
  const count = Math.min(Math.max(Math.trunc(limit), 1), mostMatches)
  const words = query
    .toLowerCase()
    .split(/[^\p{L}\p{M}\p{N}_.-]+/u)
    .flatMap(wordsIn)
    .filter((word) => word.length > 1)
  if (words.length === 0) return facts.slice(0, count)
  return facts
    .map((fact) => ({ fact, score: scoreOf(fact, words) }))
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score || collator.compare(a.fact.key, b.fact.key))
    .slice(0, count)
    .map(({ fact }) => fact)
}

function scoreOf({ key, value, scope }: MemoryFact, words: readonly string[]): number {
  const name = key.toLowerCase()
  const all = `${key} ${value} ${scope}`.toLowerCase()
  return words.reduce((score, word) => score + (name.includes(word) ? 3 : 0) + (all.includes(word) ? 1 : 0), 0)
}

const longestSection = 8192
const shortestSection = 256

/** What the model is told of the facts, as far as there is room; "" for nothing. `limit` is in characters. */
export function renderFacts(facts: readonly MemoryFact[], limit = longestSection): string {
  const room = Math.min(Math.max(limit, shortestSection), longestSection)
  const lines = ['# Active Verified Memory Facts']
  let length = lines[0]!.length + 1
  for (const fact of facts) {
    const line = lineOf(fact)
    length += line.length + 1
    if (length > room) break
    lines.push(line)
  }
  return lines.length > 1 ? lines.join('\n') : ''
}

function lineOf({ scope, key, version, value, conflict, priorValues }: MemoryFact): string {
  const line = `- [${scope}] ${key} (v${version}): ${value}`
  if (!conflict) return line
  const prior = priorValues.slice(-2).join(' | ')
  return `${line} [CONFLICT with prior: ${prior} — call memory_revise(reason="resolve") once confirmed]`
}

const collator = new Intl.Collator()
