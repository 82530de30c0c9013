import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import type { FileAttachment, ImageAttachment } from '#shared/contracts/composer-payload.ts'
import type { TurnStats } from '#shared/contracts/turn-stats.ts'
import type { AppModel } from './app-model.ts'

/** One message of a transcript. */
export interface AppMessage {
  /** `msg-<n>` when this page made it, else the id under which it is stored. */
  id: string
  role: 'user' | 'assistant'
  /** What is shown. While a reply streams, the end of what has arrived may be held back. */
  text: string
  /** All that has arrived. */
  rawText: string
  attachments?: readonly ImageAttachment[]
  fileAttachments?: readonly FileAttachment[]
  activity: readonly ActivityItem[]
  /** Empty unless the turn failed. */
  errorText: string
  /** When the turn began; 0 on a prompt. */
  startedAtMs: number
  firstTokenAtMs?: number
  durationMs: number | null
  model?: string
  /** Was chosen then for all other prompts, while `model` was meant for this one alone. */
  usualModel?: string
  stats?: TurnStats
  /** What the turn does while nothing of it can be shown yet. */
  statusPhase?: string
  statusDetail?: string
  /** The model that answers the running turn, where that isn't the one that `model` names. */
  servedName?: string
  /**
   * Where the running answer begins: the number of items before it, and the text. `heard` is what other devices were told
   * of an attempt at it that failed.
   */
  answerStart?: { items: number; text: string; heard: string }
  /** The person stopped the turn, or said something while it was being written. */
  stopped?: boolean
  /** The program has answered a command: no agent has heard of it. */
  isByProgram?: true
  /** The answer ends before the model was done: at its token limit, or where the provider has stepped in. */
  cutOff?: CutOff
  /**
   * The turn that begins with this reply, until the agent has read its prompt. What it says before that still belongs to
   * the reply above.
   */
  awaitedTurnId?: string
  streaming: boolean
  /** Its prompt may be missing here, or what came while the page was loaded again. The host has all of it. */
  isPartial?: boolean
  /** It was asked for without an account: no cloud gets it, whoever logs in before it is complete. */
  staysHere?: true
  /** New text fades in. */
  fadeActive: boolean
}

const cutOffs = ['length', 'content_filter'] as const
export type CutOff = (typeof cutOffs)[number]

/** Why an answer that ended like this isn't whole. */
export const cutOffOf = (ending: string | null): CutOff | undefined => cutOffs.find((known) => known === ending)

/** A conversation that was left while its turn ran, or whose only copy is this page's. */
export interface BackgroundThread {
  conversationId: string
  activeTurnId: string
  submitting: boolean
  streaming: boolean
  cwd: string
  lastSyncedSeq: number
  messages: readonly AppMessage[]
  /** As in the shown conversation; absent when the messages are all there are. */
  earlier?: string
  undone?: Undone
}

/** What was taken back. It can be put back while nothing else is said. */
export interface Undone {
  /**
   * The message that it stood behind, or an empty text for the first turn. Where words stay, the last one of the turn that did
   * this to files.
   */
  readonly after: string
  /** Files that have stayed, since what changed them may be the person's own work. Whole paths, first what is most likely that. */
  readonly unclearFiles: readonly string[]
  /** Those of them that the person wants to keep as they are. */
  readonly keptFiles: readonly string[]
}

/** What turns that were taken back have done and is still there. */
export interface LeftByUndo {
  readonly conversationId: string
  /** Whole paths. */
  readonly files: readonly string[]
  /** They may have changed something where nobody can take it back. */
  readonly commands: readonly string[]
}

