/*
 * Turns the messages of a coming request into those that are sent. Earlier cuts are repeated
 * first, then old results are masked and notes added, and only then is the prompt measured and, if
 * need be, cut, so that the notes count towards its size. The steps share one `sent` object, and
 * the session state and turn memory carry over to the next request what was told and cut. A
 * changed compaction epoch shows that a step has made a cut.
 */
import type { EngineSessionMessage, ModelMessage, SessionHooks } from '#platform/engine/index.ts'
import type { HarnessPluginContext } from '../context.ts'
import { messageText } from '../core/messages.ts'
import { buildContextDeltas } from '../prompt/context-deltas.ts'
import { openingStart } from '../prompt/local-prompt.ts'
import { agentTavikProvider } from '../prompt/model-label.ts'
import { maskOldObservations } from '../results/observation-masking.ts'
import { withOpening } from './checkpoint-message.ts'
import { cutOver, renderCheckpoint, repeatCutover, type SentMessages } from './cut-over.ts'
import { fitDocuments } from './fit-documents.ts'
import { type ForkContext, withParentMessages } from './fork-context.ts'
import { measurePrompt, reportRequest } from './measure-request.ts'
import { addNote, repeatNotes } from './notes.ts'
import { sizeOf } from './offered-tools.ts'
import { compactAhead } from './prepared-summary.ts'
import { tellWhatHappened } from './reminders.ts'
import { cutIndex, summarizeBeginning } from './summarize-beginning.ts'
import { openingOf, type Surroundings } from './surroundings.ts'
import type { TavikTurn } from './tavik-turn.ts'
import { turnMemory } from './turn-memory.ts'
import type { TurnRequest } from './turn-request.ts'

export interface MessageSources extends Surroundings {
  readonly fork?: ForkContext
  /** The transcript, when a cut-off call is to be looked for. */
  readonly stored: readonly EngineSessionMessage[]
  readonly tavik?: TavikTurn
}

/** Of the window. A longer prompt would be refused: the engine measures only what was sent before. */
const fullest = 0.95

/** Shortens the conversation where it has to be, and adds what the model should know now. */
export async function shapeMessages(
  harness: HarnessPluginContext,
  turn: TurnRequest,
  event: SessionHooks['context'],
  sources: MessageSources,
): Promise<void> {
  const { fork, tavik } = sources
  const { contextTokens, documentRoom, isSpecialist, sessionID } = turn
  const state = harness.sessionState(sessionID)
  const memory = turnMemory.of(sessionID)
  const sent = repeatCutover(state, memory.figures, await withOpening(harness, turn, event.messages))
  sent.messages = sent.messages.map((message) => fitDocuments(message, documentRoom))
  // After a cutover the parent's messages aren't put in front again, as `cutIndex` only allows a
  // cut that reaches beyond them. Otherwise the offset becomes negative by their number: if 5
  // messages grow to 13, it is -8.
  if (fork && !state.activeSpeculativeCutover) {
    sent.messages = [...withParentMessages(fork, sent.messages)]
    sent.offset = sent.raw.length - sent.messages.length
  }
  const isForked = sent.offset < 0

  const tools = Object.entries(event.tools)
  // What the prompt holds besides messages. No later step changes it, so one sum serves the
  // masking and each measurement.
  const promptBytes =
    event.system.reduce((sum, { text }) => sum + Buffer.byteLength(text), 0) +
    tools.reduce((sum, [name, tool]) => sum + sizeOf(name, tool), 0)
  tavik?.repeatPruning(sent)
  const masked = maskResults(harness, turn, sent, promptBytes)

  const hasAllNotes = repeatNotes(state, sent.messages)
  // Where a note couldn't be repeated, the model is taken back to what the opening told it.
  // `tellNews` then compares from there and says the lost changes again.
  if (!hasAllNotes && memory.frozen) state.lastEmittedContextState = memory.frozen.told
  if (!isSpecialist) tellNews(harness, turn, sent.messages, sources)
  tavik?.tellNews(sent.messages)
  const recovers = tellWhatHappened(harness, turn, sent.messages, sources)

  // A function, because cuts change the messages and `tellAnew` may replace the frozen opening.
  // The opening is never written into `sent.messages`, so calling this repeatedly doesn't add it
  // twice.
  const opened = () => openWith(sent.messages, isForked ? '' : (memory.frozen?.opening ?? ''), tavik?.withBriefing)
  const measure = () => measurePrompt(opened(), promptBytes, memory.figures)
  const epoch = state.compactionEpoch
  if (tavik) await tavik.closeEpoch(sent, measure)
  else await compactAhead(harness, turn, sent, measure)
  // One cut for a request is enough: where the step above has made one, the beginning isn't cut
  // again, whatever the size. With a window of 8192 tokens the limit below is 7782.4.
  const isUncut = state.compactionEpoch === epoch
  if (isUncut && measure().tokens > contextTokens * fullest) await cutBeginning(harness, turn, sent)
  if (state.activeSpeculativeCutover && state.compactionEpoch !== epoch) tellAnew(harness, turn, sent.messages, sources)

  event.messages = opened()
  reportRequest(harness, turn, event, { ...measure(), masked, recovers, catalogue: sources.now.dynamicCatalog })
}

