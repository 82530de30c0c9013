/*
 * Puts together the schemas of the second generation, with the same two tables at the end as
 * v1.ts. Records are mostly joined by `openVariants`: a known tag must fit its own record, while
 * an unknown text in the tag lets any record through with nothing else checked. Code that reads
 * these values therefore needs a branch for kinds it doesn't know, and can't count on their
 * fields. `state` and `toolCallUpdate` are plain fields, because each is used both in a session
 * update and in a method's own params or result. Constants must stand above their first use, since
 * they are evaluated as the module loads.
 */
import { Schema } from 'effect'
import {
  AcpCompactionStatus,
  AcpElicitationCapabilities,
  AcpImplementationInfo,
  AcpProtocolVersion,
  AcpResourceContents,
  AcpSessionOpenStatus,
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
  nullable,
  number,
  openVariants,
  optional,
  record,
  some,
  text,
  word,
} from './shape.ts'

/** The second generation of the protocol. Agents may use kinds of their own almost everywhere. */

const priority = number.check(Schema.isBetween({ minimum: 0, maximum: 1 }))
/**
 * The priority has to lie from 0 to 1, both included, so 1.5 makes the whole block fail. The first
 * generation takes any number.
 */
const annotated = { annotations: nullable(record({ ...annotations, priority: nullable(priority) })) }
/**
 * `word` lists its texts for the reader only and accepts every text, so a theme other than `light`
 * and `dark` passes too.
 */
const AcpIcon = record({
  src: text,
  mimeType: nullable(text),
  sizes: nullable(list(text)),
  theme: nullable(word('light', 'dark')),
})
/**
 * `{ type: '_own' }` passes as an unknown kind, but `{ type: 'text' }` without its `text` fails,
 * as a known kind can't fall back to the open one.
 */
export const AcpContentBlock = openVariants(
  'type',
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
    size: nullable(count),
    icons: nullable(list(AcpIcon)),
    ...annotated,
  }),
  record({ type: is('resource'), resource: AcpResourceContents, ...annotated }),
  record({ type: is('skill'), name: text }),
)

const changed = { fileType: nullable(word('text', 'binary', 'directory', 'symlink')), mimeType: nullable(text) }
/**
 * Moving and copying need `oldPath` besides `path`. An operation that isn't known passes even
 * without a `path`, so check the operation before reading it.
 */
const AcpFileChange = openVariants(
  'operation',
  record({ operation: is('add'), path: text, ...changed }),
  record({ operation: is('delete'), path: text, ...changed }),
  record({ operation: is('modify'), path: text, ...changed }),
  record({ operation: is('move'), oldPath: text, path: text, ...changed }),
  record({ operation: is('copy'), oldPath: text, path: text, ...changed }),
)

/**
 * `some` refuses a diff with an empty list of changes. The `patch` comes on top of the changes and
 * can't replace them.
 */
const AcpToolCallContent = openVariants(
  'type',
  record({ type: is('content'), content: AcpContentBlock }),
  record({
    type: is('diff'),
    changes: some(AcpFileChange),
    patch: nullable(record({ format: word('git_patch'), text })),
  }),
  record({ type: is('terminal'), terminalId: text }),
  record({ type: is('session'), sessionId: text }),
)

/** Lines are counted from 1. */
const line = integer.check(Schema.isGreaterThanOrEqualTo(1))
/**
 * Told for a single tool call or terminal, not once for the whole agent. The requests that go with
 * it are `tool_call/cancel` and `terminal/cancel`.
 */
const Cancellable = record({ cancel: ability })
/**
 * This generation has no `tool_call` kind that opens a call with a title, so the first news of a
 * call may hold nothing but its id. Status and kind are open texts, and a reader has to cope with
 * ones it has never seen.
 */
