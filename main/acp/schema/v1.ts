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
import { ability, anything, count, flag, is, list, nullable, oneOf, optional, record, text, variants } from './shape.ts'

/** The first generation of the protocol. */

export const ContentBlock = variants(
  record({ type: is('text'), text }),
  record({ type: is('image'), data: text, mimeType: text, uri: nullable(text) }),
  record({ type: is('audio'), data: text, mimeType: text }),
  record({ type: is('resource_link'), name: text, uri: text, mimeType: nullable(text) }),
  record({ type: is('resource'), resource: ResourceContents }),
)
export type ContentBlock = typeof ContentBlock.Type

const ToolCallContent = variants(
  record({ type: is('content'), content: ContentBlock }),
  record({ type: is('diff'), path: text, oldText: nullable(text), newText: text }),
  record({ type: is('terminal'), terminalId: text }),
  record({ type: is('session'), sessionId: text }),
)

const ToolKind = oneOf([
  ...['read', 'edit', 'delete', 'move', 'search', 'execute', 'think', 'fetch', 'switch_mode', 'other'],
] as const)
const ToolCallStatus = oneOf(['pending', 'in_progress', 'completed', 'failed'])
const ToolCallLocation = record({ path: text, line: nullable(count) })
const toolCallData = { rawInput: optional(anything), rawOutput: optional(anything) }

const toolCallUpdate = {
  toolCallId: text,
  name: nullable(text),
  title: nullable(text),
  kind: nullable(ToolKind),
  status: nullable(ToolCallStatus),
  content: nullable(list(ToolCallContent)),
  locations: nullable(list(ToolCallLocation)),
  ...toolCallData,
}

const PlanEntry = record({
  content: text,
  priority: oneOf(['high', 'medium', 'low']),
  status: oneOf(['pending', 'in_progress', 'completed']),
})

export const ConfigOption = variants(
  record({
    type: is('select'),
    id: text,
    name: text,
    description: nullable(text),
    category: nullable(ConfigOptionCategory),
    currentValue: text,
    options: Schema.Union([
      list(ConfigSelectOption),
      list(record({ group: text, name: text, options: list(ConfigSelectOption) })),
    ]),
  }),
  record({ type: is('boolean'), id: text, name: text, currentValue: flag }),
)
const ModeState = record({
  currentModeId: text,
  availableModes: list(record({ id: text, name: text, description: nullable(text) })),
})
const Command = record({ name: text, description: text, input: nullable(record({ hint: text })) })

const chunk = { content: ContentBlock, messageId: nullable(text) }

export const SessionUpdate = variants(
  record({ sessionUpdate: oneOf(['user_message_chunk', 'agent_message_chunk', 'agent_thought_chunk']), ...chunk }),
  record({
    sessionUpdate: is('tool_call'),
    toolCallId: text,
    title: text,
    name: nullable(text),
    kind: optional(ToolKind),
    status: optional(ToolCallStatus),
    content: optional(list(ToolCallContent)),
    locations: optional(list(ToolCallLocation)),
    ...toolCallData,
  }),
  record({ sessionUpdate: is('tool_call_update'), ...toolCallUpdate }),
  record({ sessionUpdate: is('plan'), entries: list(PlanEntry) }),
  record({
    sessionUpdate: is('plan_update'),
    plan: variants(
      record({ type: is('items'), planId: text, entries: list(PlanEntry) }),
      record({ type: is('markdown'), planId: text, content: text, path: nullable(text) }),
    ),
  }),
  record({ sessionUpdate: is('available_commands_update'), availableCommands: list(Command) }),
  record({ sessionUpdate: is('current_mode_update'), currentModeId: text }),
  record({ sessionUpdate: is('config_option_update'), configOptions: list(ConfigOption) }),
  record({ sessionUpdate: is('session_info_update'), title: nullable(text), updatedAt: nullable(text) }),
  record({ sessionUpdate: is('usage_update'), used: count, size: count }),
)

const McpServer = Schema.Union([
  record({ type: oneOf(['http', 'sse']), name: text, url: text, headers: list(NamedValue) }),
  record({ name: text, command: text, args: list(text), env: list(NamedValue) }),
])
const setup = { cwd: text, additionalDirectories: optional(list(text)) }
const opened = { modes: nullable(ModeState), configOptions: nullable(list(ConfigOption)) }

/** What we ask the agent. */
export const agentMethods = {
  initialize: {
    params: record({
      protocolVersion: ProtocolVersion,
      clientCapabilities: optional(
        record({
          fs: optional(record({ readTextFile: optional(flag), writeTextFile: optional(flag) })),
          elicitation: nullable(ElicitationCapabilities),
          session: nullable(record({ promptSuggestions: nullable(PromptSuggestionCapabilities) })),
        }),
      ),
      clientInfo: nullable(ImplementationInfo),
    }),
    result: record({
      protocolVersion: ProtocolVersion,
      agentCapabilities: optional(
        record({
          loadSession: optional(flag),
          promptCapabilities: optional(
            record({ image: optional(flag), audio: optional(flag), embeddedContext: optional(flag) }),
          ),
          mcpCapabilities: optional(record({ http: optional(flag), sse: optional(flag) })),
          sessionCapabilities: optional(record({ additionalDirectories: ability, resume: ability })),
        }),
      ),
      agentInfo: nullable(ImplementationInfo),
    }),
  },
  authenticate: { params: OfMethod, result: Nothing },
  'session/new': {
    params: record({ ...setup, mcpServers: list(McpServer) }),
    result: record({ sessionId: text, ...opened }),
  },
  'session/load': {
    params: record({ sessionId: text, ...setup, mcpServers: list(McpServer) }),
    result: record(opened),
  },
  'session/resume': {
    params: record({ sessionId: text, ...setup, mcpServers: optional(list(McpServer)) }),
    result: record(opened),
  },
  'session/set_mode': { params: record({ sessionId: text, modeId: text }), result: Nothing },
  'session/set_config_option': {
    params: record({ sessionId: text, configId: text, value: text }),
    result: record({ configOptions: list(ConfigOption) }),
  },
  'session/prompt': {
    params: record({ sessionId: text, prompt: list(ContentBlock) }),
    result: record({
      stopReason: oneOf(['end_turn', 'max_tokens', 'max_turn_requests', 'refusal', 'cancelled']),
      usage: nullable(Usage),
    }),
  },
  'session/cancel': { params: OfSession },
}

/** What the agent asks us. */
export const clientMethods = {
  'session/update': { params: record({ sessionId: text, update: SessionUpdate }) },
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
  'elicitation/create': {
    params: Schema.Union([
      record({
        mode: is('form'),
        message: text,
        requestedSchema: record({
          properties: optional(Schema.Record(text, ElicitationProperty)),
          required: nullable(list(text)),
        }),
      }),
      record({ mode: is('url'), message: text, elicitationId: text, url: text }),
    ]),
    result: ElicitationResult,
  },
  'fs/read_text_file': {
    params: record({ sessionId: text, path: text, line: nullable(count), limit: nullable(count) }),
    result: record({ content: text }),
  },
  'fs/write_text_file': { params: record({ sessionId: text, path: text, content: text }), result: Nothing },
}
