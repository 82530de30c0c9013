/*
 * Puts together the schemas of the first generation and ends in two tables, `agentMethods` and
 * `clientMethods`, that map a method's name to its `params` and, where an answer is due, its
 * `result`. Small records come first and are built into larger ones: content blocks go into tool
 * calls, both go into `AcpSessionUpdate`, and that goes into `session/update`. The constants are
 * evaluated as the module loads, so each has to stand above its first use. Kinds are mostly closed
 * here: an update with an unknown `sessionUpdate` fails. Both tables spread the shared methods
 * first, so an entry of the same name below would replace the shared one.
 */
import { Schema } from 'effect'
import {
  AcpCompactionStatus,
  AcpElicitationCapabilities,
  AcpImplementationInfo,
  AcpProtocolVersion,
  AcpResourceContents,
  AcpSessionOpenStatus,
  AcpUsage,
  aboutConfig,
  annotations,
  configChoices,
  NamedValue,
  Nothing,
  OfMethod,
  OfSession,
  PermissionResult,
  PromptSuggestionCapabilities,
  SystemPromptCapabilities,
  sessionState,
  agentMethods as sharedAgentMethods,
  clientMethods as sharedClientMethods,
  sharedUpdates,
} from './common.ts'
import { AcpElicitationValue, elicitation } from './elicitation.ts'
import {
  ability,
  anything,
  count,
  flag,
  integer,
  is,
  list,
  mapOf,
  nullable,
  number,
  oneOf,
  optional,
  record,
  text,
  variants,
  word,
} from './shape.ts'

/** The first generation of the protocol. */

const annotated = { annotations: nullable(record({ ...annotations, priority: nullable(number) })) }
/**
 * A closed list: a block of type `_own` fails, and with it the whole update or prompt that holds
 * it.
 */
export const AcpContentBlock = variants(
  record({ type: is('text'), text, ...annotated }),
  record({ type: is('image'), data: text, mimeType: text, uri: nullable(text), ...annotated }),
  record({ type: is('audio'), data: text, mimeType: text, ...annotated }),
  record({
    type: is('resource_link'),
    name: text,
    uri: text,
    title: nullable(text),
    description: nullable(text),
    mimeType: nullable(text),
    size: nullable(integer),
    ...annotated,
  }),
  record({ type: is('resource'), resource: AcpResourceContents, ...annotated }),
)
export type AcpContentBlock = typeof AcpContentBlock.Type

/**
 * A diff covers a single `path` and must bring `newText`, while `oldText` may be null or left out.
 * The second generation lists file changes instead.
 */
const AcpToolCallContent = variants(
  record({ type: is('content'), content: AcpContentBlock }),
  record({ type: is('diff'), path: text, oldText: nullable(text), newText: text }),
  record({ type: is('terminal'), terminalId: text }),
  record({ type: is('session'), sessionId: text }),
)

const AcpToolKind = oneOf([
  ...['read', 'edit', 'delete', 'move', 'search', 'execute', 'think', 'fetch', 'switch_mode', 'other'],
] as const)
/**
 * `cancelled` isn't among these, so an update with that status fails here although the second
 * generation takes it.
 */
const AcpToolCallStatus = oneOf(['pending', 'in_progress', 'completed', 'failed'])
/**
 * Takes 0 as a line, which the second generation refuses.
 */
const AcpToolCallLocation = record({ path: text, line: nullable(count) })
/**
 * `anything` already accepts null, so `optional` is enough to let these be null or left out.
 */
const toolCallData = { rawInput: optional(anything), rawOutput: optional(anything) }

/**
 * Plain fields rather than a record, because they are spread beside the tag in `tool_call_update`
 * and also form the `toolCall` of a permission request. Only the id is required: an update may
 * bring nothing but what it changes.
 */
const toolCallUpdate = {
  toolCallId: text,
  name: nullable(text),
  title: nullable(text),
  kind: nullable(AcpToolKind),
  status: nullable(AcpToolCallStatus),
  content: nullable(list(AcpToolCallContent)),
  locations: nullable(list(AcpToolCallLocation)),
  ...toolCallData,
}

const AcpPlanEntry = record({
  content: text,
  priority: oneOf(['high', 'medium', 'low']),
  status: oneOf(['pending', 'in_progress', 'completed']),
})

/**
 * An option calls its own key `id`, while the requests that set one call it `configId`.
 */
const AcpSessionConfigOption = variants(
  record({
    type: is('select'),
    id: text,
    ...aboutConfig,
    currentValue: text,
    options: configChoices({ group: text }),
  }),
  record({ type: is('boolean'), id: text, ...aboutConfig, currentValue: flag }),
)
/** Without a type it's the id of a choice. */
const configValues = [
  { type: is('boolean'), value: flag },
  { type: optional(text), value: text },
] as const
/**
 * The schema doesn't tie `currentModeId` to the ids in `availableModes`; a reader has to look it
 * up and be ready to find nothing.
 */
const AcpSessionModeState = record({
  currentModeId: text,
  availableModes: list(record({ id: text, name: text, description: nullable(text) })),
})
const AcpAvailableCommand = record({ name: text, description: text, input: nullable(record({ hint: text })) })

