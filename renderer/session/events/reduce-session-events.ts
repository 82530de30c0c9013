/*
 * Folds the events of a cloud session, in order, into the snapshot that the chat draws. One
 * SessionFold carries the state: begin() sets the turn and the time, and the handler for the
 * event's kind builds on them. Two corrections follow the last event: first what the backend knows
 * of the newest turn, then the check for a turn gone silent, which reads the status and time that
 * the first may have changed.
 */
import { appendTextDelta } from '#shared/contracts/activity-timeline.ts'
import type { ChatSessionSnapshot } from '#shared/contracts/chat-session.ts'
import type { ChatEventKind, ChatEventV2 } from '../../cloud/contract/events.ts'
import { isTurnStale } from '../../cloud/sync/turn-stale.ts'
import { followApproval } from './approvals.ts'
import { readMark } from './marks.ts'
import { addPrompt, startTurn } from './prompts.ts'
import { appendThinkingDelta, endEarlierAnswer, finishStreamingMessage } from './reply-activity.ts'
import { SessionFold } from './session-fold.ts'
import { showToolCall, showToolResult } from './tools.ts'

/** What the cloud has stored of a session besides its events. */
export interface SessionMeta
  extends Pick<
    ChatSessionSnapshot,
    'title' | 'teamId' | 'projectId' | 'isShared' | 'executionTarget' | 'desktopHostId' | 'branchName'
  > {
  workspace: string
  /**
   * Where seq starts. SessionFold.begin() takes the larger number, so older events don't lower it.
   */
  lastEventId: number
  /**
   * Stands in for the last activity when neither the events nor the latest turn give a time.
   */
  updatedAtMs: number
}

export interface ReduceOptions {
  defaultModel?: string
  defaultCwd?: string
  workerPid?: number | null
  /** Without it, a turn runs until an event ends it. */
  nowMs?: number
  /** The newest turn as the backend knows it, which may know more than the events tell. */
  latestTurn?: LatestTurn | null
  /** After how much silence a running turn counts as ended, instead of the usual. */
  staleIdleMs?: number
}

interface LatestTurn {
  readonly turnId: string
  /** 1 while it runs, 2 while it waits for the person; others have ended. */
  readonly state: number
  readonly updatedMs: number
}

/**
 * A session in the cloud as the chat shows it. The events come in order: the stored ones, and then what has arrived of a
 * running turn.
 */
export function reduceSessionEvents(
  sessionId: string,
  meta: SessionMeta | null,
  events: readonly ChatEventV2[],
  options: ReduceOptions = {},
): ChatSessionSnapshot {
  const fold = new SessionFold(emptySession(sessionId, meta, options))
  for (const event of events) {
    fold.begin(event)
    handlers[event.kind](fold, event)
  }
  if (options.latestTurn) followLatestTurn(fold, events, options.latestTurn)
  endStaleTurn(fold, meta, options)
  return { ...fold.session, messages: fold.messages }
}

/**
 * followLatestTurn tells the kinds that end a turn by comparing with endTurn itself, so an entry
 * that wraps it in another function would no longer count as an end.
 */
const handlers: Record<ChatEventKind, (fold: SessionFold, event: ChatEventV2) => void> = {
  user_message: addPrompt,
  started: startTurn,
  thinking_delta(fold, { text, createdAtMs }) {
    fold.growReply(createdAtMs, (reply) => appendThinkingDelta(reply, text, createdAtMs))
    fold.work()
  },
  text_delta(fold, { text, createdAtMs }) {
    fold.growReply(createdAtMs, (reply) => appendTextDelta(reply, text, createdAtMs))
    fold.work()
  },
  tool_call: showToolCall,
  tool_progress: showToolCall,
  tool_result: showToolResult,
  approval: followApproval,
  usage: noteUsage,
  completed: endTurn,
  failed: endTurn,
  cancelled: endTurn,
  unknown: readMark,
}