function maskResults(
  { cfg, diag, sessionState }: HarnessPluginContext,
  { contextTokens, model, sessionID }: TurnRequest,
  { messages }: SentMessages,
  extraPromptChars: number,
): number {
  // Agent Tavik's models are left out here; their results are pruned by `repeatPruning` before
  // this is called.
  if (!cfg.obsMask || model.providerID === agentTavikProvider) return 0
  const masked = maskOldObservations(messages, sessionState(sessionID), {
    providerID: model.providerID,
    contextTokens,
    extraPromptChars,
    cacheCPct: cfg.obsMaskCacheCPct,
    sizeOf: turnMemory.of(sessionID).figures.sizeOf,
  })
  diag.obsMasks += masked
  return masked
}

/** What has changed around the session since the model was last told. */
function tellNews(
  { diag, sessionState }: HarnessPluginContext,
  { sessionID }: TurnRequest,
  messages: ModelMessage[],
  { now }: Surroundings,
): void {
  const state = sessionState(sessionID)
  const memory = turnMemory.of(sessionID)
  addNote(state, messages, memory.repositoryNews)
  // Handed over once. If it stayed, the next request would tell it again.
  memory.repositoryNews = ''
  const before = state.lastEmittedContextState
  const news = before ? buildContextDeltas(before, now) : ''
  // Set before the early return, so the next comparison starts from here even when there was
  // nothing to tell. The first time there is no earlier state, and the present one is only
  // remembered.
  state.lastEmittedContextState = now
  if (!news) return
  addNote(state, messages, news)
  diag.contextDeltasEmitted += 1
  if (before?.dynamicCatalog !== now.dynamicCatalog) diag.dynamicCatalogUpdatesEmitted += 1
}

/** Notes below messages that a checkpoint has replaced are gone: what they said is told once more. */
function tellAnew(harness: HarnessPluginContext, turn: TurnRequest, messages: ModelMessage[], around: Surroundings) {
  const memory = turnMemory.of(turn.sessionID)
  const state = harness.sessionState(turn.sessionID)
  if (!memory.frozen) return
  // A local model gets a new opening that already holds the present state, so the comparison in
  // `tellNews` is of that state with itself. For others the opening stays as it was, and all that
  // changed since then is told below it.
  if (turn.isLocal) {
    const opening = openingOf(turn, around.now, state.staticGitSnapshotSection ?? '')
    memory.frozen = { ...memory.frozen, opening, told: around.now }
  }
  state.lastEmittedContextState = memory.frozen.told
  tellNews(harness, turn, messages, around)
}

/** After a restart, or with a smaller model, the whole conversation comes back and no longer fits. */
async function cutBeginning(harness: HarnessPluginContext, turn: TurnRequest, sent: SentMessages): Promise<void> {
  // Keeps three messages if it can, else only the last. Of three messages without a fork the first
  // try gives 0; the second gives 2, provided that the last one may stand at the beginning.
  const count = cutIndex(sent) || cutIndex(sent, 1)
  if (count === 0) return
  const summary = await summarizeBeginning(harness, turn, sent.messages, count)
  const checkpoint = renderCheckpoint(summary, sent.messages, count)
  await cutOver(harness, turn, sent, count, checkpoint)
}

type ChangeMessage = (message: ModelMessage) => ModelMessage

/** Puts what a session begins with before the first words. */
function openWith(
  messages: readonly ModelMessage[],
  opening: string,
  brief: ChangeMessage = (message) => message,
): ModelMessage[] {
  const [first, ...others] = messages
  if (first?.role !== 'user') return [...messages]
  const briefed = brief(first)
  // The first message may already carry an opening, which must not stand there twice. The briefing
  // comes before this check, so it is applied either way.
  if (!opening || briefed.role !== 'user' || messageText(briefed).startsWith(openingStart)) return [briefed, ...others]
  const { content } = briefed
  const isText = typeof content === 'string'
  // A new object takes the place of the first message, so the one in `messages` keeps its content
  // and can be opened anew by the next call.
  return [
    { ...briefed, content: isText ? `${opening}\n\n${content}` : [{ type: 'text', text: opening }, ...content] },
    ...others,
  ]
}
