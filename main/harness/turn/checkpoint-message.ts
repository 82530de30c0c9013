import path from 'node:path'
import { Effect } from 'effect'
import { type EngineSessionMessage, lastRefusal, type ModelMessage } from '#platform/engine/index.ts'
import { writeFileAtomic } from '../../base/files/atomic-file.ts'
import { longestPrompt } from '../compaction/summary-transcript.ts'
import { requestOf } from '../compaction/typed-prompt.ts'
import type { HarnessPluginContext } from '../context.ts'
import { goOnWith, isCheckpoint } from '../core/checkpoint.ts'
import { messageText } from '../core/messages.ts'
import { truncateMiddle } from '../core/truncate-middle.ts'
import { makeRoomForSpill, spillQuota } from '../results/spill-files.ts'
import { failingTo } from './failing-to.ts'
import { carryOn, findHandedOver, type HandedOver } from './handed-over.ts'
import { turnMemory } from './turn-memory.ts'
import type { TurnRequest } from './turn-request.ts'

type Session = Pick<TurnRequest, 'sessionID' | 'contextTokens'>
type Transcript = readonly EngineSessionMessage[]

/**
 * A checkpoint as it is sent, with what a person has handed over before: a summary drops documents and pictures, and nobody
 * hands them over twice.
 */
export async function makeCheckpointMessage(
  harness: HarnessPluginContext,
  { contextTokens, sessionID }: Session,
  checkpoint: string,
  standing: readonly ModelMessage[],
  given?: readonly HandedOver[],
): Promise<ModelMessage> {
  const handedOver = given ?? findHandedOver(await readTranscript(harness, sessionID))
  const carried = carryOn(handedOver, checkpoint, standing, contextTokens)
  const isStored = carried.isCut && harness.cfg.diskToolSpill
  const file = isStored && (await failingTo('', 'handed-over', () => storeTexts(harness, sessionID, handedOver)))
  const prompts = carried.prompts.flatMap(({ files, text }) => [
    textPart(`Handed to you earlier:\n\n${text}`),
    ...files,
  ])
  const tag = checkpoint.slice(0, checkpoint.indexOf('>') + 1)
  const opening = prompts.length > 0 ? `${tag}\n${aboveOldPrompts}` : tag
  const told = [
    file && `All texts that were handed to you are in ${file}, also what is left out here.`,
    carried.lostFiles > 0 && `Attached files that are left out here: ${carried.lostFiles}`,
    checkpoint.slice(tag.length).trimStart(),
  ]
  // What changes least comes first: a model on this computer needn't read it anew after each checkpoint.
  return { role: 'user', content: [textPart(opening), ...prompts, textPart(told.filter(Boolean).join('\n\n'))] }
}

/** Without it an old task would read like a new one. */
const aboveOldPrompts =
  'First what was handed to you earlier. It may be done by now: what is wanted now stands below it.'

const textPart = (text: string) => ({ type: 'text' as const, text })

/** Makes the same of the engine's own checkpoint, which begins the conversation after a compaction. */
export async function withOpening(
  harness: HarnessPluginContext,
  session: Session,
  messages: readonly ModelMessage[],
): Promise<readonly ModelMessage[]> {
  const checkpoint = messages[0] ? messageText(messages[0]) : ''
  if (!isCheckpoint(checkpoint)) return messages
  const { contextTokens, sessionID } = session
  const memory = turnMemory.of(sessionID)
  // Another model may have room for more.
  if (memory.opening?.checkpoint !== checkpoint || memory.opening.contextTokens !== contextTokens) {
    memory.opening = { checkpoint, contextTokens, messages: await makeOpening(harness, session, messages) }
  }
  return [...memory.opening.messages, ...messages.slice(memory.opening.messages.length)]
}

async function makeOpening(
  harness: HarnessPluginContext,
  session: Session,
  [first, ...others]: readonly ModelMessage[],
): Promise<readonly ModelMessage[]> {
  const transcript = await readTranscript(harness, session.sessionID)
  const compaction = transcript.findLast((message) => message.type === 'compaction')
  // What came later counts for nothing, or after a restart the conversation would begin in another way.
  const past = compaction ? transcript.slice(0, transcript.indexOf(compaction)) : []
  const standing = others.filter(({ id }) => past.some((message) => message.id === id))
  // The engine repeats documents there, as far as it has room. They stand in the checkpoint now.
  const request = compaction?.request && openRequest(past, standing)
  const goOn = request ? [{ role: 'user' as const, content: goOnWith(request) }] : []
  const checkpoint = first ? messageText(first) : ''
  const handedOver = findHandedOver(past, lastRefusal(transcript))
  return [await makeCheckpointMessage(harness, session, checkpoint, [...goOn, ...standing], handedOver), ...goOn]
}

/**
 * Takes the files out of a conversation's opening if a provider has just refused them: the engine, which leaves out refused
 * files by itself, doesn't know of these. False when there are none.
 */
export async function dropRefusedFiles(harness: HarnessPluginContext, sessionID: string): Promise<boolean> {
  const memory = turnMemory.of(sessionID)
  if (!memory.opening?.messages.some(hasFiles)) return false
  const transcript = await readTranscript(harness, sessionID)
  if (lastRefusal(transcript) !== transcript.length - 1) return false
  memory.opening = undefined
  return true
}

const hasFiles = ({ content }: ModelMessage) =>
  typeof content !== 'string' && content.some(({ type }) => type === 'file')

/** What a person has typed in the turn that a compaction has interrupted; "" when the agent has begun it by itself. */
function openRequest(past: Transcript, standing: readonly ModelMessage[]): string {
  const turn = past.slice(past.findLastIndex(({ type }) => type === 'idle') + 1)
  const replaced = turn.filter(({ id }) => !standing.some((message) => message.id === id))
  const typed = replaced.flatMap((message) => (message.type === 'user' ? requestOf(message.text) || [] : []))
  return truncateMiddle(typed.join('\n\n'), longestPrompt)
}

const readTranscript = ({ engine }: HarnessPluginContext, sessionID: string): Promise<Transcript> =>
  Effect.runPromise(Effect.orElseSucceed(engine.session.context({ sessionID }), () => []))

/** Puts the texts where long results are, which the agent may read. Its name stays, or a model would read all anew. */
async function storeTexts(
  { folders, options }: HarnessPluginContext,
  sessionID: string,
  handedOver: readonly HandedOver[],
): Promise<string> {
  const texts = Buffer.from(handedOver.map(({ text }) => text).join('\n\n'))
  const file = path.join(folders.ofSession(sessionID).toolOutputs, 'out-0000-handed-over.txt')
  await makeRoomForSpill(folders, texts.length, spillQuota(options.toolOutputQuotaBytes))
  await writeFileAtomic(file, texts)
  return file
}
