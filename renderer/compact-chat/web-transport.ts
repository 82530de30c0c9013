/*
 * Speaks to the cloud's session API over HTTP and turns its answers into the chat's own types.
 * Requests end as a record, as a `ChatTransportError`, or, for what the chat can do without, as an
 * empty record. The readers below therefore expect fields to be missing and fill in defaults.
 * Loading a thread and sending a turn decode the answer with the same function, so both give
 * snapshots of one shape.
 */
import { Effect } from 'effect'
import { type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { flag, number, oneOf, recordReader, text, textOrNull, trimmed } from '#shared/json/readers.ts'
import { cloudRequest } from '../cloud/http-json.ts'
import { openChatVoice } from '../voice/chat/open-chat-voice.ts'
import { chatRecovery } from './chat-recovery.ts'
import type {
  ChatConnector,
  ChatConversationSummary,
  ChatDiffFile,
  ChatProjectSummary,
  ChatThreadSnapshot,
  ChatTransport,
  ChatTransportMessage,
  SentMessage,
} from './chat-transport.ts'
import { ChatTransportError, emptyExecutionContext } from './chat-transport.ts'

/** Asks the cloud for a record. */
const ask = (...request: Parameters<typeof cloudRequest>): Effect.Effect<JsonRecord, ChatTransportError> =>
  Effect.suspend(() => cloudRequest(...request)).pipe(
    Effect.map((answer) => recordOf(answer) ?? {}),
    Effect.mapError(({ message }) => new ChatTransportError({ message })),
  )

/** For things without which the rest still has a use. */
const askOrNothing = (path: string): Effect.Effect<JsonRecord> => Effect.orElseSucceed(ask('GET', path), () => ({}))

/**
 * Encoding keeps an id within one path segment: "a b" with "/stop" becomes
 * "/api/sessions/a%20b/stop".
 */
const sessionPath = (id: string, part = '') => `/api/sessions/${encodeURIComponent(id)}${part}`

/**
 * Without this `Effect.all` would run the requests one after the other.
 */
const together = { concurrency: 'unbounded' } as const

/** Conversations as the cloud's own web application has them. */
export const webChatTransport: ChatTransport = {
  platform: 'web',
  ...chatRecovery('web'),
  listSidebar: Effect.map(
    Effect.all([askOrNothing('/api/sessions'), askOrNothing('/api/projects')], together),
    ([{ sessions }, { projects }]) => ({
      conversations: listOf(sessions, readConversation),
      projects: listOf(projects, readProject),
    }),
  ),
  // The plain session is asked for when the snapshot can't be had. If that fails as well, its
  // error is the one the caller gets.
  loadConversation: (id) =>
    ask('GET', sessionPath(id, '/snapshot')).pipe(
      Effect.catch(() => ask('GET', sessionPath(id))),
      Effect.map((body) => decodeChatSessionSnapshot(id, body)),
    ),
  // An answer that names no session still gives an id, made up here. A failed request stays a
  // failure.
  createConversation: (projectId) =>
    Effect.map(
      ask('POST', '/api/sessions', projectId ? { projectId } : {}),
      (body) => idOf(body) || crypto.randomUUID(),
    ),
  sendMessage: sendWebTurn,
  stopTurn: (id) => Effect.asVoid(ask('POST', sessionPath(id, '/stop'))),
  // A chat without an id has no diff to ask for. Either request may fail without taking the
  // other's part away, and what is missing keeps its default.
  loadRightRailInfo: (id) =>
    Effect.map(
      Effect.all(
        [id ? askOrNothing(sessionPath(id, '/diff')) : Effect.succeed({}), askOrNothing('/api/connectors')],
        together,
      ),
      ([diff, { connectors }]: readonly [JsonRecord, JsonRecord]) => {
        const unknown = emptyExecutionContext('web')
        return {
          ...unknown,
          environmentName: trimmedTextOf(diff?.environmentName) ?? unknown.environmentName,
          repoSlug: textOf(diff?.repoSlug) ?? null,
          branchName: textOf(diff?.branch) ?? null,
          diffFiles: listOf(diff?.files, readDiffFile),
          connectors: listOf(connectors, readConnector),
        }
      },
    ),
  openVoice: openChatVoice,
}

/** The turn runs in the cloud; what it has said so far comes back. */
export function sendWebTurn({ conversationId, prompt, model }: Parameters<ChatTransport['sendMessage']>[0]) {
  // The id goes into the path, so a turn without a thread needs one before the request is made.
  const id = conversationId || crypto.randomUUID()
  const turn = { task: prompt, prompt, ...(model && { model }) }
  return Effect.map(ask('POST', sessionPath(id, '/turn'), turn), (body): SentMessage => {
    const snapshot = decodeChatSessionSnapshot(id, body)
    // Decoding an answer without messages would give an empty list, and the shell would replace
    // the prompt just shown with it. The snapshot is left out then, and the shell reads the thread
    // later. Only an explicit `ok: false` counts as refused.
    const hasMessages = Array.isArray(body.messages)
    return {
      accepted: body.ok !== false,
      conversationId: snapshot.conversationId,
      ...(hasMessages && { snapshot }),
    }
  })
}

/** Sessions name themselves in one of two ways. */
const idOf = (told: JsonRecord) => trimmedTextOf(told.id) ?? trimmedTextOf(told.sessionId) ?? ''

/**
 * A turn that waits for approval hasn't ended, so the shell must go on refreshing it.
 */
const isRunning = ({ status, running }: JsonRecord) =>
  status === 'running' || status === 'waiting_approval' || running === true

/**
 * Null makes `listOf` skip the entry, since a thread without an id couldn't be opened. The time is
 * taken from `updatedAtMs`, then `updatedMs`, then the clock.
 */
function readConversation(value: unknown): ChatConversationSummary | null {
  const told = recordOf(value) ?? {}
  const id = idOf(told)
  if (!id) return null
  return {
    id,
    title: trimmedTextOf(told.title) ?? 'New chat',
    projectId: trimmedTextOf(told.projectId) ?? null,
    updatedMs: numberOf(told.updatedAtMs) ?? numberOf(told.updatedMs) ?? Date.now(),
    pinned: told.pinned === true,
    running: isRunning(told),
  }
}

function readProject(value: unknown): ChatProjectSummary | null {
  const project = readProjectFields(value)
  return project.id ? project : null
}

const readProjectFields = recordReader<ChatProjectSummary>({
  id: trimmed(),
  name: trimmed('Project'),
  archived: flag(),
})

/** A conversation as the cloud sends it whole. `askedId` is what it was asked for. */
export function decodeChatSessionSnapshot(askedId: string, told: JsonRecord): ChatThreadSnapshot {
  // A message without an id is named by its place, so it keeps that name between refreshes as long
  // as messages are only added at the end. `{ content: 'Hi', createdAtMs: 3 }` in first place
  // becomes `m-0` with the text "Hi", the time 3 and, having no role, the role of the assistant.
  return {
    conversationId: trimmedTextOf(told.sessionId) ?? trimmedTextOf(told.conversationId) ?? askedId,
    title: trimmedTextOf(told.title) ?? 'New chat',
    running: isRunning(told),
    messages: listOf(told.messages, recordOf).map((message, index) =>
      readMessage({
        ...message,
        id: message.id ?? `m-${index}`,
        text: message.text ?? message.content,
        createdMs: message.createdMs ?? message.createdAtMs ?? Date.now(),
      }),
    ),
  }
}

const readMessage = recordReader<ChatTransportMessage>({
  id: text(),
  role: oneOf(['user', 'assistant'], 'assistant'),
  text: text(),
  streaming: flag(),
  errorText: text(),
  createdMs: number(),
})

const readDiffFile = recordReader<ChatDiffFile>({
  path: text(),
  additions: number(),
  deletions: number(),
  patch: textOrNull,
})

/**
 * Unlike a thread, a connector without an id is kept, with an empty one. It counts as connected
 * unless the cloud says `false`.
 */
function readConnector(value: unknown): ChatConnector {
  const told = recordOf(value) ?? {}
  const id = textOf(told.id) ?? ''
  return {
    id,
    name: textOf(told.name) ?? id,
    provider: textOf(told.provider) ?? 'custom_mcp',
    connected: told.connected !== false,
  }
}
