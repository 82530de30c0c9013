import { Deferred, Effect } from 'effect'
import type { EngineSessionMessage, RevertedFiles } from '#platform/engine/index.ts'
import type { BackgroundJobRecord } from '#shared/contracts/agent-work.ts'
import { textOf } from '#shared/json/fields.ts'
import { typedPrompt, withoutRecall } from '#shared/text/prompt-context.ts'
import { hearFrom, isSilent, silenceOf } from '../../base/files/resolve-directory.ts'
import { conversationContainer } from '../bindings.ts'
import type { EngineHostContext } from '../context.ts'
import { withFastAnswer } from '../events/fast-answers.ts'
import { readTranscript } from '../events/transcript.ts'
import {
  accountMetadataKey,
  bindConversation,
  conversationOf,
  newConversationMetadata,
  sessionFolder,
  sessionOf,
} from '../sessions.ts'
import { callsIn, changedHost, doneBeyondUndo } from './beyond-undo.ts'
import { syncConversationMirror } from './conversation-mirror.ts'
import { outcomeOf, Refusal, shownSession } from './outcome.ts'
import { noteStaged } from './staged-files.ts'

/** Puts a summary in the place of the shown session's older messages. A running turn does it between two steps. */
export const compactSession = Effect.fnUntraced(function* (ctx: EngineHostContext, conversationId?: string) {
  const { engine, sessionID } = yield* shownSession(ctx, 'No active session to compact.', conversationId)
  const before = yield* engine.sessions.context({ sessionID })
  if (!hasNewAnswer(before)) return {}

  const summarised = Deferred.makeUnsafe<void>()
  const atRest = Effect.gen(function* () {
    yield* engine.sessions.wait({ sessionID })
    const after = yield* engine.sessions.context({ sessionID })
    if (summaries(after) > summaries(before)) return
    return yield* new Refusal({ message: 'The session could not be compacted.' })
  })
  const session = sessionOf(ctx, sessionID)
  session.onCompacted = () => Deferred.doneUnsafe(summarised, Effect.void)
  yield* engine.sessions.compact({ sessionID }).pipe(
    Effect.andThen(Effect.raceFirst(Deferred.await(summarised), atRest)),
    Effect.ensuring(
      Effect.sync(() => {
        session.onCompacted = null
      }),
    ),
  )
  return {}
}, outcomeOf)

const summaries = (transcript: readonly EngineSessionMessage[]) =>
  transcript.filter(({ type }) => type === 'compaction').length

/** Otherwise there is nothing to sum up. */
const hasNewAnswer = (transcript: readonly EngineSessionMessage[]) =>
  transcript.findLastIndex(({ type }) => type === 'assistant') >
  transcript.findLastIndex(({ type }) => type === 'compaction')

/**
 * A session whose last turn can be taken back or put back. That looks at its files without waiting, so a silent drive would
 * hold up all windows.
 */
const revertible = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  nothing: string,
  conversationId?: string,
  files = true,
) {
  const { engine, sessionID } = yield* shownSession(ctx, nothing, conversationId)
  const folder = sessionFolder(ctx, sessionID)
  if (files) yield* Effect.promise(() => hearFrom(folder))
  if (files && isSilent(folder)) return yield* new Refusal({ message: silenceOf(folder) })
  if (isAtWork(ctx, sessionID)) return yield* new Refusal({ message: 'Cannot revert while a turn is running.' })
  return { engine, folder, sessionID }
})

/** Or about to be: what counts prompts from the end would take the one before for that which is still on its way. */
function isAtWork(ctx: EngineHostContext, sessionID: string): boolean {
  const { conversationId, turn } = sessionOf(ctx, sessionID)
  return turn !== null || ctx.options.isPromptWaiting?.(conversationId) === true
}

export interface Fork {
  /** Of the copy, which becomes a conversation of its own. Without it, it takes the place of the original in its conversation. */
  readonly conversationId?: string
  /** The conversation to copy, by default the shown one. */
  readonly originalId?: string
  /** So many of the last prompts stay behind, with all that followed the first of them. */
  readonly promptsBelow?: number
}

/** Goes on in a copy of a session. The original stays as it is. */
export const forkSession = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  { conversationId, originalId, promptsBelow = 0 }: Fork = {},
) {
  const { engine, sessionID } = yield* shownSession(ctx, 'No active session to fork.', originalId)
  // Nobody could stop it any more: the conversation would be the copy's.
  if (isAtWork(ctx, sessionID)) return yield* new Refusal({ message: 'Cannot fork while a turn is running.' })
  const prompts = promptsBelow > 0 ? (yield* engine.sessions.context({ sessionID })).filter(isPrompt) : []
  if (prompts.length < promptsBelow) return yield* new Refusal({ message: 'This reply is no longer there.' })
  const { conversationId: original, cwd, isForeign, model } = sessionOf(ctx, sessionID)
  if (conversationId) {
    // What was begun without an account stays so: no cloud knows it, whoever is here now.
    const { metadata } = yield* engine.sessions.get({ sessionID })
    conversationOf(ctx, conversationId).accountId = textOf(metadata[accountMetadataKey])
  }
  const { id } = yield* engine.sessions.fork({
    sessionID,
    before: prompts.at(-promptsBelow)?.id,
    ...(conversationId && { metadata: newConversationMetadata(ctx, conversationId, { folder: cwd, isForeign }) }),
  })
  const fork = sessionOf(ctx, id)
  Object.assign(fork, { managed: true, cwd, isForeign, model })
  const continued = conversationId || original
  if (continued) bindConversation(ctx, continued, id)
  else ctx.activeSessionId = id
  if (conversationId) {
    yield* Effect.promise(async () => ctx.options.archive?.copyHost(original, conversationId))
    yield* syncConversationMirror(ctx, id)
  }
  return { sessionId: id }
}, outcomeOf)

