/*
 * Builds the Effect schemas for messages between this client and an agent, out of the helpers in
 * `shape.ts`. Small records come first and larger ones nest them: usage sits in the session state,
 * the anchor in the cursor update. They are constants evaluated on load, so each has to stand
 * above those that use it directly. What differs by generation is a parameter: `configChoices`
 * takes the fields of a group's id, `sharedUpdates` the schemas of content and state. The two
 * tables at the end tie method names to `params` and, where an answer is due, to `result`.
 */
import { Schema } from 'effect'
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
  openVariants,
  optional,
  record,
  some,
  text,
  word,
} from './shape.ts'

/**
 * What both sides say to each other; here what is the same in both generations of the protocol. These records describe,
 * they don't filter: agents say more than the protocol knows, and it has to reach its readers.
 */

export const AcpProtocolVersion = count.check(Schema.isLessThanOrEqualTo(65_535))
/**
 * `title` may be null, so whoever shows it needs `name` to fall back on.
 */
export const AcpImplementationInfo = record({ name: text, title: nullable(text), version: text })

/**
 * Bare fields instead of a record, so that other records can spread them in among their own.
 */
export const annotations = { audience: nullable(list(word('assistant', 'user'))), lastModified: nullable(text) }

/**
 * The members are tried in order and the first match wins: contents with both `text` and `blob`
 * are taken as text.
 */
export const AcpResourceContents = Schema.Union([
  record({ uri: text, text, mimeType: nullable(text) }),
  record({ uri: text, blob: text, mimeType: nullable(text) }),
])

/**
 * The counts for thoughts and the cache may be null, which isn't the same as 0: a reader that adds
 * them up has to handle both. Nothing here ties `totalTokens` to the other counts.
 */
export const AcpUsage = record({
  totalTokens: count,
  inputTokens: count,
  outputTokens: count,
  thoughtTokens: nullable(count),
  cachedReadTokens: nullable(count),
  cachedWriteTokens: nullable(count),
})

const AcpConfigSelectOption = record({ value: text, name: text, description: nullable(text) })
/**
 * Used twice in `configChoices`: its list alone is the ungrouped form, and the whole object
 * spreads into a group as the `options` field. Both forms therefore hold the same kind of option.
 */
const configOptions = { options: list(AcpConfigSelectOption) }
/** The choices of a setting, which may come in groups. The second generation calls a group's id otherwise. */
export const configChoices = <Id extends Schema.Struct.Fields>(groupId: Id) =>
  Schema.Union([configOptions.options, list(record({ ...groupId, name: text, ...configOptions }))])
/** What a setting is about, whatever its id. */
export const aboutConfig = {
  name: text,
  description: nullable(text),
  category: nullable(word('mode', 'model', 'model_config', 'speed', 'thought_level')),
}

export const NamedValue = record({ name: text, value: text })

/**
 * The outer `outcome` is the field, the inner one tells the variants apart: `{ outcome: { outcome:
 * 'selected', optionId: 'a' } }`. A cancelled one has no `optionId`, so check the inner word
 * before reading it.
 */
export const PermissionResult = record({
  outcome: Schema.Union([record({ outcome: is('selected'), optionId: text }), record({ outcome: is('cancelled') })]),
})

/**
 * Shared by the methods that need nothing but the session, such as `session/close` and
 * `session/cancel`; a field added here becomes part of them all.
 */
export const OfSession = record({ sessionId: text })
export const OfMethod = record({ methodId: text })
/**
 * As a `result` it still means that an answer comes, namely an empty record; a method that gets no
 * answer leaves `result` out instead.
 */
export const Nothing = record({})

/** The page or form that the agent shows through us. */
export const AcpElicitationCapabilities = record({ form: ability, url: ability })
/** What a suggested prompt may hold. */
export const PromptSuggestionCapabilities = record({ image: ability, audio: ability, embeddedContext: ability })
/**
 * `override` lies one level down in a `mode` that may be null, so both levels need a check.
 */
export const SystemPromptCapabilities = record({ mode: nullable(record({ override: ability })) })

/** What a session does. The fields beside `state` belong to `idle`; `error` to its reason `error`. */
export const sessionState = {
  state: word('running', 'idle', 'requires_action', 'unknown'),
  usage: nullable(AcpUsage),
  stopReason: nullable(word('end_turn', 'max_tokens', 'max_turn_requests', 'refusal', 'cancelled', 'error')),
  error: nullable(Schema.Struct({ code: integer, message: text, data: optional(anything) })),
}

/** A place in the transcript. */
const anchor = { position: word('before', 'after') }
/**
 * `type` decides which id names the place: `toolCallId` for a tool call, `compactionId` for a
 * compaction, `messageId` for the rest. `position` then says on which side of it the cursor
 * stands.
 */
const AcpCursorAnchor = openVariants(
  'type',
  record({ type: is('user_message'), messageId: text, ...anchor }),
  record({ type: is('agent_message'), messageId: text, ...anchor }),
  record({ type: is('agent_thought'), messageId: text, ...anchor }),
  record({ type: is('session_message'), messageId: text, ...anchor }),
  record({ type: is('tool_call'), toolCallId: text, ...anchor }),
  record({ type: is('compaction'), compactionId: text, ...anchor }),
)