/**
 * `messageId` may be missing or null in this generation, so chunks can't be grouped by it alone.
 */
const chunk = { content: AcpContentBlock, messageId: nullable(text) }

/**
 * `tool_call` demands a title and takes its other fields mostly as `optional`, so `kind: null`
 * fails there, while `tool_call_update` accepts it through `nullable`. The shared updates come
 * last and are given this generation's own content block and session state.
 */
export const AcpSessionUpdate = variants(
  record({ sessionUpdate: is('user_message_chunk'), ...chunk }),
  record({ sessionUpdate: is('agent_message_chunk'), ...chunk }),
  record({ sessionUpdate: is('agent_thought_chunk'), ...chunk }),
  record({
    sessionUpdate: is('tool_call'),
    toolCallId: text,
    title: text,
    name: nullable(text),
    kind: optional(AcpToolKind),
    status: optional(AcpToolCallStatus),
    content: optional(list(AcpToolCallContent)),
    locations: optional(list(AcpToolCallLocation)),
    ...toolCallData,
  }),
  record({ sessionUpdate: is('tool_call_update'), ...toolCallUpdate }),
  record({ sessionUpdate: is('plan'), entries: list(AcpPlanEntry) }),
  record({
    sessionUpdate: is('plan_update'),
    plan: variants(
      record({ type: is('items'), planId: text, entries: list(AcpPlanEntry) }),
      record({ type: is('markdown'), planId: text, content: text, path: nullable(text) }),
    ),
  }),
  record({ sessionUpdate: is('available_commands_update'), availableCommands: list(AcpAvailableCommand) }),
  record({ sessionUpdate: is('current_mode_update'), currentModeId: text }),
  record({ sessionUpdate: is('config_option_update'), configOptions: list(AcpSessionConfigOption) }),
  record({
    sessionUpdate: is('compaction_update'),
    compactionId: text,
    status: AcpCompactionStatus,
    summary: nullable(list(AcpContentBlock)),
    error: nullable(text),
  }),
  ...sharedUpdates(AcpContentBlock, record(sessionState)),
)

/**
 * A plain union, since the server that is started by a `command` has no `type` and the three
 * records share no tag. That one must name `args` and `env` even when they are empty lists.
 */
const AcpMcpServer = Schema.Union([
  record({ type: oneOf(['http', 'sse']), name: text, url: text, headers: list(NamedValue) }),
  record({ type: is('acp'), name: text, serverId: text }),
  record({ name: text, command: text, args: list(text), env: list(NamedValue) }),
])
/**
 * Kept apart from `setup` because `session/options` takes the folders without the rest.
 */
const folders = { cwd: text, additionalDirectories: optional(list(text)) }
/**
 * `mcpServers` is left to each method: `session/new` and `session/load` require the list,
 * `session/resume` and `session/fork` don't. Each entry of `configValues` becomes a record with a
 * `configId`, so `{ configId: 'a', value: 'b' }` passes as the id of a choice, but `{ configId:
 * 'a', value: true }` fails, because a flag needs `type: 'boolean'`.
 */
const setup = {
  ...folders,
  systemPrompt: nullable(record({ mode: word('append', 'override'), content: list(AcpContentBlock) })),
  configOptions: optional(list(Schema.Union(configValues.map((value) => record({ configId: text, ...value }))))),
}
/**
 * Loading and resuming answer with just these fields, as the caller already knows the session. New
 * and forked sessions add their `sessionId`.
 */
const opened = { modes: nullable(AcpSessionModeState), configOptions: nullable(list(AcpSessionConfigOption)) }

const aboutAuth = { id: text, name: text, description: nullable(text) }
/**
 * The second record has no `type` and would fit a terminal method too, so the narrower one stands
 * first and keeps `args` and `env`.
 */
const AcpAuthMethod = Schema.Union([
  record({ type: is('terminal'), ...aboutAuth, args: optional(list(text)), env: optional(mapOf(text)) }),
  record(aboutAuth),
])

/**
 * Support is told in two ways. `terminal` and the `fs` fields are flags, so `terminal: {}` fails;
 * an `ability` is a record, so `plan: {}` says yes and `plan: true` fails.
 */
const AcpClientCapabilities = record({
  fs: optional(record({ readTextFile: optional(flag), writeTextFile: optional(flag) })),
  terminal: optional(flag),
  session: nullable(
    record({
      compaction: ability,
      configOptions: nullable(record({ boolean: ability })),
      notices: ability,
      promptSuggestions: nullable(PromptSuggestionCapabilities),
      cursors: ability,
    }),
  ),
  subagents: ability,
  plan: ability,
  auth: optional(record({ terminal: optional(flag) })),
  elicitation: nullable(AcpElicitationCapabilities),
})

/**
 * A flag can say no with `false`, as in `loadSession: false`. An ability such as `resume` has no
 * such value: an agent without it leaves it out or sends null.
 */
