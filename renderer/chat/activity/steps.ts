/*
 * Turns the activity items of a turn into steps for display and words each step as a title, a
 * summary and a state. Grouping comes first and merges neighbouring successes of one batch kind;
 * the other step functions then read `batch` to choose between wording for several items and for
 * one. The facts come from `describeActivityItem`, called afresh wherever they are needed, so no
 * state is kept between calls. The label for the whole turn works on the raw items instead and
 * does its own counting.
 */
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { collapse, collapseMarkdown, cutTo } from '../../base/one-line.ts'
import type { RailStepState } from '../../ui/controls/rows/execution-rail.tsx'
import { type ActivityCategory, describeActivityItem } from './describe-item.ts'
import { formatElapsedShort, goesOnLater } from './labels.ts'
import { namesInShort, runsTests, thoughtSummary, toolCommandLabel } from './step-labels.ts'

/** One step of a turn: an item, or several of the same kind that went well one after the other. */
export interface ActivityStep {
  /** That of its first item, so it stays when more join. */
  readonly id: string
  /**
   * The type rules out an empty step, so the first item can be read without a check.
   */
  readonly items: readonly [ActivityItem, ...ActivityItem[]]
  /** Null for a single item. */
  readonly batch: ActivityBatch | null
}
export type ActivityBatch = 'read' | 'edit' | 'search' | 'web' | 'exec'

/**
 * Categories without an entry, such as thoughts, questions and subagents, are never merged. Edits
 * and writes share a batch, as do searches and globs.
 */
const batchOf: Readonly<Partial<Record<ActivityCategory, ActivityBatch>>> = {
  read: 'read',
  edit: 'edit',
  write: 'edit',
  search: 'search',
  glob: 'search',
  web: 'web',
  exec: 'exec',
}

export function groupActivitySteps(items: readonly ActivityItem[]): readonly ActivityStep[] {
  const steps: Array<{ id: string; items: [ActivityItem, ...ActivityItem[]]; batch: ActivityBatch | null }> = []
  // Batch kind of the latest item that was not skipped, or undefined if nothing may join it.
  let open: ActivityBatch | undefined
  for (const item of items) {
    const { category, failed, fullTarget, refusal, running } = describeActivityItem(item)
    // Looks through the whole list, so the subagent may stand before or after its handover. The
    // skip leaves `open` as it was, so reads on both sides of a hidden handover still merge.
    if (category === 'handover' && !failed && !refusal && items.some((other) => isHelperFor(other, fullTarget)))
      continue
    // A failed, refused or running item neither joins a step nor lets the next item join, which
    // keeps its own state visible.
    const batch = failed || refusal || running ? undefined : batchOf[category]
    const last = steps.at(-1)
    // `batch` must be tested as well: two items that can't be merged both have undefined here and
    // would otherwise count as equal.
    if (last && batch && batch === open) {
      last.items.push(item)
      // Set only when a second item joins, so a lone read keeps `batch` null and the wording for a
      // single item.
      last.batch = batch
    } else steps.push({ id: item.id, items: [item], batch: null })
    open = batch
  }
  return steps
}

/** Whoever has taken a task over shows how it goes. */
const isHelperFor = ({ description, kind }: ActivityItem, task: string) => kind === 'subagent' && description === task

export function activityStepTitle({ items, batch }: ActivityStep): string {
  const [item] = items
  const { category, failed, refusal, running, statusTag } = describeActivityItem(item)
  if (batch) {
    // Reads and edits count different files, other kinds count items. Three reads of one file give
    // 1 and so the singular title; three runs of one command give `Ran 3 commands`.
    const count = batch === 'read' || batch === 'edit' ? new Set(items.map(fileOf)).size : items.length
    return count === 1 ? titles[batch][1] : batchTitles[batch].replace('#', String(count))
  }
  // Returns before the state is looked at, so a subagent keeps its name while running, after
  // success and after failure. `titles` has no entry for it.
  if (category === 'subagent') return firstWords(item.description || item.agent) || 'Subagent'
  const isTest = category === 'exec' && runsTests(item.command ?? '')
  const [now, then, failure] = isTest ? testTitles : titles[category]
  // Running is tested before refusal and failure, so a command that waits for permission says so.
  if (running) return item.waitingPermission ? 'Waiting for you' : now
  if (refusal) return 'Not run'
  // A known reason wins over the general wording: tests that ran out of time say `Timed out`, not
  // `Tests failed`.
  return failed ? (reasons[statusTag] ?? failure) : then
}

