/*
 * Turns an activity item into the facts that its row shows, from the verb and target to the output
 * and how it ended. The exported function sets empty defaults and the elapsed time, then hands
 * over by kind to the describer for views, commands or subagents, whose fields override the
 * defaults. A command is matched by its opening words against a table of tools, which gives its
 * category and verbs. Edits and writes whose output is a diff get their line counts from it, and
 * their file names too where the call has none.
 */
import { perItem } from '#platform/page/index.ts'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { EXTERNAL_AGENTS } from '#shared/contracts/external-agents.ts'
import { notRun } from '#shared/text/not-run.ts'
import { collapse, cutTo } from '../../base/one-line.ts'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import { readFileDiffs } from './file-diffs.ts'
import { formatElapsedShort, goesOnLabel, goesOnLater } from './labels.ts'
import { capitalized, namesInShort } from './step-labels.ts'

/**
 * A command that fits no entry of the tool table falls to "exec"; "thought" and "said" are taken
 * over from the item's kind.
 */
export type ActivityCategory =
  | 'thought'
  | 'said'
  | 'read'
  | 'edit'
  | 'write'
  | 'search'
  | 'glob'
  | 'web'
  | 'question'
  | 'plan'
  | 'notes'
  | 'memory'
  | 'handover'
  | 'exec'
  | 'subagent'

/** What the timeline says of one item. Texts are empty when there is nothing to say. */
export interface ActivityRowFacts {
  readonly category: ActivityCategory
  readonly icon: IconName
  readonly verb: string
  /** What it was done to, in short and in full. */
  readonly target: string
  readonly fullTarget: string
  /** The call, when the target doesn't tell all of it. */
  readonly call: string
  /**
   * For a file, empty when the call failed or a patch touches several files. For a subagent, its
   * directory.
   */
  readonly path: string
  readonly output: string
  /** The change that an edit has reported, and how many lines it added and removed. */
  readonly diff: string
  readonly diffAdded: number
  readonly diffRemoved: number
  /**
   * Stays false for a refused command, which bears a refusal instead.
   */
  readonly failed: boolean
  /** Why it didn't run at all. */
  readonly refusal: string
  readonly running: boolean
  /**
   * How it ended, such as "exit 2" or "timeout"; for a running subagent, what it does now.
   */
  readonly statusTag: string
  readonly timedLabel: string
  /**
   * This and the three below are set for subagents alone, and are left out, not empty, when
   * nothing is known.
   */
  readonly subagentId?: string
  readonly subagentWorktree?: string
  readonly subagentToolCount?: number
  readonly subagentAction?: string
}

/** Computed once for each item. */
export const describeActivityItem = perItem((item: ActivityItem): ActivityRowFacts => {
  const { kind, command = '', running = false, durationMs = 0 } = item
  const seconds = durationMs / 1000
  // 1500 ms gives "1s", 999 ms gives nothing. The describers are spread after these facts, so a
  // subagent can replace running with its own.
  const facts = { ...nothingMore, running, timedLabel: seconds >= 1 ? formatElapsedShort(seconds) : '' }
  switch (kind) {
    case 'thought':
      return { ...facts, category: kind, icon: 'brain', verb: 'Thought process', output: item.text ?? '' }
    case 'said':
      return { ...facts, category: kind, icon: 'message-square', verb: 'Agent message', output: item.text ?? '' }
    case 'view':
      return { ...facts, ...describeView(item) }
    case 'subagent':
      return { ...facts, ...describeSubagent(item) }
    case 'command':
      // The word needs something behind it: "subagent " with nothing more stays a plain command.
      return { ...facts, ...(/^subagent ./s.test(command) ? describeSubagent(item) : describeCommand(item)) }
  }
})

const nothingMore = {
  target: '',
  fullTarget: '',
  call: '',
  path: '',
  output: '',
  diff: '',
  diffAdded: 0,
  diffRemoved: 0,
  failed: false,
  refusal: '',
  statusTag: '',
}

/**
 * What a describer must supply; the rest may fall back to the defaults.
 */
type Described = Partial<ActivityRowFacts> & Pick<ActivityRowFacts, 'category' | 'icon' | 'verb'>