function emptySession(
  sessionId: string,
  meta: SessionMeta | null,
  { defaultModel = '', defaultCwd = '', workerPid = null }: ReduceOptions,
) {
  return {
    sessionId,
    seq: meta?.lastEventId ?? 0,
    status: 'ready',
    activeTurn: 0,
    title: meta?.title ?? '',
    cwd: meta?.workspace || defaultCwd,
    model: defaultModel,
    executionTarget: meta?.executionTarget,
    desktopHostId: meta?.desktopHostId,
    branchName: meta?.branchName,
    pendingPermit: null,
    todos: [],
    stats: null,
    lastError: null,
    workerPid,
    phase: null,
    phaseDetail: null,
    teamId: meta?.teamId,
    projectId: meta?.projectId,
    isShared: meta?.isShared,
  } as const
}

/**
 * The stats also go into turnStats, because usage may come before the reply it belongs to; endTurn
 * then takes them from there.
 */
function noteUsage(fold: SessionFold, { usage }: ChatEventV2) {
  if (!usage) return
  const stats = { ttftMs: usage.ttftMs ?? 0, decodeMs: usage.decodeMs ?? 0, outputTokens: usage.output }
  fold.session.stats = stats
  fold.turnStats.set(fold.turn, stats)
  const reply = fold.lastOfTurn('assistant')
  if (reply) fold.replace(reply, { ...reply, stats })
}

/**
 * Gives the reply its ending, or adds a reply when the final text is a different one. If "Looking"
 * was closed without an ending and the turn completes with "Done", then "Done" becomes a message
 * of its own; if the final text is "Looking" too, that reply just gets the ending. A repeated end
 * with the same text adds nothing.
 */
function endTurn(fold: SessionFold, { kind, text, stopReason, createdAtMs: at }: ChatEventV2) {
  const ending = stopReason || (kind === 'completed' ? 'finished' : kind)
  const stats = fold.turnStats.get(fold.turn)
  const reply = fold.openReply ?? fold.lastOfTurn('assistant')
  // What the person said meanwhile may have closed the reply already.
  if (reply?.ending === null && (reply.streaming || !text || reply.text === text)) {
    const answered = kind === 'failed' ? reply : endEarlierAnswer(reply, text)
    const ended = finishStreamingMessage(answered, { ending, text, at })
    // replace() finds a message by identity, so it needs the reply that the fold holds, not the
    // copy in answered.
    fold.replace(reply, { ...ended, stats: reply.stats ?? stats })
  } else if (text && reply?.text !== text) fold.addReply({ text, stats, ending })

  fold.session.pendingPermit = null
  fold.session.lastError = kind === 'failed' ? text || ending : null
  fold.rest('ready')
}

function followLatestTurn(fold: SessionFold, events: readonly ChatEventV2[], latest: LatestTurn) {
  const { state, turnId, updatedMs } = latest
  // Once the events tell how this turn ended, they win over what the backend says of it.
  if (events.some(({ kind, turn }) => turn === turnId && handlers[kind] === endTurn)) return
  fold.lastActivityMs = Math.max(fold.lastActivityMs, updatedMs)
  if (state === 2) fold.rest('waiting_approval')
  // Only from 'ready', because work() would clear a phase that the events have set, or undo a wait
  // for approval.
  if (state === 1 && fold.session.status === 'ready') fold.work()
}

function endStaleTurn(fold: SessionFold, meta: SessionMeta | null, { nowMs, staleIdleMs: maxIdleMs }: ReduceOptions) {
  const { session, openReply: reply } = fold
  const at = fold.lastActivityMs || (meta?.updatedAtMs ?? 0)
  const waitingApproval = session.status === 'waiting_approval'
  const isRunning = waitingApproval || session.status === 'running'
  if (nowMs === undefined || !isRunning || !isTurnStale(at, { nowMs, maxIdleMs, waitingApproval })) return
  // The end is dated to the last activity and not to now, so the silence doesn't count in the
  // reply's duration.
  if (reply) fold.replace(reply, finishStreamingMessage(reply, { ending: 'interrupted', at }))
  session.pendingPermit = null
  fold.rest('ready')
}