/** A file that was changed twice is one file. */
const fileOf = (item: ActivityItem) => describeActivityItem(item).fullTarget

const batchTitles: Readonly<Record<ActivityBatch, string>> = {
  read: 'Read # files',
  edit: 'Edited # files',
  search: 'Ran # searches',
  web: 'Fetched # pages',
  exec: 'Ran # commands',
}

/** What went wrong, where more is known than that. */
const reasons: Readonly<Record<string, string>> = {
  interrupted: 'Interrupted',
  'not found': 'Not found',
  timeout: 'Timed out',
}

/**
 * Same order as the entries of `titles`, since both are unpacked alike.
 */
const testTitles = ['Running tests', 'Ran tests', 'Tests failed'] as const

/** While it runs, once it has ended, and when it failed. */
const titles: Readonly<Record<Exclude<ActivityCategory, 'subagent'>, readonly [string, string, string]>> = {
  thought: ['Thinking', 'Thought', 'Thought'],
  said: ['Note', 'Note', 'Note'],
  read: ['Reading file', 'Read file', 'Could not read'],
  edit: ['Editing file', 'Edited file', 'Could not edit'],
  write: ['Writing file', 'Wrote file', 'Could not write'],
  search: ['Searching code', 'Searched code', 'Could not search'],
  glob: ['Finding files', 'Found files', 'Could not search'],
  web: ['Fetching page', 'Fetched page', 'Could not fetch'],
  question: ['Asking you', 'Asked a question', 'No answer'],
  plan: ['Planning', 'Planned', 'Could not plan'],
  notes: ['Taking notes', 'Took notes', 'Could not take notes'],
  memory: ['Looking back', 'Looked back', 'Could not look back'],
  handover: ['Handing over a task', 'Handed over a task', 'Handover failed'],
  exec: ['Running command', 'Ran command', 'Command failed'],
}

export function activityStepSummary({ items, batch }: ActivityStep): string {
  if (batch) return batchSummary(items, batch)
  const [item] = items
  const { category, target, diffAdded, diffRemoved, output, refusal } = describeActivityItem(item)
  switch (category) {
    case 'thought':
    case 'said':
      return thoughtSummary(item.text ?? '')
    case 'subagent':
      // The task goes on where the title ends.
      return cutTo(collapse(item.currentAction || '') || wordsOf(item.description).slice(TITLE_WORDS).join(' '), 64)
    case 'read':
    case 'edit':
    case 'write':
      // The counts appear only when at least one line was added or removed.
      return diffAdded + diffRemoved > 0 ? `${target} (+${diffAdded} −${diffRemoved})` : target
    case 'search':
    case 'glob':
    case 'web':
    case 'notes':
    case 'memory':
    case 'handover':
      return cutTo(target, 56)
    case 'question':
      // The remark behind it says why.
      return refusal ? '' : cutTo(output.split('\n').map(collapseMarkdown).filter(Boolean).join(' · '), 64)
    case 'plan':
      return cutTo(output.split('\n', 1)[0]!, 64)
    case 'exec':
      return toolCommandLabel(item.command || target)
  }
}

/**
 * Title and summary must split at the same word. `Find what the tests need` becomes the title
 * `Find what` and the summary `the tests need`.
 */
const TITLE_WORDS = 2
/**
 * Splitting an empty text gives one empty word, so `firstWords` can return an empty string and the
 * title falls back to `Subagent`.
 */
const wordsOf = (text = '') => collapse(text).split(' ')
const firstWords = (text: string | undefined) => wordsOf(text).slice(0, TITLE_WORDS).join(' ')

/** Whether the summary is to be read letter by letter. Calls of the cloud's tools are told in words. */
export function isStepCode({ items: [item] }: ActivityStep): boolean {
  // Here `batchOf` only serves as a list of categories; a single item that was never merged can be
  // code, too. Just the first item is looked at.
  const batch = batchOf[describeActivityItem(item).category]
  return batch !== undefined && batch !== 'web' && !/^vx-(?:mcp|chats) /.test(item.command ?? '')
}

