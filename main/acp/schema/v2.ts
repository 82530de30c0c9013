import { Schema } from 'effect'
import {
  ConfigOptionCategory,
  ConfigSelectOption,
  ElicitationCapabilities,
  ElicitationProperty,
  ElicitationResult,
  ImplementationInfo,
  NamedValue,
  Nothing,
  OfMethod,
  OfSession,
  PermissionResult,
  PromptSuggestionCapabilities,
  ProtocolVersion,
  ResourceContents,
  Usage,
} from './common.ts'
import {
  ability,
  anything,
  count,
  flag,
  integer,
  is,
  list,
  nullable,
  openVariants,
  optional,
  record,
  some,
  text,
  word,
} from './shape.ts'

/** The second generation of the protocol. Agents may use kinds of their own almost everywhere. */

export const ContentBlock = openVariants(
  'type',
  record({ type: is('text'), text }),
  record({ type: is('image'), data: text, mimeType: text, uri: nullable(text) }),
  record({ type: is('audio'), data: text, mimeType: text }),
  record({ type: is('resource_link'), name: text, uri: text, mimeType: nullable(text) }),
  record({ type: is('resource'), resource: ResourceContents }),
  record({ type: is('skill'), name: text }),
)

const FileChange = openVariants(
  'operation',
  record({ operation: is('add'), path: text }),
  record({ operation: is('delete'), path: text }),
  record({ operation: is('modify'), path: text }),
  record({ operation: is('move'), oldPath: text, path: text }),
  record({ operation: is('copy'), oldPath: text, path: text }),
)

const ToolCallContent = openVariants(
  'type',
  record({ type: is('content'), content: ContentBlock }),
  record({ type: is('diff'), changes: some(FileChange), patch: nullable(record({ format: word('git_patch'), text })) }),
  record({ type: is('terminal'), terminalId: text }),
  record({ type: is('session'), sessionId: text }),
)

const toolCallUpdate = {
  toolCallId: text,
  name: nullable(text),
  title: nullable(text),
  kind: nullable(text),
  status: nullable(word('pending', 'in_progress', 'paused', 'completed', 'failed', 'cancelled')),
  content: nullable(list(ToolCallContent)),
  locations: nullable(list(record({ path: text, line: nullable(count) }))),
  rawInput: optional(anything),
  rawOutput: optional(anything),
}

const PlanEntry = record({
  content: text,
  priority: word('high', 'medium', 'low'),
  status: word('pending', 'in_progress', 'completed', 'cancelled'),
})

export const ConfigOption = openVariants(
  'type',
  record({
    type: is('select'),
    configId: text,
    name: text,
    description: nullable(text),
    category: nullable(ConfigOptionCategory),
    currentValue: text,
    options: Schema.Union([
      some(ConfigSelectOption),
      some(record({ groupId: text, name: text, options: some(ConfigSelectOption) })),
    ]),
  }),
  record({ type: is('boolean'), configId: text, name: text, currentValue: flag }),
)
const Command = record({ type: word('command', 'skill'), name: text, description: text })

/** A turn ends with the state `idle`. */
export const SessionState = openVariants(
  'state',
  record({ state: is('running') }),
  record({
    state: is('idle'),
    usage: nullable(Usage),
    stopReason: nullable(word('end_turn', 'max_tokens', 'max_turn_requests', 'refusal', 'cancelled', 'error')),
    error: nullable(record({ code: integer, message: text, data: optional(anything) })),
  }),
  record({ state: is('requires_action') }),
  record({ state: is('unknown') }),
)

const chunk = { messageId: text, content: ContentBlock }
const whole = { messageId: text, content: nullable(list(ContentBlock)) }

