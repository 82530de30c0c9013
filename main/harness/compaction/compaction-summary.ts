import { slashed } from '#platform/engine/index.ts'
import { compactedHeader, forkMark, summaryHeadings } from '../core/checkpoint.ts'
import type { TrackedCommand, TrackedFile } from '../core/harness-session.ts'
import type { PlainMessage } from '../core/messages.ts'
import { charactersIn } from '../core/tokens.ts'
import { cutText, truncateMiddle } from '../core/truncate-middle.ts'
import { currentPlan } from './current-plan.ts'
import { findCurrentUserRequest, requestsIn, toldIn } from './earlier-summary.ts'
import { extractExactIdentifiers } from './exact-identifiers.ts'
import { buildMemTraceReport } from './mem-trace.ts'
import { compactionSummaryCharCap, isSmallSummaryWindow, roomForPrompts } from './summary-size.ts'
import { promptsIn, summaryTranscript } from './summary-transcript.ts'
import { typedPrompt, wordlessRequest } from './typed-prompt.ts'
import { extractUserSecurityConstraints } from './user-constraints.ts'
import { restoreWorkingSet } from './working-set.ts'

export interface WorkTrace {
  readonly cwd: string
  readonly trackedFiles: readonly TrackedFile[]
  readonly trackedCmds: readonly TrackedCommand[]
  readonly editEpoch: number
  /** From the folder; they had changed before the agent began. */
  readonly initialDirtyPaths?: ReadonlySet<string>
  readonly contextWindowTokens: number
  readonly includeMemTrace: boolean
  readonly includeWorkingSet: boolean
}

export interface CompactionSummaryInput extends WorkTrace {
  readonly messages: readonly PlainMessage[]
  /** The messages behind them, which stay beside the summary. */
  readonly standing?: readonly PlainMessage[]
  /** Without it the window decides. */
  readonly maxSummaryChars?: number
  readonly pinnedUserGoal?: string
  readonly pinnedUserConstraints?: readonly string[]
  readonly isForkChild?: boolean
}

export interface CompactionSummary {
  readonly summary: string
  /** Files that somebody else has changed since the agent saw them. */
  readonly driftCount: number
  readonly restoredFiles: number
}

const longestPlan = 1200
/** A shorter request, such as "Go on.", says nothing without the one before it. */
const shortRequest = 80
const longestEarlier = 4000

/**
 * Sums up a conversation without asking a model. The person's goal, rules and short prompts stand word for word; what agents
 * and tools said is quoted, shortened, and never taken for the person's words.
 */
export async function buildCompactionSummary(input: CompactionSummaryInput): Promise<CompactionSummary> {
  const { contextWindowTokens, maxSummaryChars, messages } = input
  const cap = maxSummaryChars ?? compactionSummaryCharCap(contextWindowTokens)
  const isSmall = isSmallSummaryWindow(contextWindowTokens)
  const goal = typedPrompt(input.pinnedUserGoal ?? '') || findCurrentUserRequest(messages)
  const earlier = earlierRequests(input, goal)
  const rules = extractUserSecurityConstraints(messages, input.pinnedUserConstraints)
  const isForkChild = input.isForkChild || messages.some(({ text }) => text.includes(forkMark))
  const identifiers = keptIdentifiers(input, goal, rules, isSmall ? [720, 20] : [1800, 48])
  const edited = input.trackedFiles.filter((file) => file.edited).map(({ relPath }) => relPath)
  const plan = currentPlan(messages)
  const trace = await memTrace(input, isSmall ? Math.max(480, Math.min(720, Math.floor(cap * 0.3))) : 2400)

  const goalRoom = Math.min(1800, Math.max(300, Math.floor(cap * 0.28)))
  const earlierRoom = Math.min(longestEarlier, Math.floor(cap * 0.4))
  const pinned = [
    compactedHeader(messages.length),
    isForkChild && forkMark,
    goal && `${summaryHeadings.goal}\n${summaryHeadings.request}\n${cutText(goal, charactersIn(goal, goalRoom))}`,
    ...earlier.map(
      (request) =>
        `\n${summaryHeadings.earlierRequest}\n${truncateMiddle(request, charactersIn(request, earlierRoom))}`,
    ),
    rules.length > 0 && renderConstraints(rules),
    (goal || rules.length > 0) && summaryHeadings.context,
  ]
    .filter(Boolean)
    .join('\n')
  const facts = [
    identifiers.length > 0 && summaryHeadings.identifiers + identifiers.join(', '),
    edited.length > 0 && summaryHeadings.edits + edited.join(', '),
    plan && summaryHeadings.plan + cutText(plan, longestPlan),
    trace.report,
  ]
    .filter(Boolean)
    .join('\n')

  // Many rules may need more room than there is. None is lost.
  const room = Math.max(0, cap - sizeOf(pinned))
  const prompts = roomForPrompts(contextWindowTokens)
  // Short prompts have room of their own, unless the whole summary has to be short.
  const hasLimit = maxSummaryChars !== undefined
  const forPrompts = hasLimit ? Math.min(prompts, Math.floor(room / 2)) : prompts
  const forOthers = hasLimit ? room - forPrompts : room
  const known = cutText(facts, charactersIn(facts, forOthers))
  const left = forOthers - sizeOf(known)
  const budget = left - (input.includeWorkingSet ? Math.ceil(cap / 2) : roomAtEnd)
  const { bytesOfQuotes, lines } = summaryTranscript(messages, { budget, forPrompts, isSmallWindow: isSmall })

  const told = [pinned, known, ...lines].filter(Boolean).join('\n')
  // Quotes that have taken the prompts' room take none of the files'.
  const files = await workingSet(input, left - Math.min(bytesOfQuotes, Math.max(0, budget)))
  return {
    summary: files.section ? `${told}\n\n${files.section}` : told,
    driftCount: trace.driftCount,
    restoredFiles: files.restoredFiles,
  }
}

