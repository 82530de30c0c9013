/*
 * Keeps one chat session up to date for a page, by a different path in each host. In the browser
 * it follows the session's events and passes on every snapshot they lead to. With Convex,
 * `liveRead` gets the live query, a single request for the snapshot, a stored copy and that same
 * event stream to choose from, while `SessionFolding` makes a session of what the query tells.
 * Without a cloud there is just an empty starting session.
 */
import { Cause, Context, Effect, Queue, Schema, Stream } from 'effect'
import { query } from '#platform/page/index.ts'
import { ChatSessionSnapshot } from '#shared/contracts/chat-session.ts'
import { snapshots } from '../../contract/snapshots.ts'
import { isSealedText } from '../../sync/sealed-texts.ts'
import { askFor } from '../ask-for.ts'
import { FollowedSession, SessionStreamError, sessionPath } from './followed-session.ts'
import { liveRead, newest } from './live-read.ts'

export type ToldSession = typeof snapshots.functions.getSessionSnapshot.result.Type

/** Makes a session of what the backend has stored of it. */
export class SessionFolding extends Context.Service<
  SessionFolding,
  (sessionId: string, told: ToldSession) => ChatSessionSnapshot
>()('vantrel/SessionFolding') {}

interface Args {
  readonly sessionId: string
}

/** A session in the cloud, whole after every change. */
export const SessionStreamQuery = query<Args, ChatSessionSnapshot, SessionStreamError>('vx-spike/SessionStream').hosts({
  layerBrowser: ({ sessionId }) => followEvents(sessionId),
  layerConvex: ({ sessionId }) =>
    Stream.unwrap(
      SessionFolding.useSync((fold) =>
        liveRead({
          query: snapshots.functions.getSessionSnapshot,
          args: { conversationId: sessionId },
          show(told: ToldSession) {
            // Folding is skipped when a text is still sealed, so sealed text can't end up in a
            // session that is shown.
            const session = hasSealedText(told) ? undefined : fold(sessionId, told)
            // Events without a message give `undefined`, not an empty chat: three events and no
            // messages are held back, while no events and no messages are a new session and pass.
            return session?.messages.length === 0 && told.events.length > 0 ? undefined : session
          },
          ask: Effect.mapError(
            askFor(ChatSessionSnapshot, 'GET', sessionPath(sessionId, 'snapshot')),
            ({ message }) => new SessionStreamError({ message }),
          ),
          otherwise: followEvents(sessionId),
          copy: { kind: 'snapshot', id: `page:${sessionId}`, read: readCopy },
        }),
      ),
    ),
  layerNoop: ({ sessionId }) => Effect.succeed(startingSession(sessionId)),
})

const followEvents = (sessionId: string): Stream.Stream<ChatSessionSnapshot, SessionStreamError> =>
  Stream.callback(
    (queue) =>
      Effect.acquireRelease(
        Effect.sync(() => {
          const session = new FollowedSession(sessionId, (snapshot) => Queue.offerUnsafe(queue, snapshot))
          // The run isn't awaited, so the session is handed over at once and can be closed while
          // it still runs. Its end ends the stream, and its rejection fails it.
          session.run().then(
            () => Queue.endUnsafe(queue),
            (error: SessionStreamError) => Queue.failCauseUnsafe(queue, Cause.fail(error)),
          )
          return session
        }),
        (session) => Effect.sync(() => session.close()),
      ),
    newest,
  )

/** Only the cloud's own answer has such texts in the clear. */
const hasSealedText = ({ conversation, events, streamDeltas }: ToldSession) =>
  [conversation?.title, conversation?.triageSummary, conversation?.blockedQuestion].some(isSealedText) ||
  events.some(({ diff, text, toolArgs }) => [text, toolArgs, diff].some(isSealedText)) ||
  streamDeltas.some(({ text }) => isSealedText(text))

/** One that says nothing yet isn't worth showing. */
function readCopy(stored: unknown): ChatSessionSnapshot | undefined {
  if (!Schema.is(ChatSessionSnapshot)(stored)) return undefined
  // With `seq` 0 and no messages, a title of spaces counts as nothing, but a title such as "Fix
  // login" is enough.
  return stored.seq > 0 || stored.messages.length > 0 || stored.title.trim() ? stored : undefined
}

const startingSession = (sessionId: string): ChatSessionSnapshot => ({
  sessionId,
  seq: 0,
  status: 'starting',
  activeTurn: 0,
  title: '',
  cwd: '',
  model: 'google/gemini-4-neon',
  messages: [],
  pendingPermit: null,
  todos: [],
  stats: null,
  lastError: null,
  workerPid: null,
})