/**
 * An item that still runs counts as running, even when it is marked as interrupted.
 */
const wasInterrupted = ({ interrupted, running }: ActivityItem) => interrupted === true && !running

function describeView(item: ActivityItem): Described {
  const { found, output, path = '', running } = item
  const { interrupted, missing, refused } = viewProblems
  // An empty output, or one equal to the standard text, means a missing file; other words are
  // taken as the reason for a refusal.
  const failure = output && output !== missing.output ? refused : missing
  // Interruption goes first, so a view cut short isn't told as a missing file. Only found being
  // false is a failure; left out, it counts as found.
  const problem = wasInterrupted(item) ? interrupted : found === false ? failure : null
  return {
    category: 'read',
    icon: 'file-text',
    verb: running ? 'Reading' : (problem?.verb ?? 'Read'),
    target: fileName(path),
    fullTarget: path,
    call: pathWithFolder(path),
    path: problem ? '' : path,
    output: output || (problem?.output ?? ''),
    failed: problem !== null,
    statusTag: problem?.statusTag ?? '',
  }
}

/**
 * The item's own output goes before these texts, which fill in when it has none.
 */
const viewProblems = {
  interrupted: { verb: 'Interrupted', output: 'Interrupted before finishing.', statusTag: 'interrupted' },
  missing: { verb: 'Read', output: 'No such file.', statusTag: 'not found' },
  /** The output says why. */
  refused: { verb: 'Read', output: '', statusTag: '' },
}

// Commands

/** How a command begins says which tool it calls, if anything follows that the tool was called with. */
interface ToolWords {
  /**
   * Both recognises the command and marks what is cut off to leave the argument. The lookahead
   * asks for a further character without taking it, so "Read a.ts" leaves "a.ts".
   */
  readonly begins: RegExp
  readonly category: ActivityCategory
  readonly icon: IconName
  readonly running: string
  readonly finished: string
  /**
   * Without one, a failed call keeps its finished verb, except for an interrupted plain command.
   */
  readonly failed?: string
}

/**
 * The first match wins, and case matters: "Grep x" is a search, "grep x" a plain command. No
 * pattern may bear the g flag, as test would then start from where its last match ended.
 */
const tools: readonly ToolWords[] = [
  { begins: /^(?:Read|read_pdf) (?=.)/s, category: 'read', icon: 'file-text', running: 'Reading', finished: 'Read' },
  {
    begins: /^[eE]dit (?=.)/s,
    category: 'edit',
    icon: 'square-pen',
    running: 'Editing',
    finished: 'Edited',
    failed: 'Could not edit',
  },
  {
    // Its files stand in the diff.
    begins: /^(?:Apply patch$|Patch (?=.))/s,
    category: 'edit',
    icon: 'square-pen',
    running: 'Applying patch',
    finished: 'Patched',
    failed: 'Could not patch',
  },
  {
    begins: /^[wW]rite (?=.)/s,
    category: 'write',
    icon: 'file-text',
    running: 'Writing',
    finished: 'Wrote',
    failed: 'Could not write',
  },
  { begins: /^Grep (?=.)/s, category: 'search', icon: 'search', running: 'Searching', finished: 'Searched' },
  { begins: /^Glob (?=.)/s, category: 'glob', icon: 'folder', running: 'Finding files', finished: 'Found files' },
  { begins: /^WebSearch (?=.)/s, category: 'web', icon: 'globe', running: 'Searching web', finished: 'Searched web' },
  { begins: /^WebFetch (?=.)/s, category: 'web', icon: 'globe', running: 'Fetching', finished: 'Fetched' },
  { begins: /^question$/, category: 'question', icon: 'message-square', running: 'Asking you', finished: 'Asked you' },
  { begins: /^todowrite$/, category: 'plan', icon: 'list-checks', running: 'Planning', finished: 'Planned' },
  {
    begins: /^(?:memory_(?:remember|revise|forget)|tavik_ledger)(?:$| (?=.))/s,
    category: 'notes',
    icon: 'square-pen',
    running: 'Taking notes',
    finished: 'Took notes',
  },
  {
    begins: /^(?:memory_search|(?:vantrel\.)?search_conversations) (?=.)/s,
    category: 'memory',
    icon: 'clock',
    running: 'Looking back',
    finished: 'Looked back',
  },
  {
    // To another coding agent, which then has a row of its own.
    begins: new RegExp(`^(?:${EXTERNAL_AGENTS}_delegate_\\w+|delegate_agent) (?=.)`, 's'),
    category: 'handover',
    icon: 'bot',
    running: 'Handing over',
    finished: 'Handed over',
    failed: 'Handover failed',
  },
]
/**
 * Matches any text and cuts nothing off, so the argument is the whole command.
 */
