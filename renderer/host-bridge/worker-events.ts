/*
 * Turns an untyped message from the host into a typed `AgentWorkerEvent`, or into null.
 * `decodeWorkerEvent` picks an entry of the `readers` table by the message's `kind`, and that
 * entry builds a new event from the fields it knows. Many entries are maps from field to field
 * reader, given to `recordReader`; others are functions, for instance where a message that says
 * too little has to give null. The readers below the table serve such functions and are looked up
 * only when a message is read.
 */
import {
  decodeBackgroundJob,
  decodeSessionWakeup,
  decodeSubagentActivityDelta,
  decodeSubagentRecord,
  decodeSubagentState,
  hasTimedOut,
  workStatus,
} from '#shared/contracts/agent-work.ts'
import type { UpdateState } from '#shared/contracts/build.ts'
import { decodeTurnStats } from '#shared/contracts/turn-stats.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import { type JsonRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { flag, list, maybeFlag, number, oneOf, recordReader, text, trimmed } from '#shared/json/readers.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { darklit } from '#shared/theme/darklit.ts'

type Kind = AgentWorkerEvent['kind']
/**
 * Narrows the union to the event of one kind. The table's type uses it to tie each key to its own
 * event, so a reader that stands under the wrong kind doesn't compile.
 */
type EventOf<K extends Kind> = Extract<AgentWorkerEvent, { kind: K }>

/** Reads what the host pushes on the agent channel. Null for what the page has no use for, or what says too little. */
export function decodeWorkerEvent(value: unknown): AgentWorkerEvent | null {
  const told = recordOf(value)
  const kind = textOf(told?.kind) ?? ''
  // `Object.hasOwn` keeps out inherited names: for the kind `toString`, a plain lookup would find
  // a function and call it.
  if (!told || !Object.hasOwn(readers, kind)) return null
  // The check above doesn't narrow a string for the compiler, hence the cast. The optional call is
  // there because the table's type lets a kind go without a reader.
  return readers[kind as keyof typeof readers]?.(told) ?? null
}

/**
 * An id is trimmed, and a blank one counts as missing.
 */
const conversationId = trimmedTextOf
/**
 * The longest title made from a prompt, in UTF-16 units: 70 letters are cut to 60.
 */
const AS_TITLE = 60

/**
 * Gives true or undefined, never false; a 1 or the text `true` counts as undefined, too.
 */
const ifTrue = (value: unknown) => value === true || undefined