const isPrompt = (message: EngineSessionMessage): boolean => promptIn(message) !== undefined

/** As the person sees it: an instant answer is stored with its prompt, in one message. */
function promptIn(message: EngineSessionMessage) {
  const [shown] = withFastAnswer(message)
  return shown?.type === 'user' ? shown : undefined
}

export interface Undoing {
  /** Also what the turn did to files. */
  readonly files?: boolean
  /** Of the shown session by default. */
  readonly conversationId?: string
  /** The last prompt as the page shows it. Then the words stay, here as in the cloud, and only files are taken back. */
  readonly prompt?: string
}

/**
 * Takes back the last prompt of a session and what followed it. `skippedFiles` can't go back, `unclearFiles` may be somebody
 * else's work, and what `commands` did beyond the project stays. Until something new is said, all of it can be put back.
 */
export const revertLastTurn = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  { files = true, conversationId, prompt: shown }: Undoing = {},
) {
  const { engine, folder, sessionID } = yield* revertible(ctx, 'No active session to revert.', conversationId, files)
  const transcript = yield* engine.sessions.context({ sessionID })
  const prompt = transcript.findLast(isPrompt)
  const keepsWords = shown !== undefined
  if (keepsWords && !(prompt && isSamePrompt(prompt, shown))) {
    return yield* new Refusal({ message: 'This turn ran on another computer.' })
  }
  if (!prompt) return yield* new Refusal({ message: 'No user turn found to revert.' })
  // It would go on changing files, and report to somebody who knows nothing of it.
  const isOfTurn = (job: BackgroundJobRecord) => job.sessionId === sessionID && job.startedAtMs >= prompt.time.created
  if ([...ctx.jobs.values()].some((job) => job.status === 'running' && isOfTurn(job))) {
    return yield* new Refusal({ message: 'Something still runs in the background. Stop it to revert.' })
  }
  const calls = transcript.slice(transcript.indexOf(prompt)).flatMap(callsIn)
  const host = calls.map(changedHost).find(Boolean)
  if (host) return yield* new Refusal({ message: `This turn has changed things on ${host}. They can't be undone.` })
  const revert = engine.sessions.revert.stage({
    sessionID,
    messageID: prompt.id,
    files,
    ...(keepsWords && { keepsWords }),
  })
  const reverted = yield* files ? unstaging(folder, revert) : revert
  const isInContainer = conversationContainer(ctx, sessionOf(ctx, sessionID).conversationId) !== null
  return { ...reverted, commands: yield* Effect.promise(() => doneBeyondUndo(calls, folder, isInContainer)) }
}, outcomeOf)

/** What goes back is no longer staged. */
const unstaging = Effect.fnUntraced(function* <Failure>(folder: string, revert: Effect.Effect<RevertedFiles, Failure>) {
  const unstage = yield* Effect.promise(() => noteStaged(folder))
  const reverted = yield* revert
  yield* Effect.promise(unstage)
  return reverted
})

/** The agent gets it without a command in front, and a picture alone with words of the program. */
function isSamePrompt(message: EngineSessionMessage, shown: string): boolean {
  const prompt = promptIn(message)
  const [kept, typed] = [typedPrompt(prompt?.text ?? ''), typedPrompt(shown)]
  return typed ? kept !== '' && typed.endsWith(kept) : Boolean(prompt?.files?.length)
}

export interface FurtherUndoing {
  /** By default the shown one. */
  readonly conversationId?: string
  /** Files that stay as they are. */
  readonly except?: readonly string[]
}

/** After `revertLastTurn`: also takes back the `unclearFiles` that it has left. */
export const revertUnclear = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  { conversationId, except = [] }: FurtherUndoing = {},
) {
  const { engine, folder, sessionID } = yield* revertible(ctx, 'There is nothing to undo.', conversationId)
  return yield* unstaging(folder, engine.sessions.revert.unclear({ sessionID, except }))
}, outcomeOf)

export const putBackTurn = Effect.fnUntraced(function* (ctx: EngineHostContext, conversationId?: string) {
  const { engine, sessionID } = yield* revertible(ctx, 'There is nothing to put back.', conversationId)
  return yield* engine.sessions.revert.undo({ sessionID })
}, outcomeOf)

/** What was said in the shown session, as a document. */
export const exportSessionMarkdown = Effect.fnUntraced(function* (ctx: EngineHostContext) {
  const { engine, sessionID } = yield* shownSession(ctx, 'No active session to export.')
  const head = [
    '# Vantrel Session Transcript',
    '',
    `- **Session ID:** \`${sessionID}\``,
    `- **Model:** \`${ctx.selectedModel}\``,
    `- **Workspace:** \`${sessionFolder(ctx, sessionID)}\``,
    `- **Exported:** ${new Date().toISOString()}`,
    '',
  ]
  const said = (yield* readTranscript(engine, sessionID)).flatMap(section)
  return { markdown: [...head, ...said].join('\n') }
}, outcomeOf)

function section(message: EngineSessionMessage): string[] {
  if (message.type !== 'user' && message.type !== 'assistant') return []
  const texts = message.type === 'user' ? [withoutRecall(message.text)] : message.parts.map(({ text }) => text)
  const text = texts.map((text) => text.trim()).filter(Boolean)
  return text.length > 0 ? [message.type === 'user' ? '## User' : '## Assistant', '', text.join('\n\n'), ''] : []
}