/** The updates that differ between the generations only by the records in them. */
export const sharedUpdates = <Content extends Schema.Top, State extends Schema.Top>(content: Content, state: State) =>
  [
    record({ sessionUpdate: is('plan_removed'), planId: text }),
    record({ sessionUpdate: is('session_info_update'), title: nullable(text), updatedAt: nullable(text) }),
    record({
      sessionUpdate: is('usage_update'),
      used: count,
      size: count,
      cost: nullable(record({ amount: number, currency: text })),
    }),
    record({
      sessionUpdate: is('notice'),
      severity: word('info', 'warning', 'error'),
      title: text.check(Schema.isMinLength(1)),
      description: nullable(text),
    }),
    record({ sessionUpdate: is('compaction_summary_chunk'), compactionId: text, content }),
    record({ sessionUpdate: is('prompt_suggestions_update'), suggestions: list(record({ prompt: some(content) })) }),
    record({
      sessionUpdate: is('cursor_update'),
      cursorId: text,
      capabilities: nullable(record({ fork: ability })),
      anchor: nullable(AcpCursorAnchor),
    }),
    record({
      sessionUpdate: is('subagent_update'),
      sessionId: text,
      title: nullable(text),
      description: nullable(text),
      capabilities: nullable(record({ cancel: ability })),
      state: nullable(state),
      cwd: nullable(text),
      additionalDirectories: nullable(list(text)),
    }),
    record({
      sessionUpdate: is('session_message'),
      messageId: text,
      senderSessionId: nullable(text),
      recipientSessionId: nullable(text),
      senderMessageId: nullable(text),
      recipientMessageId: nullable(text),
      content: nullable(list(content)),
    }),
    record({ sessionUpdate: is('session_message_chunk'), messageId: text, content }),
  ] as const
export const AcpCompactionStatus = word('in_progress', 'completed', 'failed', 'cancelled')

/**
 * Serves in both directions of asking: as the result of `auth/status` and as the params of
 * `auth/status_update`. A change here alters both, which lets one reader handle either.
 */
const AuthStatus = record({
  state: word('authenticated', 'unauthenticated', 'not_required', 'unknown'),
  accounts: optional(
    list(
      record({
        label: text,
        description: nullable(text),
        name: nullable(text),
        email: nullable(text),
        organization: nullable(text),
        active: nullable(flag),
      }),
    ),
  ),
})

/**
 * Stands for what a provider supports, what it currently uses and what `providers/set` may choose,
 * so a new word here is accepted in all three places.
 */
const AcpProviderApiType = word('anthropic', 'openai', 'azure', 'vertex', 'bedrock')
const AcpProviderInfo = record({
  providerId: text,
  supported: list(AcpProviderApiType),
  required: flag,
  current: nullable(record({ apiType: AcpProviderApiType, baseUrl: text })),
})

export const AcpSessionOpenStatus = word('open', 'saved')
/**
 * A session is known by `sessionId` and `cwd`; title, time and the archived mark may be null, so a
 * list can't rely on them for sorting or display.
 */
const AcpSessionListEntry = record({
  sessionId: text,
  cwd: text,
  additionalDirectories: optional(list(text)),
  title: nullable(text),
  updatedAt: nullable(text),
  archived: nullable(flag),
})

/** What goes on between the agent and a tool server that lives with us. */
const mcpMessage = { serverId: text, requestId: text, method: text, params: nullable(mapOf(anything)) }

/** What we ask the agent. Without a `result` it's a notification. */
export const agentMethods = {
  'auth/status': { params: Nothing, result: AuthStatus },
  'providers/list': { params: Nothing, result: record({ providers: list(AcpProviderInfo) }) },
  'providers/set': {
    params: record({ providerId: text, apiType: AcpProviderApiType, baseUrl: text, headers: optional(mapOf(text)) }),
    result: Nothing,
  },
  'providers/disable': { params: record({ providerId: text }), result: Nothing },
  'session/list': {
    params: record({
      cwd: nullable(text),
      cursor: nullable(text),
      archived: nullable(word('exclude', 'include', 'only')),
    }),
    result: record({ sessions: list(AcpSessionListEntry), nextCursor: nullable(text) }),
  },
  'session/set_title': { params: record({ sessionId: text, title: text }), result: record({ title: text }) },
  'session/archive': { params: OfSession, result: Nothing },
  'session/unarchive': { params: OfSession, result: Nothing },
  'session/delete': { params: OfSession, result: Nothing },
  'session/close': { params: OfSession, result: Nothing },
  'session/cancel': { params: OfSession },
  'mcp/message': { params: record(mcpMessage) },
}

/** What the agent asks us, or tells. */
export const clientMethods = {
  'mcp/message': {
    params: record({ ...mcpMessage, sessionId: nullable(text), toolCallId: nullable(text) }),
    result: Schema.Union([
      record({ result: anything }),
      record({ error: Schema.Struct({ code: integer, message: text, data: optional(anything) }) }),
    ]),
  },
  'elicitation/complete': { params: record({ elicitationId: text }) },
  'auth/status_update': { params: AuthStatus },
}