/** Questions have no line here: they come as events of the workspace too. */
const readers: { readonly [K in Kind]?: (told: JsonRecord) => EventOf<K> | null } = {
  auth: recordReader<EventOf<'auth'>>({
    // Takes no notice of the value it gets and writes the literal, by which the members of the
    // union are told apart.
    kind: () => 'auth',
    state: oneOf(['signed_in', 'checking', 'local_only', 'signed_out'], 'signed_out'),
    accountId: text(),
    email: text(),
    label: text(),
    hasEnded: maybeFlag,
  }),
  // The arrow function matters: `readUpdateState` is a constant declared further down, and naming
  // it directly here would throw while the module loads. It reads a plain `UpdateState`, so the
  // kind is added here.
  update: (told) => ({ kind: 'update', ...readUpdateState(told) }),
  cwd: recordReader<EventOf<'cwd'>>({
    kind: () => 'cwd',
    cwd: text(),
    recentCwds: list(textOf),
    isChosen: ifTrue,
    conversationId,
  }),
  creditsRefresh: () => ({ kind: 'creditsRefresh' }),
  appVersion({ version }) {
    const label = trimmedTextOf(version)
    return label ? { kind: 'appVersion', version: label } : null
  },
  // Lets a single theme through and passes on the constant's id instead of the received text.
  colorTheme: ({ colorTheme }) =>
    trimmedTextOf(colorTheme) === darklit.id ? { kind: 'colorTheme', colorTheme: darklit.id } : null,

  programmatic_prompt(told) {
    // A conversation and some words are required; whatever else is missing gets a default. The
    // title is cut from the trimmed prompt, so leading spaces don't use up its length.
    const id = conversationId(told.conversationId)
    const prompt = trimmedTextOf(told.text)
    if (!id || !prompt) return null
    return {
      kind: 'programmatic_prompt',
      conversationId: id,
      text: prompt,
      model: textOf(told.model) ?? AGENT_TAVIK_MODEL_OPTION_ID,
      title: textOf(told.title) ?? prompt.slice(0, AS_TITLE),
      cwd: textOf(told.cwd) ?? '',
      focusConversation: told.focusConversation === true,
    }
  },
  programmatic_ui_sync: recordReader<EventOf<'programmatic_ui_sync'>>({
    kind: () => 'programmatic_ui_sync',
    selectedModel: trimmedTextOf,
    conversationId,
  }),
  prompted: recordReader<EventOf<'prompted'>>({
    kind: () => 'prompted',
    text: text(),
    model: text(),
    turnId: text(),
    conversationId,
  }),
  // The id is renamed to `id` so that the function `conversationId` stays within reach in the
  // body.
  error({ message, turnId, conversationId: id }) {
    const reason = trimmedTextOf(message)
    if (!reason) return null
    return { kind: 'error', message: reason, turnId: trimmedTextOf(turnId), conversationId: conversationId(id) }
  },

  turn_started: recordReader<EventOf<'turn_started'>>({
    kind: () => 'turn_started',
    sessionId: text(),
    autonomous: flag(),
    conversationId,
  }),
  // `readTurnStatus` makes a blank phase an empty text, which is what drops the message here.
  turn_status(told) {
    const status = readTurnStatus(told)
    return status.phase ? status : null
  },
  steered: recordReader<EventOf<'steered'>>({ kind: () => 'steered', turnId: trimmedTextOf, conversationId }),
  answer_started: recordReader<EventOf<'answer_started'>>({
    kind: () => 'answer_started',
    again: flag(),
    conversationId,
  }),
  thought: recordReader<EventOf<'thought'>>({ kind: () => 'thought', text: text(), conversationId }),
  reply: recordReader<EventOf<'reply'>>({ kind: () => 'reply', text: text(), conversationId }),
  ask: recordReader<EventOf<'ask'>>({ kind: () => 'ask', command: text(), ticket: number(), conversationId }),
  command_output: recordReader<EventOf<'command_output'>>({
    kind: () => 'command_output',
    command: text(),
    ticket: number(),
    output: text(),
    conversationId,
  }),
  // `hasTimedOut` needs the whole message, not one field, so this flag is added outside
  // `readCommand`.
  command: (told) => ({ ...readCommand(told), timed_out: hasTimedOut(told) }),
  view: recordReader<EventOf<'view'>>({
    kind: () => 'view',
    path: text(),
    found: flag(),
    output: textOf,
    conversationId,
  }),
  reverted: recordReader<EventOf<'reverted'>>({
    kind: () => 'reverted',
    files: flag(),
    skippedFiles: list(textOf),
    unclearFiles: list(textOf),
    putBack: maybeFlag,
    keepsWords: maybeFlag,
    conversationId,
  }),
  ended: recordReader<EventOf<'ended'>>({
    kind: () => 'ended',
    ending: text('finished'),
    text: text(),
    // Turns a null into undefined, which is what the optional field takes. Stats with nothing but
    // `ttftMs: 0` come out as none.
    stats: (value) => decodeTurnStats(value) ?? undefined,
    turnId: trimmedTextOf,
    isByProgram: ifTrue,
    conversationId,
  }),

  subagent_spawned: recordReader<EventOf<'subagent_spawned'>>({
    kind: () => 'subagent_spawned',
    ticket: number(),
    id: text(),
    parentSessionId: text(),
    agent: text('general'),
    description: text('Subagent'),
    prompt: text(),
    directory: text(),
    status: workStatus,
    output: text(),
    conversationId,
  }),
  subagent_update(told) {
    const subagent = decodeSubagentRecord(told.subagent)
    // This constant hides the outer function of the same name, so the reader has to be called as
    // `trimmedTextOf`. Spreading a missing id adds no key to the event.
    const conversationId = trimmedTextOf(told.conversationId)
    return subagent && { kind: 'subagent_update', subagent, ...(conversationId && { conversationId }) }
  },
  subagent_activity(told) {
    const subagentId = trimmedTextOf(told.subagentId)
    const delta = decodeSubagentActivityDelta(told.delta)
    // Both parts are needed: a step of an unknown kind is dropped even when the subagent's id is
    // fine.
    return subagentId && delta ? { kind: 'subagent_activity', subagentId, delta } : null
  },
  subagents_sync: recordReader<EventOf<'subagents_sync'>>({
    kind: () => 'subagents_sync',
    parentSessionId: text(),
    subagents: list(decodeSubagentState),
    conversationId: textOf, // a new chat has the empty one
  }),
  job_update(told) {
    const job = decodeBackgroundJob(told.job)
    return job && { kind: 'job_update', job }
  },
  jobs_sync: recordReader<EventOf<'jobs_sync'>>({
    // As with the subagents, `textOf` keeps the empty id of a new chat, which `trimmedTextOf`
    // would turn into a missing one.
    kind: () => 'jobs_sync',
    parentSessionId: text(),
    jobs: list(decodeBackgroundJob),
    conversationId: textOf,
  }),
  session_wakeups_sync: recordReader<EventOf<'session_wakeups_sync'>>({
    kind: () => 'session_wakeups_sync',
    conversationId: text(),
    sessionId: text(),
    wakeups: list(decodeSessionWakeup),
    notify: flag(),
  }),
}

/**
 * An unknown word becomes the last argument of its `oneOf`: the status `downloading` reads as
 * `idle`, so the page sees no update under way.
 */
const readUpdateState = recordReader<UpdateState>({
  status: oneOf(['idle', 'checking', 'up_to_date', 'available', 'updating', 'ready', 'error'], 'idle'),
  channel: oneOf(['production', 'dev'], 'dev'),
  currentVersion: text(),
  currentBuild: number(),
  currentCommit: text(),
  latestVersion: text(),
  latestBuild: number(),
  latestCommit: text(),
  summary: text(),
  canAutoApply: flag(),
  autoApplyMode: oneOf(['rebuild', 'download', 'reload', 'external_store', 'none'], 'none'),
  detail: text(),
})

const readTurnStatus = recordReader<EventOf<'turn_status'>>({
  kind: () => 'turn_status',
  phase: trimmed(),
  detail: trimmedTextOf,
  servedName: trimmedTextOf,
  sessionId: trimmedTextOf,
  conversationId,
})

/**
 * `Omit` makes the compiler accept a reader without `timed_out`; the `command` entry supplies it.
 */
const readCommand = recordReader<Omit<EventOf<'command'>, 'timed_out'>>({
  kind: () => 'command',
  command: text(),
  exit: number(),
  output: text(),
  conversationId,
})
