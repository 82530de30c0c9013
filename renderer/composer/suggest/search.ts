/*
 * Turns what is typed at the caret into a ranked list of suggestions. The kind of trigger picks
 * one search, which gives its candidates a score where lower is better and null means no fit.
 * `best` then drops the misfits, sorts the rest and cuts the list to length. Weights added to a
 * score push back texts that say less about a thing, so they are on the same scale as the scores
 * of `scoreMatch`.
 */
import { bestScore, LOOSE_MATCH } from './score-match.ts'
import { delegateSlashCommands, slashCommandTable } from './slash-commands.ts'
import { searchTBenchArguments } from './tbench-arguments.ts'
import type { ComposerTrigger, SuggestionItem, SuggestionSources } from './types.ts'

const MOST_ITEMS = 16
const MOST_TBENCH_ITEMS = 200
/** Less likely to be meant than the name. */
const DESCRIPTION_WEIGHT = 20

/** What the person may mean, the likeliest first. */
export function searchComposerSuggestions(
  trigger: ComposerTrigger,
  sources: SuggestionSources,
): readonly SuggestionItem[] {
  // There is no default, so a new trigger kind shows up as a type error under strict checks.
  switch (trigger.kind) {
    case 'slash-command':
      return best(searchCommands(trigger, sources))
    case 'pull-request':
      return best(searchPullRequests(trigger.query, sources))
    case 'mention':
      return best(searchMentions(trigger.query, sources))
    case 'tbench-arg':
      return best(searchTBenchArguments(trigger, sources), MOST_TBENCH_ITEMS)
  }
}

/** A suggestion whose query may not fit it. */
type Found<Item = SuggestionItem> = Item extends SuggestionItem ? Omit<Item, 'score'> & { score: number | null } : never

/**
 * Sorting happens in place, but on the new array made by `filter`, so the list passed in keeps its
 * order. Equal scores are settled by kind and then by label, which decides much of the order when
 * the query is empty.
 */
const best = (found: readonly Found[], most = MOST_ITEMS): readonly SuggestionItem[] =>
  found
    .filter((item): item is SuggestionItem => item.score !== null)
    .sort((a, b) => a.score - b.score || rankOf(a) - rankOf(b) || byLabel(a, b))
    .slice(0, most)

/** What `@` finds, the likeliest first where names fit equally well. */
const mentionRanks: readonly SuggestionItem['kind'][] = ['delegate', 'file', 'thread', 'session', 'model']
/**
 * Kinds that `@` doesn't find all give -1 and so tie with each other.
 */
const rankOf = ({ kind }: SuggestionItem) => mentionRanks.indexOf(kind)

/** Pull requests have their number in front, and the newest are wanted first. */
const byLabel = (a: SuggestionItem, b: SuggestionItem) =>
  a.kind === 'pr' ? b.label.localeCompare(a.label) : a.label.localeCompare(b.label)

/**
 * `delegate` is offered as soon as there is one external agent, the others only when an agent has
 * that very `slashCommand`. Without agents, `some` is false and none is offered.
 */
function searchCommands({ query, atPromptStart }: ComposerTrigger, { externalDelegates = [] }: SuggestionSources) {
  const delegates = delegateSlashCommands.filter(({ command }) =>
    externalDelegates.some(({ slashCommand }) => command === 'delegate' || command === slashCommand),
  )
  return [...slashCommandTable, ...(atPromptStart ? delegates : [])]
    .filter(({ onlyAtStart, onWeb }) => !onWeb && (atPromptStart || !onlyAtStart))
    .map(({ command, description }): Found => {
      // For 'summarize', the description of `compact` starts with it and is 33 letters longer:
      // 2.033 plus 20 gives 22.033. A loose match in a description comes to at least 120 and is
      // dropped below, while 'cpt' in the name 'compact' scores 104.04 and stays.
      const best = bestScore(query, command, [description, DESCRIPTION_WEIGHT])
      // Letters scattered over a description say nothing.
      const score = best !== null && best < LOOSE_MATCH + DESCRIPTION_WEIGHT ? best : null
      return { kind: 'slash', id: `slash:${command}`, label: `/${command}`, detail: description, command, score }
    })
}

const searchPullRequests = (query: string, { mentionPrs = [] }: SuggestionSources) =>
  mentionPrs.map((pr): Found => {
    const { id, prNumber, title, repoSlug, branchName = '', status } = pr
    // The number is matched as text: '12' gives pull request 12 a 0 and 123 a 2.001.
    const score = bestScore(query, String(prNumber), title, repoSlug, branchName)
    return { kind: 'pr', id: `pr:${id}`, label: `#${prNumber} ${title}`, detail: `${repoSlug} · ${status}`, pr, score }
  })

type Scope = 'file' | 'thread' | 'session' | 'model'

/** `@file:notes` looks for files alone. */
function searchMentions(typed: string, sources: SuggestionSources): Found[] {
  // 'file:notes' gives the scope 'file' and the query 'notes'. 'file' alone leaves the query empty
  // and so lists files in general, while 'files' is no scope and is searched for as it stands.
  const [, scope, rest] = /^(file|thread|session|model)(?::(.*))?$/i.exec(typed.trim()) ?? []
  const query = scope ? (rest ?? '') : typed
  const wants = (kind: Scope) => !scope || scope.toLowerCase() === kind
  /** Without a scope, what is mentioned less often comes later. */
  const later = (weight: number) => (scope ? 0 : weight)
  const { externalDelegates = [], mentionFiles = [], mentionThreads = [], models = [] } = sources
  // Delegates have no scope of their own, so any scope leaves them out.
  return [
    ...(scope ? [] : externalDelegates).map(({ id, label, detail, mention }): Found => {
      const score = bestScore(query, id, label.replace(/^@/, ''), detail)
      return { kind: 'delegate', id: `delegate:${id}`, label, detail, mention, score }
    }),
    ...mentionFiles
      .filter(({ kind }) => wants('file') && kind === 'file')
      .map(({ name, path }): Found => {
        // With 'notes', the name 'notes.md' scores 2.003 and the path 'docs/notes.md' 10.04 plus
        // 3, so the name decides.
        const score = bestScore(query, name, [path, 3])
        return { kind: 'file', id: `file:${path}`, label: name, detail: path, path, score }
      }),
    ...mentionThreads
      .filter(({ kind }) => wants(kind))
      .map(({ id, kind, title, detail }): Found => {
        // Without a scope, a thread titled exactly 'notes' scores 5 and comes after the file
        // above.
        const score = bestScore(query, [title, later(5)], [id, later(5)])
        const isThread = kind === 'thread'
        const label = isThread ? title : `@session:${id}`
        const standIn = isThread ? 'Conversation thread' : 'Terminal session'
        return { kind, id: `${kind}:${id}`, label, detail: detail ?? standIn, refId: id, score }
      }),
    ...models
      .filter(({ disabled }) => wants('model') && !disabled)
      .map(({ id, label, provider }): Found => {
        // The provider is searched too, so its name brings up its models.
        const score = bestScore(query, [label, later(8)], [id, later(8)], [provider, later(8)])
        return { kind: 'model', id: `model:${id}`, label, detail: `${provider} · ${id}`, modelId: id, score }
      }),
  ]
}
