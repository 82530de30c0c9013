import { activityDurationMs, closeRunningThoughts } from '#shared/contracts/activity-timeline.ts'
import type { SubagentActivityDelta, SubagentDetail, SubagentRecord } from '#shared/contracts/agent-work.ts'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import type { AppMessage } from './transcript.ts'

/** Keeps the list of subagents, and the rows that stand for them in the transcript, up to date. */

/** The list with a record that was pushed. What it lacks stays as it was. */
export function upsertSubagent(
  subagents: readonly SubagentDetail[],
  record: SubagentRecord,
): readonly SubagentDetail[] {
  return upsert(subagents, record.id, (known) => {
    if (!known) return { ...record, activity: [] }
    const starts = [known.startedAtMs, record.startedAtMs].filter((ms) => ms > 0)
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
  subagents: readonly SubagentDetail[],
  detail: SubagentDetail,
): readonly SubagentDetail[] {
  return upsert(subagents, detail.id, (known) => ({
    ...known,
    ...detail,
    prompt: detail.prompt || (known?.prompt ?? ''),
    reply: detail.reply || (known?.reply ?? ''),
    activity: detail.activity.length > 0 ? detail.activity : (known?.activity ?? []),
  }))
}

function upsert(
  subagents: readonly SubagentDetail[],
  id: string,
  merge: (known: SubagentDetail | undefined) => SubagentDetail,
): readonly SubagentDetail[] {
  const index = subagents.findIndex((subagent) => subagent.id === id)
  if (index >= 0) return subagents.with(index, merge(subagents[index]))
  return [...subagents, merge(undefined)].toSorted((a, b) => a.startedAtMs - b.startedAtMs)
}

/** The subagent after one more step of its work, which arrived at `at`. */
export function applySubagentActivityDelta(
  subagent: SubagentDetail,
  delta: SubagentActivityDelta,
  at: number,
): SubagentDetail {
  const closed = { ...subagent, activity: closeRunningThoughts(subagent.activity, at) }
  switch (delta.kind) {
    case 'thought': {
      if (!delta.text) return subagent
      const said = sayReply(subagent)
      const last = said.activity.at(-1)
      const activity =
        last?.kind === 'thought' && last.running
          ? said.activity.with(-1, { ...last, text: (last.text ?? '') + delta.text })
          : withItem(said, 'th', { kind: 'thought', text: delta.text, running: true, startedAtMs: at })
      return { ...said, activity, currentAction: 'Thinking' }
    }
    case 'reply':
      return delta.text ? { ...closed, reply: closed.reply + delta.text, currentAction: 'Responding' } : subagent
    case 'retried':
      return { ...subagent, activity: delta.activity, reply: delta.reply, currentAction: 'Working' }
    case 'ask': {
      const said = sayReply(closed)
      const command = delta.command || 'command'
      const item = { kind: 'command', command, output: '', running: true, startedAtMs: at } as const
      return {
        ...said,
        activity: withItem(said, 'cmd', item, delta.id),
        toolCount: said.toolCount + 1,
        currentAction: delta.command || 'Working',
      }
    }
    case 'command':
      return { ...closed, activity: finishCommand(closed, delta, at) }
    case 'view': {
      const said = sayReply(closed)
      const item = { kind: 'view', path: delta.path, found: delta.found, running: false } as const
      return { ...said, activity: withItem(said, 'view', item, delta.id), toolCount: said.toolCount + 1 }
    }
    case 'moved':
      return delta.directory ? { ...subagent, directory: delta.directory } : subagent
    case 'status': {
      const { status, errorText } = delta
      if (status === 'running') {
        return { ...subagent, status, endedAtMs: null, currentAction: subagent.currentAction || 'Working' }
      }
      const stop = (item: ActivityItem) =>
        item.running ? { ...item, running: false, ...(status === 'stopped' && { interrupted: true }) } : item
      return {
        ...closed,
        status,
        activity: closed.activity.map(stop),
        endedAtMs: at,
        currentAction: '',
        waitingPermission: false,
        errorText: errorText || subagent.errorText,
      }
    }
  }
}

/** Moves what the subagent has answered so far into its activity, because other work follows. */
function sayReply(subagent: SubagentDetail): SubagentDetail {
  const text = subagent.reply.trim()
  const activity = text ? withItem(subagent, 'said', { kind: 'said', text, running: false }) : subagent.activity
  return { ...subagent, activity, reply: '' }
}

const withItem = ({ id, activity }: SubagentDetail, word: string, item: Omit<ActivityItem, 'id'>, itemId = '') => [
  ...activity,
  { id: itemId || `${id}-${word}-${activity.length + 1}`, ...item },
]

function finishCommand(
  subagent: SubagentDetail,
  { id, command, exit, timed_out: timedOut, output }: Extract<SubagentActivityDelta, { kind: 'command' }>,
  at: number,
): readonly ActivityItem[] {
  const { activity } = subagent
  const isRunning = (item: ActivityItem) => item.kind === 'command' && item.running === true
  const byId = id ? activity.findIndex((item) => item.id === id) : -1
  const byCommand = activity.findLastIndex((item) => isRunning(item) && item.command === command)
  const index = [byId, byCommand, activity.findIndex(isRunning)].find((found) => found >= 0)
  const ended = { exit, timedOut, output, running: false }
  const asked = index === undefined ? undefined : activity[index]
  if (index === undefined || !asked) {
    return withItem(subagent, 'cmd', { kind: 'command', command: command || 'command', ...ended }, id)
  }
  const durationMs = activityDurationMs(asked.startedAtMs, at)
  return activity.with(index, {
    ...asked,
    ...ended,
    command: command || asked.command || 'command',
    ...(durationMs !== undefined && { durationMs }),
  })
}

/** The transcript with its rows of subagents as the subagents are now. Rows and messages that don't change stay. */
export function applySubagentStatusToActivity(
  messages: readonly AppMessage[],
  subagents: readonly SubagentDetail[],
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

function updatedRow(row: ActivityItem, subagent: SubagentDetail, now: number): ActivityItem {
  const { status, toolCount, currentAction, waitingPermission, startedAtMs } = subagent
  const running = status === 'running'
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
  }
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
] as const

/** The same list when no entry changes. */
function mapChanged<Item>(items: readonly Item[], change: (item: Item) => Item): readonly Item[] {
  const changed = items.map(change)
  return changed.some((item, index) => item !== items[index]) ? changed : items
}