/** The conversation that is shown and its running turn. */
export interface TranscriptFields {
  /** Empty for a new chat without a prompt. */
  conversationId: string
  /** Grows when another conversation is shown. A new chat stays the same one when it gets its id. */
  chatGen: number
  /** The running turn, when this page started it; empty otherwise. */
  activeTurnId: string
  messages: readonly AppMessage[]
  /** The host has more in front of the first message: this asks for it. Empty when all is here. */
  earlier: string
  /** Null when nothing was taken back. */
  undone: Undone | null
  /** Of the conversation in which something was taken back last. It holds as long as that can be put back. */
  leftByUndo: LeftByUndo | null
  /** How many messages were put in front of those that were shown first. */
  messagesInFront: number
  /** How many messages of other devices the agent has been told of. */
  heardElsewhere: number
  /** Somebody has archived it elsewhere. It comes back to the list with the next prompt. */
  isArchived: boolean
  /** A prompt was sent and the host has not yet said whether it takes it. */
  submitting: boolean
  /** A turn runs. */
  streaming: boolean
  /** The newest event of the cloud that the transcript holds. */
  lastSyncedSeq: number
  /** The conversation whose first load runs; empty otherwise. */
  loadingConversationId: string
  /** Grows with every load; the answer to an older one is dropped. */
  conversationLoadGen: number
  /** The project that the next new conversation belongs to. */
  newChatProjectId: string | null
  /** By conversation. */
  backgroundThreads: Readonly<Record<string, BackgroundThread>>
  /** The one counter behind `msg-<n>` and `act-<n>`, also of conversations in the background. */
  nextSeq: number
  /** When text was last shown; -1 before the first. */
  lastDeliveryAt: number
  /** Grows with every timer that shows what was held back; an older timer is ignored. */
  flushGen: number
  idleTimerArmed: boolean
  idleFlushDueAt: number
}

export const emptyTranscript: Readonly<TranscriptFields> = {
  conversationId: '',
  chatGen: 0,
  activeTurnId: '',
  messages: [],
  earlier: '',
  undone: null,
  leftByUndo: null,
  messagesInFront: 0,
  heardElsewhere: 0,
  isArchived: false,
  submitting: false,
  streaming: false,
  lastSyncedSeq: 0,
  loadingConversationId: '',
  conversationLoadGen: 0,
  newChatProjectId: null,
  backgroundThreads: {},
  nextSeq: 0,
  lastDeliveryAt: -1,
  flushGen: 0,
  idleTimerArmed: false,
  idleFlushDueAt: 0,
}

export const canPutBack = ({ messages, undone }: Pick<TranscriptFields, 'messages' | 'undone'>): boolean =>
  undone?.after === lastMessageId(messages)

export const undoneBehind = (messages: readonly AppMessage[], unclearFiles: readonly string[] = []): Undone => ({
  after: lastMessageId(messages),
  unclearFiles,
  keptFiles: [],
})

export const lastMessageId = (messages: readonly AppMessage[]): string => messages.at(-1)?.id ?? ''

export const isOfThisPage = ({ id }: AppMessage): boolean => id.startsWith('msg-')

/** A reply that was loaded goes on here: now this page knows more of it than the cloud. */
export function goOnWith(
  { messages, nextSeq }: Pick<AppModel, 'messages' | 'nextSeq'>,
  place: number,
): Pick<AppModel, 'messages' | 'nextSeq' | 'streaming'> {
  const reply = { ...messages[place]!, id: `msg-${nextSeq + 1}`, isPartial: true }
  return { messages: messages.with(place, reply), nextSeq: nextSeq + 1, streaming: true }
}

/** Appends a prompt to the transcript, and the reply that it waits for. */
export function addPrompt(
  { messages, nextSeq }: Pick<AppModel, 'messages' | 'nextSeq'>,
  { text, attachments, fileAttachments }: Pick<AppMessage, 'text' | 'attachments' | 'fileAttachments'>,
  reply: Pick<
    AppMessage,
    'startedAtMs' | 'model' | 'usualModel' | 'statusPhase' | 'statusDetail' | 'awaitedTurnId' | 'staysHere'
  >,
): Pick<AppModel, 'messages' | 'nextSeq'> {
  const empty = { activity: [], errorText: '', durationMs: null }
  const prompt: AppMessage = {
    ...empty,
    id: `msg-${nextSeq + 1}`,
    role: 'user',
    text,
    rawText: text,
    ...(attachments?.length && { attachments }),
    ...(fileAttachments?.length && { fileAttachments }),
    startedAtMs: 0,
    streaming: false,
    fadeActive: false,
  }
  const waiting: AppMessage = {
    ...empty,
    id: `msg-${nextSeq + 2}`,
    role: 'assistant',
    text: '',
    rawText: '',
    ...reply,
    streaming: true,
    fadeActive: true,
  }
  return { messages: [...messages, prompt, waiting], nextSeq: nextSeq + 2 }
}
