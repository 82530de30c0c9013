/*
 * Folds the steps of a subagent's work into its state: a timeline of thoughts, answers, commands
 * and views, and the action shown as current. Answer text gathers in `reply` until other work
 * follows and then becomes a timeline item, which keeps text and work in order. A command is
 * opened by `ask`, can get output while it runs, and is closed by `command` or by a status that
 * ends the work. The state passed in isn't changed; an empty thought or reply gives back the same
 * object.
 */
import { activityDurationMs, closeRunningThoughts } from './activity-timeline.ts'
import type { SubagentActivityDelta, SubagentState } from './agent-work.ts'
import type { ActivityItem } from './chat-session.ts'

/** The subagent after one more step of its work, which arrived at `at`. */
export function applySubagentActivityDelta(
  subagent: SubagentState,
  delta: SubagentActivityDelta,
  at: number,
): SubagentState {
  // Ends a running thought for the steps that build on it. `thought` starts from `subagent`
  // instead, because it may go on with the last one, and `output` and `moved` leave thoughts as
  // they are.
  const closed = { ...subagent, activity: closeRunningThoughts(subagent.activity, at) }
  switch (delta.kind) {
    case 'thought': {
      if (!delta.text) return subagent
      // A waiting answer becomes the last item here, so a thought after it starts a new item and
      // isn't joined to an older one.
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
    case 'told': {
      const said = sayReply(closed)
      return { ...said, activity: withItem(said, 'told', toldItem(delta.text)) }
    }
    case 'retried':
      return { ...subagent, activity: delta.activity, reply: delta.reply, currentAction: 'Working' }
    case 'ask': {
      // This comes before the command is added, because the answer precedes it in the timeline and
      // a generated id counts the items already there.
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
    case 'output': {
      const { id, output } = delta
      const isMeant = (item: ActivityItem) => item.id === id && item.running === true
      return { ...subagent, activity: subagent.activity.map((item) => (isMeant(item) ? { ...item, output } : item)) }
    }
    case 'command': {
      // Commands can overlap: when one ends, the action goes back to the latest that still runs.
      const activity = finishCommand(closed, delta, at)
      return { ...closed, activity, currentAction: activity.findLast(isRunningCommand)?.command ?? 'Working' }
    }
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
        return { ...sayReply(closed), status, endedAtMs: null, currentAction: subagent.currentAction || 'Working' }
      }
      // Whatever ends the work also ends its running items, but only `stopped` marks them as
      // interrupted. `reply` stays where it is, as no work follows it.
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

export const toldItem = (text: string) => ({ kind: 'said', text, agent: 'user', running: false }) as const

/** Moves what the subagent has answered so far into its activity, because other work follows. */
function sayReply(subagent: SubagentState): SubagentState {
  const text = subagent.reply.trim()
  const activity = text ? withItem(subagent, 'said', { kind: 'said', text, running: false }) : subagent.activity
  return { ...subagent, activity, reply: '' }
}

/**
 * Without an id of its own, an item is named by its place: the third item of `ses_a`, a command,
 * is `ses_a-cmd-3`. Steps that update an item keep its id.
 */
const withItem = ({ id, activity }: SubagentState, word: string, item: Omit<ActivityItem, 'id'>, itemId = '') => [
  ...activity,
  { id: itemId || `${id}-${word}-${activity.length + 1}`, ...item },
]

const isRunningCommand = ({ kind, running }: ActivityItem) => kind === 'command' && running === true

function finishCommand(
  subagent: SubagentState,
  { id, command, exit, timed_out: timedOut, output }: Extract<SubagentActivityDelta, { kind: 'command' }>,
  at: number,
): readonly ActivityItem[] {
  const { activity } = subagent
  const byId = id ? activity.findIndex((item) => item.id === id) : -1
  // Of two running commands with the same text, the later one is taken.
  const byCommand = activity.findLastIndex((item) => isRunningCommand(item) && item.command === command)
  // The id counts most, then the same text, then the oldest command still running. Index 0 is a
  // match, hence the comparison with `>= 0`.
  const index = [byId, byCommand, activity.findIndex(isRunningCommand)].find((found) => found >= 0)
  const ended = { exit, timedOut, output, running: false }
  const asked = index === undefined ? undefined : activity[index]
  if (index === undefined || !asked) {
    // An end that nobody asked for still shows up, as an item that is already finished and has no
    // duration.
    return withItem(subagent, 'cmd', { kind: 'command', command: command || 'command', ...ended }, id)
  }
  const durationMs = activityDurationMs(asked.startedAtMs, at)
  // The order of the spreads matters: the final output replaces what was printed so far, while the
  // id and start time of the asked item remain.
  return activity.with(index, {
    ...asked,
    ...ended,
    command: command || asked.command || 'command',
    ...(durationMs !== undefined && { durationMs }),
  })
}