const anyCommand: ToolWords = { begins: /^/, category: 'exec', icon: 'terminal', running: 'Running', finished: 'Ran' }

/** So the agent reads of a question that the person has answered in the message field. The answer stands below. */
const unanswered = / \(no answer\)$/gm

/** A longer command doesn't fit into its row. */
const LONGEST_ROW_COMMAND = 84

function describeCommand(item: ActivityItem): Described {
  const { command = '', exit, running, timedOut, waitingPermission } = item
  const isInterrupted = wasInterrupted(item)
  // An exit code of 0 and a missing one both count as no failure.
  const failed = isInterrupted || timedOut === true || Boolean(exit)
  const words = tools.find(({ begins }) => begins.test(command)) ?? anyCommand
  const { category, icon } = words
  const output = category === 'question' ? (item.output?.replace(unanswered, '') ?? '') : (item.output ?? '')
  const argument = command.replace(words.begins, '').trim()
  const isInterruptedExec = category === 'exec' && isInterrupted
  // A failed call whose output begins with notRun was refused. Only the rest of the first line is
  // kept as the reason, and the row is then neither marked as failed nor given a tag.
  const refusal = failed && output.startsWith(notRun) ? collapse(output.split('\n', 1)[0]!.slice(notRun.length)) : ''
  // A failed edit says "Could not edit"; a failed plain command has no such word and says
  // "Interrupted" or "Ran".
  const ended = (failed && words.failed) || (isInterruptedExec ? 'Interrupted' : words.finished)
  // Interruption and timeout go before this tag below, so the code shows only when neither
  // applies.
  const exitTag = category === 'exec' && failed && exit ? `exit ${exit}` : ''
  const row = {
    category,
    icon,
    verb: running ? (waitingPermission ? 'Waiting for you:' : words.running) : refusal ? 'Not run:' : ended,
    fullTarget: argument,
    output,
    failed: failed && !refusal,
    refusal,
    statusTag: refusal ? '' : isInterrupted ? 'interrupted' : timedOut ? 'timeout' : exitTag,
  }
  if (category === 'read' || category === 'edit' || category === 'write') {
    const file = { ...row, target: fileName(argument), call: pathWithFolder(argument), path: failed ? '' : argument }
    // Reads are left out, since a file that is read may itself hold a diff.
    const isDiff = category !== 'read' && !failed && !running && looksLikeDiff(output)
    // The diff is spread last so that its fields win. It replaces the plain output, which would
    // show the same text twice.
    return isDiff ? { ...file, call: '', output: '', statusTag: '', ...describeDiff(output, argument) } : file
  }
  // A command of 84 characters still fits, one of 85 doesn't. A line break in the argument makes a
  // call long in every category that gets here.
  const isLong = argument.includes('\n') || (category === 'exec' && command.length > LONGEST_ROW_COMMAND)
  return { ...row, target: collapse(argument), call: isLong ? command : '' }
}

/**
 * Only the first 12 lines are searched, so a mark further down isn't noticed.
 */
const looksLikeDiff = (output: string) => output.split('\n', 12).some((line) => /^(?:@@ -|diff --git )/.test(line))

