import type { SessionHooks } from '#platform/engine/index.ts'
import { documentRoom } from '#shared/text/document-room.ts'
import { isLocalProvider } from '../prompt/model-label.ts'

/** What a turn is about to ask its model, and for whom. */
export interface TurnRequest {
  readonly sessionID: string
  /** The session's folder, or its worktree. */
  readonly cwd: string
  readonly model: SessionHooks['context']['model']
  readonly contextTokens: number
  /** So many tokens of the documents in a prompt the model gets. */
  readonly documentRoom: number
  /** Of the agent, in lower case. */
  readonly role: string
  /** Looks something up for another session, and needs nothing of what surrounds the work. */
  readonly isAuxiliary: boolean
  /** Has a prompt and tools of its own. */
  readonly isSpecialist: boolean
  /** The model is on the person's own computer. */
  readonly isLocal: boolean
  /** The model was never taught to use tools. */
  readonly canOnlyTalk: boolean
  /** A change of it changes the system text. */
  readonly contextTier: string
}

/** Whether a prompt of this tier was written for a model without tools. */
export const isForTalking = (contextTier = ''): boolean => contextTier.startsWith(talkTier)
const talkTier = 'quorlix:talk:'

const auxiliaryRoles: readonly string[] = ['explore', 'past_chat', 'title', 'compaction', 'summary']
const specialistRoles: readonly string[] = ['explore', 'past_chat', 'verify', 'coordinator']

/** `inPlace` is the name of what answers in the place of the model. */
export function describeRequest(
  event: SessionHooks['context'],
  cwd: string,
  canOnlyTalk: boolean,
  inPlace?: string,
): TurnRequest {
  const { agent, contextTokens, isGuess, model, sessionID } = event
  const role = agent.trim().toLowerCase() || 'build'
  const isLocal = isLocalProvider(model.providerID)
  const tier = contextTokens <= 8192 ? '8k' : contextTokens <= 16_384 ? '16k' : '32k+'
  return {
    sessionID,
    cwd,
    model,
    contextTokens,
    documentRoom: documentRoom(isGuess ? undefined : contextTokens),
    role,
    isLocal,
    canOnlyTalk,
    isAuxiliary: auxiliaryRoles.includes(role),
    isSpecialist: specialistRoles.includes(role),
    contextTier: isLocal ? `${canOnlyTalk ? talkTier : 'quorlix:'}${tier}${inPlace ? ` ${inPlace}` : ''}` : 'cloud',
  }
}