const toolCallUpdate = {
  toolCallId: text,
  name: nullable(text),
  title: nullable(text),
  kind: nullable(text),
  status: nullable(word('pending', 'in_progress', 'paused', 'completed', 'failed', 'cancelled')),
  content: nullable(list(AcpToolCallContent)),
  locations: nullable(list(record({ path: text, line: nullable(line) }))),
  rawInput: optional(anything),
  rawOutput: optional(anything),
  capabilities: nullable(Cancellable),
}

const AcpPlanEntry = record({
  content: text,
  priority: word('high', 'medium', 'low'),
  status: word('pending', 'in_progress', 'completed', 'cancelled'),
})

/**
 * A `select` without a single choice fails. The key is `configId`, the same name that the requests
 * use for setting an option.
 */
const AcpSessionConfigOption = openVariants(
  'type',
  record({
    type: is('select'),
    configId: text,
    ...aboutConfig,
    currentValue: text,
    options: configChoices({ groupId: text }).check(Schema.isMinLength(1)),
  }),
  record({ type: is('boolean'), configId: text, ...aboutConfig, currentValue: flag }),
)
/**
 * The type has to be named here: `{ configId: 'a', value: 'b' }` passes in the first generation
 * and fails in this one, which wants `type: 'id'` beside it.
 */
const configValues = [
  { type: is('id'), value: text },
  { type: is('boolean'), value: flag },
] as const

/**
 * The input of a command is open as well, so look at its `type` before reading `hint`.
 */
const AcpAvailableCommand = openVariants(
  'type',
  record({
    type: is('command'),
    name: text,
    description: text,
    input: nullable(openVariants('type', record({ type: is('text'), hint: text }))),
  }),
  record({ type: is('skill'), name: text, description: text, path: nullable(text) }),
)

/**
 * The last member accepts whatever comes, so the data of an error can't make a state fail. The
 * first two record the shapes that are known.
 */
const AcpErrorData = Schema.Union([
  record({ requested: AcpProtocolVersion, supported: list(AcpProtocolVersion) }),
  OfSession,
  anything,
])

/** A turn ends with the state `idle`. In the background something may go on. */
const state = {
  ...sessionState,
  error: nullable(Schema.Struct({ code: integer, message: text, data: nullable(AcpErrorData) })),
  background: nullable(
    list(
      openVariants(
        'type',
        record({ type: is('terminal'), terminalId: text }),
        record({ type: is('tool_call'), toolCallId: text }),
        record({ type: is('subagent'), sessionId: text }),
      ),
    ),
  ),
}

/**
 * Unlike in the first generation, `messageId` is required, so a chunk can be matched to its
 * message. A chunk holds one block.
 */
const chunk = { messageId: text, content: AcpContentBlock }
/**
 * The whole message holds a list of blocks instead, which may also be null, empty or left out.
 */
const whole = { messageId: text, content: nullable(list(AcpContentBlock)) }
/**
 * A terminal of 0 columns or 65,536 rows is refused, and the whole `terminal_update` with it.
 */
const side = integer.check(Schema.isBetween({ minimum: 1, maximum: 65_535 }))

/**
 * `tool_call`, `plan` and `current_mode_update` have no record of their own in this list, so they
 * would pass unchecked as unknown kinds. The shared updates are spread into the same call, which
 * makes their tags known too: a `usage_update` with `used: -1` fails instead of slipping through
 * as an unknown one. They are given the fuller `state` of this generation.
 */