function describeDiff(diff: string, path: string) {
  const files = readFileDiffs(diff)
  const sum = (counted: 'additions' | 'deletions') => files.reduce((total, file) => total + file[counted], 0)
  const change = { diff, diffAdded: sum('additions'), diffRemoved: sum('deletions') }
  // The call has named its file, so the target and path of the row stand.
  if (path) return change
  const paths = files.map((file) => file.path)
  // A single file lends the row its path; with several, the path stays empty and fullTarget lists
  // them all.
  const [only = '', ...others] = paths
  return {
    ...change,
    target: namesInShort(paths.map(fileName)),
    fullTarget: paths.join(', '),
    path: others.length === 0 ? only : '',
  }
}

// Subagents

const LONGEST_ACTION_TAG = 40

/**
 * Keyed by what subagentState gives. The empty tags for running and resting are filled in by
 * describeSubagent.
 */
const subagentWords = {
  waiting: { verb: 'Waiting for approval', statusTag: 'approval needed' },
  running: { verb: 'Running subagent', statusTag: '' },
  resting: { verb: 'Subagent rests', statusTag: '' },
  failed: { verb: 'Subagent failed', statusTag: 'failed' },
  stopped: { verb: 'Stopped subagent', statusTag: 'stopped' },
  done: { verb: 'Ran a subagent', statusTag: '' },
}

/**
 * The first rule that fits decides, so the running flag outweighs a status of "failed" or
 * "stopped". With nothing known, the subagent counts as done.
 */
function subagentState(item: ActivityItem) {
  const { exit, interrupted, running, status = '', waitingPermission } = item
  const told = status.trim().toLowerCase()
  if (running || told === 'running') return waitingPermission ? 'waiting' : 'running'
  // Has to come before the check for failure: it asks for the status "failed" too, along with a
  // time to resume, and would otherwise never be reached.
  if (goesOnLater(item)) return 'resting'
  if (told === 'failed' || told === 'error' || exit) return 'failed'
  return interrupted || told === 'stopped' || told === 'cancelled' ? 'stopped' : 'done'
}

function describeSubagent(item: ActivityItem): Described {
  const { agent = '', command = '', output = '' } = item
  const state = subagentState(item)
  // "subagent Check links" gives "Check links" when the item has no description of its own.
  const description = item.description?.trim() || command.replace(/^subagent /, '').trim() || 'Subagent'
  // An empty agent counts as named as well, since any text starts with the empty one; so no dot
  // stands without a name before it.
  const isNamed = description.toLowerCase().startsWith(agent.trim().toLowerCase())
  const action = collapse(item.currentAction ?? '')
  const path = item.directory?.trim() ?? ''
  const toolCount = Math.floor(item.toolCount ?? 0)
  // The item's own id goes first. Failing that, "sessionID: ses_a1" in the output gives "ses_a1".
  const id = item.subagentId?.trim() || /sessionID:\s*(ses_[\w-]+)/.exec(output)?.[1]
  // The tags follow the words of the state in order to override them. For a resting one, start
  // plus duration is when it stopped, from which goesOnLabel decides whether the hour alone is
  // enough. A spread whose condition fails adds no field.
  return {
    category: 'subagent',
    icon: 'bot',
    ...subagentWords[state],
    ...(state === 'running' && { statusTag: cutTo(action, LONGEST_ACTION_TAG) }),
    ...(state === 'resting' && { statusTag: goesOnLabel(item, (item.startedAtMs ?? 0) + (item.durationMs ?? 0)) }),
    target: isNamed ? collapse(description) : `${capitalized(agent.trim())} · ${collapse(description)}`,
    fullTarget: description,
    path,
    output,
    running: state === 'running' || state === 'waiting',
    failed: state === 'failed',
    ...(id && { subagentId: id }),
    ...(path && { subagentWorktree: fileName(path) }),
    ...(toolCount > 0 && { subagentToolCount: toolCount }),
    ...(action && { subagentAction: action }),
  }
}

// Paths

const fileName = (path: string) => collapse(path.slice(path.lastIndexOf('/') + 1)) || collapse(path)

/** The path, when it says more than the name of its file. */
function pathWithFolder(path: string): string {
  // "src/a.ts" is given whole; "/a.ts" and "src/" give an empty text, as the slash is the first or
  // last character.
  const slash = path.lastIndexOf('/')
  return slash > 0 && slash < path.length - 1 ? path : ''
}
