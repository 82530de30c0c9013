/*
 * Merges what is reported about subagents into one list by id, then carries that list over to the
 * transcript rows that name the same ids. Pushed records and fetched details take separate ways
 * in, since only the latter bring activity. Whatever doesn't change keeps its identity all the way
 * up, from row to message to list, so callers can compare by reference.
 */
import { activityDurationMs } from '#shared/contracts/activity-timeline.ts'
import type { SubagentRecord, SubagentState } from '#shared/contracts/agent-work.ts'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import type { AppMessage } from './transcript.ts'

/** Keeps the list of subagents, and the rows that stand for them in the transcript, up to date. */

/** The list with a record that was pushed. What it lacks stays as it was. */
export function upsertSubagent(subagents: readonly SubagentState[], record: SubagentRecord): readonly SubagentState[] {
  return upsert(subagents, record.id, (known) => {
    if (!known) return { ...record, activity: [] }
    // A start of 0 means unknown and must not win the minimum: 0 and 5000 give 5000, while 7000
    // and 5000 also give 5000. With no known start it stays 0, as `Math.min()` of nothing would be
    // Infinity.
    const starts = [known.startedAtMs, record.startedAtMs].filter((ms) => ms > 0)
    // Empty texts don't wipe known ones, and the tool count never falls: 7 known and 5 pushed
    // stays 7.
    return {
      ...known,
      ...record,
      prompt: record.prompt || known.prompt,
      reply: record.reply || known.reply,
      directory: record.directory || known.directory,
      startedAtMs: starts.length > 0 ? Math.min(...starts) : 0,
      toolCount: Math.max(known.toolCount, record.toolCount),
    }
  })
}

/** The list with a subagent that was fetched with its activity. */
export function upsertSubagentDetail(
  subagents: readonly SubagentState[],
  detail: SubagentState,
): readonly SubagentState[] {
  // An empty activity list keeps the known one. Start and tool count are taken from the detail as
  // they are, unlike with a pushed record.
  return upsert(subagents, detail.id, (known) => ({
    ...known,
    ...detail,
    prompt: detail.prompt || (known?.prompt ?? ''),
    reply: detail.reply || (known?.reply ?? ''),
    activity: detail.activity.length > 0 ? detail.activity : (known?.activity ?? []),
  }))
}

function upsert(
  subagents: readonly SubagentState[],
  id: string,
  merge: (known: SubagentState | undefined) => SubagentState,
): readonly SubagentState[] {
  const index = subagents.findIndex((subagent) => subagent.id === id)
  // A known entry keeps its place even if its start changes; the list is sorted only when a new
  // one joins.
  if (index >= 0) return subagents.with(index, merge(subagents[index]))
  return [...subagents, merge(undefined)].toSorted((a, b) => a.startedAtMs - b.startedAtMs)
}

/** The transcript with its rows of subagents as the subagents are now. Rows and messages that don't change stay. */
export function applySubagentStatusToActivity(
  messages: readonly AppMessage[],
  subagents: readonly SubagentState[],
  now: number,
): readonly AppMessage[] {
  if (subagents.length === 0) return messages
  const byId = new Map(subagents.map((subagent) => [subagent.id, subagent]))
  return mapChanged(messages, (message) => {
    if (message.role !== 'assistant') return message
    const activity = mapChanged(message.activity, (row) => {
      const subagent = row.kind === 'subagent' && row.subagentId ? byId.get(row.subagentId) : undefined
      return subagent ? updatedRow(row, subagent, now) : row
    })
    return activity === message.activity ? message : { ...message, activity }
  })
}

function updatedRow(row: ActivityItem, subagent: SubagentState, now: number): ActivityItem {
  const { status, toolCount, currentAction, waitingPermission, startedAtMs, resumesAtMs } = subagent
  const running = status === 'running'
  // A running subagent without an end is measured up to `now`, so its row can change with each
  // call.
  const endedAtMs = subagent.endedAtMs ?? (running ? now : 0)
  const durationMs = activityDurationMs(startedAtMs, endedAtMs) ?? row.durationMs
  const updated: ActivityItem = {
    ...row,
    agent: subagent.agent || row.agent,
    description: subagent.description || row.description,
    directory: subagent.directory || row.directory,
    status,
    running,
    interrupted: status === 'stopped',
    toolCount,
    currentAction,
    waitingPermission,
    ...(startedAtMs > 0 && { startedAtMs }),
    ...(durationMs !== undefined && { durationMs }),
    ...(resumesAtMs !== undefined && { resumesAtMs }),
  }
  // Only these fields decide whether the row is replaced. A new description alone leaves the old
  // row; it comes along once a listed field differs.
  return shownFields.every((field) => updated[field] === row[field]) ? row : updated
}

const shownFields = [
  'running',
  'status',
  'directory',
  'toolCount',
  'currentAction',
  'waitingPermission',
  'durationMs',
  'resumesAtMs',
] as const

/** The same list when no entry changes. */
function mapChanged<Item>(items: readonly Item[], change: (item: Item) => Item): readonly Item[] {
  const changed = items.map(change)
  // Compares by identity, so `change` must return the very item it got when there is nothing to
  // update.
  return changed.some((item, index) => item !== items[index]) ? changed : items
}