const roomAtEnd = 16

/**
 * The last words before a file that came without any: the agent may need it for what they say. And the task that short words
 * such as "Go on." belong to, if nothing else tells it whole.
 */
function earlierRequests({ messages, standing = [] }: CompactionSummaryInput, goal: string): readonly string[] {
  const find = (isMeant: (request: string) => boolean) =>
    requestsIn(standing).find(isMeant) ? '' : (requestsIn(messages).find(isMeant) ?? '')
  const words = goal === wordlessRequest ? find((request) => request !== wordlessRequest) : ''
  const isTask = (request: string) => request.length > shortRequest
  const task = isTask(words || goal) ? '' : find(isTask)
  return [words, promptsIn(messages).includes(task) ? '' : task].filter(Boolean)
}

/** In bytes, with a line break. */
const sizeOf = (text: string) => (text ? Buffer.byteLength(text) + 1 : 0)

export const renderConstraints = (rules: readonly string[]): string =>
  [summaryHeadings.constraints, ...rules.map((rule) => `- ${rule}`)].join('\n')

/** What of the agent's knowledge still holds, within `room` characters. */
export async function memTrace(work: WorkTrace, room: number) {
  if (!work.includeMemTrace) return { report: '', driftCount: 0 }
  const { driftCount, report } = await buildMemTraceReport(work.trackedFiles, work.trackedCmds, work.editEpoch)
  return { report: truncateMiddle(report, room, 'memtrace'), driftCount }
}

const smallestWorkingSet = 240

/** The files that the agent is at work on, within `room` bytes. */
export async function workingSet(work: WorkTrace, room: number) {
  if (!work.includeWorkingSet || room < smallestWorkingSet) return { section: '', restoredFiles: 0 }
  return restoreWorkingSet({ ...work, maxBytes: room })
}

/** Names and numbers of the conversation, the most needful first. */
function keptIdentifiers(
  { initialDirtyPaths, messages, trackedFiles }: CompactionSummaryInput,
  goal: string,
  rules: readonly string[],
  [maxChars, maxCount]: readonly [number, number],
): readonly string[] {
  const tracked = new Set(trackedFiles.map(({ relPath }) => plainPath(relPath)))
  const isForeign = (name: string) => {
    const path = plainPath(name)
    return initialDirtyPaths?.has(path) && !tracked.has(path)
  }
  const seen = new Set<string>()
  const kept: string[] = []
  let used = 0
  for (const text of textsByWeight(messages, [goal, ...tracked], rules)) {
    const limits = { maxChars: maxChars - used, maxCount: maxCount - kept.length, seen }
    for (const name of extractExactIdentifiers(text, limits)) {
      if (isForeign(name)) continue
      used += name.length + 2
      if (used > maxChars + 2 && kept.length > 0) return kept
      kept.push(name)
    }
    if (kept.length >= maxCount) break
  }
  return kept
}

function* textsByWeight(messages: readonly PlainMessage[], first: readonly string[], last: readonly string[]) {
  yield* first
  const newest = messages.toReversed()
  for (const { role, text } of newest) if (role === 'user') yield toldIn(text)
  for (const message of newest) {
    if (message.role === 'tool') yield* message.toolResults.map(({ text }) => text)
    if (message.role !== 'assistant') continue
    yield* message.toolCalls.map(({ name, args }) => `${name} ${args}`)
    yield message.text
  }
  yield* last
}

const plainPath = (name: string) => slashed(name).replace(/^\.\//, '')
