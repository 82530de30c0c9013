/*
 * Carries questions from an agent to a person and answers back into the session.
 * `synthesizeInteraction` gathers ledger, title, last answer and taint for a draft;
 * `resolveInteraction` applies the answer to the ledger and passes it on as a prompt;
 * `goOnWithAnswer` runs a prompt that already holds an answer. Both ways back mark the
 * conversation as tainted by text from outside, as early as its session is known, so that the mark
 * doesn't wait for the turn to end.
 */
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { untilLeft } from '../../../base/person.ts'
import type { VantrelEngine } from '../../../engine/vantrel-engine.ts'
import { renderSymbolicStateLedger } from '../../core/render-ledger.ts'
import { addTaint, type ConversationTaint } from '../../core/taint.ts'
import type { InteractionAnswer, InteractionRequest } from '../operations.ts'
import type { TavikTurns } from '../turns.ts'
import {
  applyResolvedInteractionToLedger,
  buildDecisionConstraintRule,
  buildResolvedAskResumePrompt,
  isDecided,
  isFromOutside,
  quoteForeignText,
} from './apply-decision.ts'
import { chosenHypothesis, draftDecisionInteraction } from './draft-interaction.ts'

export interface DeskNeighbours {
  readonly engine: VantrelEngine
  readonly turns: TavikTurns
  /** Of a session's whole conversation. */
  readonly taintOf: (sessionId: string) => Promise<ConversationTaint>
}

/** Writes what an agent has to ask, from all that it knows. */
export async function synthesizeInteraction(
  { engine, taintOf, turns }: DeskNeighbours,
  { conversationOrSessionId, ...request }: InteractionRequest,
) {
  // Without a record the engine is asked with the id as given, and title and last answer stay
  // undefined.
  const record = conversationOrSessionId ? turns.book.find(conversationOrSessionId.trim()) : undefined
  const known = await engine.getAgentTavikSymbolicLedger(record?.id ?? conversationOrSessionId)
  const { conversationId, ledger, sessionId } = known
  const taint = sessionId ? await taintOf(sessionId) : undefined
  // Passes over later assistant messages whose text is blank.
  const lastAnswer = record?.messages.findLast(({ role, text }) => role === 'assistant' && text.trim())
  // What the request says of taint can add to what is known of the conversation but can't clear
  // it: false from the caller still gives true when the session is tainted.
  const drafted = draftDecisionInteraction({
    ...request,
    ledger,
    sessionTitle: record?.title,
    recentQuestionText: lastAnswer?.text,
    sessionTainted: request.sessionTainted === true || taint?.sessionTainted === true,
  })
  return { ...drafted, sessionId, conversationId: record?.id ?? conversationId }
}

/** Keeps a person's answer as a rule of the session, and has the agent go on with it, now or with the next prompt. */
export async function resolveInteraction(
  { engine, taintOf, turns }: DeskNeighbours,
  { conversationOrSessionId, interaction, resolution, resumeNow, syncUi }: InteractionAnswer,
) {
  const left = untilLeft()
  const id = conversationOrSessionId.trim()
  const known = await engine.getAgentTavikSymbolicLedger(turns.book.find(id)?.id ?? id)
  const { ledgerPath, sessionId } = known
  // Thrown before taint, ledger or queue have been touched.
  if (!ledgerPath || !sessionId) throw new Error(`Session not found: ${id}`)
  // Comes before the answer enters the ledger or a prompt, so that the conversation is already
  // marked when the agent reads it.
  if (isFromOutside(resolution)) addTaint(await taintOf(sessionId), `interaction:${resolution.channel}`)

  // Looked up in the ledger as it was before the answer is applied, the same one that `isDecided`
  // gets below.
  const settled = known.ledger && chosenHypothesis(known.ledger, resolution.choiceId)
  const ledger = await applyResolvedInteractionToLedger(ledgerPath, interaction, resolution)
  // The ledger call is done by now: an abort here doesn't take it back, it only keeps the prompt
  // from being queued, steered or run.
  left.throwIfAborted()
  const resumePrompt = buildResolvedAskResumePrompt(interaction, resolution, isDecided(known.ledger, interaction))
  const conversationId = known.conversationId ?? id
  const applied = {
    ok: true,
    ledgerPath,
    ledger,
    epochLedgerXml: renderSymbolicStateLedger(ledger),
    resumePrompt,
    appliedRule: buildDecisionConstraintRule(interaction, resolution),
    resolvedHypothesisId: settled?.id ?? null,
    sessionId,
    conversationId,
  }
  // Starts nothing: the prompt waits as a note of the conversation.
  if (!resumeNow) {
    engine.queueConversationContextNote(conversationId, resumePrompt)
    return { ...applied, resumed: false }
  }
  // A turn that is running gets the prompt as steering instead of a second turn beside it.
  // `resumed` then tells whether the steering was accepted, and the result has no `turn`.
  if (engine.isTurnActive(conversationId)) {
    const { ok } = await turns.steer({ conversationId, message: resumePrompt, syncUi })
    return { ...applied, resumed: ok }
  }
  // Waits for the result of the turn, so the caller hears back only then.
  const turn = await turns.runTurn({ conversationId, prompt: resumePrompt, syncUi })
  return { ...applied, resumed: turn.ok, turn }
}

export interface ForeignAnswer {
  readonly conversationId: string
  readonly prompt: string
}

/** Runs a prompt that the cloud has made of somebody's answer. True when the turn came to its end. */
export async function goOnWithAnswer(
  { engine, taintOf, turns }: DeskNeighbours,
  { conversationId, prompt }: ForeignAnswer,
): Promise<boolean> {
  // A blank prompt leaves neither taint nor turn behind.
  if (!prompt.trim()) return false
  const left = untilLeft()
  let isTainted = false
  // Called once before the turn and again at each event. While no session is known it returns
  // without setting the flag, so the next event tries again. The flag is set before the await, so
  // that events arriving meanwhile don't add the taint twice.
  const taint = async () => {
    const sessionId = engine.resolveSessionIdForConversation(conversationId)
    if (!sessionId || isTainted) return
    isTainted = true
    addTaint(await taintOf(sessionId), 'interaction:cloud')
  }
  await engine.getAgentTavikSymbolicLedger(conversationId) // finds the session of an earlier run
  await taint()
  left.throwIfAborted()
  const quoted = quoteForeignText(prompt).join('\n')
  // A new conversation has its session only when the turn begins.
  const onEvent = () => void taint().catch((error) => logNonFatalError('tavik-control', error, 'taint'))
  const { ok } = await turns.runTurn({ conversationId, prompt: quoted, onEvent })
  return ok
}