export const AcpSessionUpdate = openVariants(
  'sessionUpdate',
  record({ sessionUpdate: is('user_message_chunk'), ...chunk }),
  record({ sessionUpdate: is('agent_message_chunk'), ...chunk }),
  record({ sessionUpdate: is('agent_thought_chunk'), ...chunk }),
  record({ sessionUpdate: is('user_message'), ...whole }),
  record({ sessionUpdate: is('agent_message'), ...whole }),
  record({ sessionUpdate: is('agent_thought'), ...whole }),
  record({ sessionUpdate: is('state_update'), ...state }),
  record({ sessionUpdate: is('tool_call_update'), ...toolCallUpdate }),
  record({ sessionUpdate: is('tool_call_content_chunk'), toolCallId: text, content: AcpToolCallContent }),
  record({
    sessionUpdate: is('terminal_update'),
    terminalId: text,
    command: nullable(text),
    cwd: nullable(text),
    output: nullable(record({ data: text })),
    exitStatus: nullable(record({ exitCode: nullable(integer), signal: nullable(text) })),
    size: nullable(record({ cols: side, rows: side })),
    capabilities: nullable(Cancellable),
  }),
  record({ sessionUpdate: is('terminal_output_chunk'), terminalId: text, data: text }),
  record({
    sessionUpdate: is('plan_update'),
    plan: openVariants(
      'type',
      record({ type: is('items'), planId: text, entries: list(AcpPlanEntry) }),
      record({ type: is('markdown'), planId: text, content: text, path: nullable(text) }),
    ),
  }),
  record({ sessionUpdate: is('available_commands_update'), availableCommands: list(AcpAvailableCommand) }),
  record({ sessionUpdate: is('config_option_update'), configOptions: list(AcpSessionConfigOption) }),
  record({
    sessionUpdate: is('compaction_update'),
    compactionId: text,
    status: nullable(AcpCompactionStatus),
    summary: nullable(list(AcpContentBlock)),
    error: nullable(text),
  }),
  record({ sessionUpdate: is('replay_complete') }),
  ...sharedUpdates(AcpContentBlock, record(state)),
)

/**
 * A server started by a command must say `type: 'stdio'`, and may leave out `args` and `env`.
 * `sse` is no longer a known type, so such a server passes without a check of its `url`.
 */
const AcpMcpServer = openVariants(
  'type',
  record({ type: is('http'), name: text, url: text, headers: optional(list(NamedValue)) }),
  record({ type: is('acp'), name: text, serverId: text }),
  record({ type: is('stdio'), name: text, command: text, args: optional(list(text)), env: optional(list(NamedValue)) }),
)
const folders = { cwd: text, additionalDirectories: optional(list(text)) }
/**
 * The list of servers belongs to the shared part here, as new, resumed and forked sessions may all
 * leave it out. A system prompt, where there is one, needs at least one block.
 */
const setup = {
  ...folders,
  mcpServers: optional(list(AcpMcpServer)),
  systemPrompt: nullable(record({ mode: word('append', 'override'), content: some(AcpContentBlock) })),
  configOptions: optional(
    list(openVariants('type', ...configValues.map((value) => record({ configId: text, ...value })))),
  ),
}
/**
 * These are `optional` and not `nullable`: an agent with nothing to tell leaves them out, as null
 * would fail. The commands may come with the answer already, before any
 * `available_commands_update`.
 */
const opened = {
  configOptions: optional(list(AcpSessionConfigOption)),
  availableCommands: optional(list(AcpAvailableCommand)),
}

const aboutAuth = { methodId: text, name: text, description: nullable(text) }
/**
 * Both ways name their type, so a method without one fails. `env` is a list of named values here,
 * where the first generation has a map.
 */
const AcpAuthMethod = openVariants(
  'type',
  record({ type: is('terminal'), ...aboutAuth, args: optional(list(text)), env: optional(list(NamedValue)) }),
  record({ type: is('agent'), ...aboutAuth }),
)

/**
 * No flags are left: `terminal: {}` says yes, while `terminal: true`, the first generation's way,
 * fails.
 */
const AcpClientCapabilities = record({
  auth: nullable(record({ terminal: ability })),
  elicitation: nullable(AcpElicitationCapabilities),
  session: nullable(
    record({
      promptSuggestions: nullable(PromptSuggestionCapabilities),
      commands: nullable(record({ skill: ability })),
    }),
  ),
})

/**
 * What concerns prompts and MCP servers is nested under `session`, so a missing or null `session`
 * takes all of that with it. `stdio` is an ability of its own here. Unlike in the first
 * generation, there are none for listing, resuming or closing sessions.
 */