export const SessionUpdate = openVariants(
  'sessionUpdate',
  record({ sessionUpdate: is('user_message_chunk'), ...chunk }),
  record({ sessionUpdate: is('agent_message_chunk'), ...chunk }),
  record({ sessionUpdate: is('agent_thought_chunk'), ...chunk }),
  record({ sessionUpdate: is('user_message'), ...whole }),
  record({ sessionUpdate: is('agent_message'), ...whole }),
  record({ sessionUpdate: is('agent_thought'), ...whole }),
  // Beside it the fields of `SessionState`.
  record({ sessionUpdate: is('state_update'), state: text }),
  record({ sessionUpdate: is('tool_call_update'), ...toolCallUpdate }),
  record({ sessionUpdate: is('tool_call_content_chunk'), toolCallId: text, content: ToolCallContent }),
  record({
    sessionUpdate: is('terminal_update'),
    terminalId: text,
    command: nullable(text),
    cwd: nullable(text),
    output: nullable(record({ data: text })),
    exitStatus: nullable(record({ exitCode: nullable(integer), signal: nullable(text) })),
  }),
  record({ sessionUpdate: is('terminal_output_chunk'), terminalId: text, data: text }),
  record({
    sessionUpdate: is('plan_update'),
    plan: openVariants(
      'type',
      record({ type: is('items'), planId: text, entries: list(PlanEntry) }),
      record({ type: is('markdown'), planId: text, content: text, path: nullable(text) }),
    ),
  }),
  record({ sessionUpdate: is('available_commands_update'), availableCommands: list(Command) }),
  record({ sessionUpdate: is('config_option_update'), configOptions: list(ConfigOption) }),
  record({ sessionUpdate: is('session_info_update'), title: nullable(text), updatedAt: nullable(text) }),
  record({ sessionUpdate: is('usage_update'), used: count, size: count }),
)

const McpServer = openVariants(
  'type',
  record({ type: is('http'), name: text, url: text, headers: optional(list(NamedValue)) }),
  record({ type: is('stdio'), name: text, command: text, args: optional(list(text)), env: optional(list(NamedValue)) }),
)
const setup = { cwd: text, additionalDirectories: optional(list(text)), mcpServers: optional(list(McpServer)) }
const opened = { configOptions: optional(list(ConfigOption)), availableCommands: optional(list(Command)) }

/** What we ask the agent. */
export const agentMethods = {
  initialize: {
    params: record({
      protocolVersion: ProtocolVersion,
      info: ImplementationInfo,
      capabilities: optional(
        record({
          elicitation: nullable(ElicitationCapabilities),
          session: nullable(record({ promptSuggestions: nullable(PromptSuggestionCapabilities) })),
        }),
      ),
    }),
    result: record({
      protocolVersion: ProtocolVersion,
      info: ImplementationInfo,
      capabilities: optional(
        record({
          session: nullable(
            record({
              prompt: nullable(record({ image: ability, audio: ability, embeddedContext: ability })),
              mcp: nullable(record({ stdio: ability, http: ability })),
              additionalDirectories: ability,
            }),
          ),
        }),
      ),
    }),
  },
  'auth/login': { params: OfMethod, result: Nothing },
  'session/new': { params: record(setup), result: record({ sessionId: text, ...opened }) },
  'session/resume': { params: record({ sessionId: text, ...setup }), result: record(opened) },
  'session/set_config_option': {
    params: record({ sessionId: text, configId: text, type: is('id'), value: text }),
    result: record({ configOptions: list(ConfigOption) }),
  },
  'session/prompt': {
    params: record({ sessionId: text, prompt: some(ContentBlock) }),
    result: record({ messageId: text }),
  },
  'session/cancel': { params: OfSession },
}

/** What the agent asks us. It reads and writes files by itself. */
export const clientMethods = {
  'session/update': { params: record({ sessionId: text, update: SessionUpdate }) },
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
  'elicitation/create': {
    params: openVariants(
      'mode',
      record({
        mode: is('form'),
        message: text,
        requestedSchema: record({
          type: is('object'),
          properties: Schema.Record(text, ElicitationProperty),
          required: nullable(list(text)),
        }),
      }),
      record({ mode: is('url'), message: text, elicitationId: text, url: text }),
    ),
    result: ElicitationResult,
  },
}