const AcpAgentCapabilities = record({
  loadSession: optional(flag),
  promptCapabilities: optional(
    record({ image: optional(flag), audio: optional(flag), embeddedContext: optional(flag) }),
  ),
  mcpCapabilities: optional(record({ http: optional(flag), sse: optional(flag), acp: optional(flag) })),
  sessionCapabilities: optional(
    record({
      list: ability,
      delete: ability,
      additionalDirectories: ability,
      systemPrompt: nullable(SystemPromptCapabilities),
      fork: ability,
      archive: ability,
      status: ability,
      options: ability,
      title: ability,
      resume: ability,
      close: ability,
    }),
  ),
  auth: optional(record({ status: ability, logout: ability })),
  providers: ability,
})

/** What we ask the agent. */
export const agentMethods = {
  ...sharedAgentMethods,
  initialize: {
    params: record({
      protocolVersion: AcpProtocolVersion,
      clientCapabilities: optional(AcpClientCapabilities),
      clientInfo: nullable(AcpImplementationInfo),
    }),
    result: record({
      protocolVersion: AcpProtocolVersion,
      agentCapabilities: optional(AcpAgentCapabilities),
      authMethods: optional(list(AcpAuthMethod)),
      agentInfo: nullable(AcpImplementationInfo),
    }),
  },
  authenticate: { params: OfMethod, result: Nothing },
  logout: { params: Nothing, result: Nothing },
  'session/new': {
    params: record({ ...setup, mcpServers: list(AcpMcpServer) }),
    result: record({ sessionId: text, ...opened }),
  },
  'session/load': {
    params: record({ sessionId: text, ...setup, mcpServers: list(AcpMcpServer) }),
    result: record(opened),
  },
  'session/resume': {
    params: record({ sessionId: text, ...setup, mcpServers: optional(list(AcpMcpServer)) }),
    result: record(opened),
  },
  'session/fork': {
    params: record({
      sessionId: text,
      cursorId: nullable(text),
      ...setup,
      mcpServers: optional(list(AcpMcpServer)),
    }),
    result: record({ sessionId: text, ...opened }),
  },
  'session/options': { params: record({ ...folders, sessionId: nullable(text) }), result: record(opened) },
  'session/status': { params: OfSession, result: record({ status: AcpSessionOpenStatus }) },
  'session/set_mode': { params: record({ sessionId: text, modeId: text }), result: Nothing },
  'session/set_config_option': {
    params: Schema.Union(configValues.map((value) => record({ sessionId: text, configId: text, ...value }))),
    result: record({ configOptions: list(AcpSessionConfigOption) }),
  },
  'session/prompt': {
    params: record({ sessionId: text, prompt: list(AcpContentBlock) }),
    result: record({
      stopReason: oneOf(['end_turn', 'max_tokens', 'max_turn_requests', 'refusal', 'cancelled']),
      usage: nullable(AcpUsage),
    }),
  },
}

const OfTerminal = record({ sessionId: text, terminalId: text })
/**
 * Plain fields, as they are used at two depths: `terminal/wait_for_exit` answers with them
 * directly, while `terminal/output` nests them under an `exitStatus` that may be null or left out.
 * The exit code can't be negative here.
 */
const exitStatus = { exitCode: nullable(count), signal: nullable(text) }

/** What the agent asks us, or tells. */
export const clientMethods = {
  ...sharedClientMethods,
  'session/update': { params: record({ sessionId: text, update: AcpSessionUpdate }) },
  'session/request_permission': {
    params: record({
      sessionId: text,
      toolCall: record(toolCallUpdate),
      options: list(
        record({
          optionId: text,
          name: text,
          kind: oneOf(['allow_once', 'allow_always', 'reject_once', 'reject_always']),
        }),
      ),
    }),
    result: PermissionResult,
  },
  'elicitation/create': elicitation({
    choices: list,
    textLimits: { pattern: nullable(text), format: nullable(oneOf(['email', 'uri', 'date', 'date-time'])) },
    // Both keys may be left out, so `requestedSchema: {}` is a valid form in this generation.
    schema: (properties) => ({ type: optional(is('object')), properties: optional(properties) }),
    requestId: Schema.NullOr(Schema.Union([integer, text])),
    answer: AcpElicitationValue,
  }),
  'fs/read_text_file': {
    params: record({ sessionId: text, path: text, line: nullable(count), limit: nullable(count) }),
    result: record({ content: text }),
  },
  'fs/write_text_file': { params: record({ sessionId: text, path: text, content: text }), result: Nothing },
  'terminal/create': {
    params: record({
      sessionId: text,
      command: text,
      args: optional(list(text)),
      env: optional(list(NamedValue)),
      cwd: nullable(text),
      outputByteLimit: nullable(count),
    }),
    result: record({ terminalId: text }),
  },
  'terminal/output': {
    params: OfTerminal,
    result: record({ output: text, truncated: flag, exitStatus: nullable(record(exitStatus)) }),
  },
  'terminal/wait_for_exit': { params: OfTerminal, result: record(exitStatus) },
  'terminal/release': { params: OfTerminal, result: Nothing },
  'terminal/kill': { params: OfTerminal, result: Nothing },
}