const AcpAgentCapabilities = record({
  session: nullable(
    record({
      prompt: nullable(
        record({
          image: ability,
          audio: ability,
          embeddedContext: ability,
          skill: nullable(record({ inline: ability })),
        }),
      ),
      mcp: nullable(record({ stdio: ability, http: ability, acp: ability })),
      delete: ability,
      additionalDirectories: ability,
      systemPrompt: nullable(SystemPromptCapabilities),
      fork: ability,
      archive: ability,
      status: ability,
      options: ability,
      title: ability,
    }),
  ),
  auth: nullable(record({ status: ability })),
  providers: ability,
})

/** What we ask the agent. */
export const agentMethods = {
  ...sharedAgentMethods,
  initialize: {
    params: record({
      protocolVersion: AcpProtocolVersion,
      info: AcpImplementationInfo,
      capabilities: optional(AcpClientCapabilities),
    }),
    result: record({
      protocolVersion: AcpProtocolVersion,
      info: AcpImplementationInfo,
      capabilities: optional(AcpAgentCapabilities),
      authMethods: optional(list(AcpAuthMethod)),
    }),
  },
  'auth/login': { params: OfMethod, result: Nothing },
  'auth/logout': { params: Nothing, result: Nothing },
  'session/new': { params: record(setup), result: record({ sessionId: text, ...opened }) },
  'session/resume': {
    params: record({
      sessionId: text,
      ...setup,
      replayFrom: nullable(openVariants('type', record({ type: is('start') }))),
    }),
    result: record(opened),
  },
  'session/fork': {
    params: record({ sessionId: text, cursorId: nullable(text), ...setup }),
    result: record({ sessionId: text, ...opened }),
  },
  'session/options': { params: record({ ...folders, sessionId: nullable(text) }), result: record(opened) },
  'session/status': {
    params: OfSession,
    result: record({ status: AcpSessionOpenStatus, state: nullable(record(state)) }),
  },
  'session/set_config_option': {
    params: openVariants('type', ...configValues.map((value) => record({ sessionId: text, configId: text, ...value }))),
    result: record({ configOptions: list(AcpSessionConfigOption) }),
  },
  'session/prompt': {
    params: record({
      sessionId: text,
      prompt: some(AcpContentBlock),
      idempotencyKey: nullable(text.check(Schema.isBetweenLength(1, 255))),
    }),
    result: record({ messageId: text }),
  },
  'tool_call/cancel': { params: record({ sessionId: text, toolCallId: text }), result: Nothing },
  'terminal/cancel': { params: record({ sessionId: text, terminalId: text }), result: Nothing },
}

/** What the agent asks us, or tells. It reads and writes files by itself. */
export const clientMethods = {
  ...sharedClientMethods,
  'session/update': { params: record({ sessionId: text, update: AcpSessionUpdate }) },
  'session/request_permission': {
    params: record({
      sessionId: text,
      title: text,
      description: nullable(text),
      subject: nullable(
        openVariants(
          'type',
          record({ type: is('tool_call'), toolCall: record(toolCallUpdate) }),
          record({
            type: is('command'),
            command: text,
            cwd: text,
            toolCallId: nullable(text),
            terminalId: nullable(text),
          }),
        ),
      ),
      options: some(
        record({
          optionId: text,
          name: text,
          kind: word('allow_once', 'allow_always', 'reject_once', 'reject_always'),
        }),
      ),
    }),
    result: PermissionResult,
  },
  'elicitation/create': elicitation({
    choices: some,
    textLimits: { format: nullable(text) },
    // Both keys are required, so the empty form `{}` that the first generation accepts fails here.
    schema: (properties) => ({ type: is('object'), properties }),
    requestId: Schema.Union([integer, text]),
    answer: Schema.Union([AcpElicitationValue, anything]),
  }),
}