function batchSummary(items: readonly ActivityItem[], batch: ActivityBatch): string {
  const count = items.length
  const targets = items.map((item) => describeActivityItem(item).target.trim())
  if (batch === 'read' || batch === 'edit') {
    // Repeats are dropped in order of first appearance. Reads of a, b, c and a again give `a, b +1
    // (4×)`: three names, but four reads.
    const files = [...new Set(targets.filter(Boolean))]
    if (files.length === 0) return `${count} files`
    if (files.length === 1) return `${files[0]} ×${count}`
    return namesInShort(files) + (count > files.length ? ` (${count}×)` : '')
  }
  const labels = batch === 'exec' ? items.map(({ command = '' }) => toolCommandLabel(command)) : targets
  // Labels that differ only in case are one entry, shown as first written. Groups keep the order
  // in which they first appear.
  const distinct = [...Map.groupBy(labels.filter(Boolean), (label) => label.toLowerCase()).values()].map(
    ([first]) => first,
  )
  return distinct.slice(0, 2).join(', ') + (distinct.length > 2 ? `, +${distinct.length - 2} more` : '')
}

export function activityStepState({ items, batch }: ActivityStep): RailStepState {
  // Only items that ended well are merged, so a batch needs no closer look.
  if (batch) return 'done'
  const { category, failed, refusal, running, statusTag } = describeActivityItem(items[0])
  // A running question waits for the person even without a permission request, so this comes
  // before the plain running state.
  if (running && (items[0].waitingPermission || category === 'question')) return 'waiting'
  // Comes before the failure test because a refused command can also carry a failing exit code.
  if (refusal || goesOnLater(items[0])) return 'pending'
  if (failed) return 'failed'
  if (running) return 'running'
  return statusTag === 'stopped' ? 'pending' : 'done'
}

/** The whole turn in one line: "Worked for 1m 5s · ran 3 commands · edited 2 files". */
export function activityGroupLabel(items: readonly ActivityItem[], workedSeconds: number | null): string {
  // Keyed by the names in `groupParts`. A kind without an entry there, such as a plan, is counted
  // but not shown, though its failure is.
  const counts = new Map<string, number>()
  const files = new Set<string>()
  for (const item of items) {
    const { category, failed, fullTarget, refusal } = describeActivityItem(item)
    if (category === 'said') continue
    if (refusal) {
      // A refused item adds to nothing else, neither its kind nor the failures.
      counts.set('refused', (counts.get('refused') ?? 0) + 1)
      continue
    }
    const isInterrupted = item.interrupted === true && !item.running
    const kind = batchOf[category] ?? category
    // The kind is part of the key, so a file that was read and then edited counts once under each.
    const file = (kind === 'read' || kind === 'edit') && `${kind} ${fullTarget}`
    // What failed has neither read nor edited its file.
    const isCounted = file ? !failed && !files.has(file) : true
    // An item adds to `interrupted` or to `failed`, not to both.
    const found = [isCounted && kind, isInterrupted ? 'interrupted' : failed && 'failed']
    // Only successes are remembered, so a retry after a failed edit still counts the file.
    if (file && !failed) files.add(file)
    for (const name of found) if (name) counts.set(name, (counts.get(name) ?? 0) + 1)
  }
  if (workedSeconds !== null) counts.delete('thought')
  // Parts follow the order of `groupParts`, not the order in which things happened.
  const parts = groupParts.flatMap(([name, one, many]) => {
    const count = counts.get(name) ?? 0
    return count > 0 ? [(count === 1 ? one : many).replace('#', String(count))] : []
  })
  if (workedSeconds !== null) return [`Worked for ${formatElapsedShort(workedSeconds)}`, ...parts].join(' · ')
  // Covers a turn with nothing to list, for example one that holds only remarks.
  const text = parts.join(' · ') || 'worked'
  return text.charAt(0).toUpperCase() + text.slice(1)
}

/**
 * Each entry holds the key in `counts`, the wording for one and the wording for more; `#` is
 * replaced by the number.
 */
const groupParts = [
  ['thought', 'thought process', 'thought # times'],
  ['exec', 'ran # command', 'ran # commands'],
  ['edit', 'edited # file', 'edited # files'],
  ['read', 'read # file', 'read # files'],
  ['search', 'searched # time', 'searched # times'],
  ['web', 'fetched # page', 'fetched # pages'],
  ['question', 'asked a question', 'asked # questions'],
  ['subagent', 'ran a subagent', 'ran # subagents'],
  ['failed', '# failed', '# failed'],
  ['refused', '# not run', '# not run'],
  ['interrupted', '# interrupted', '# interrupted'],
] as const
