import type { RecallEntry } from '#shared/ipc/events.ts'

/** A prompt on its way to an agent: all that those who handle it may know of it. */
export interface SentPrompt {
  readonly text: string
  /** Empty for one that belongs to no conversation. */
  readonly conversationId: string
  /** As the settings name it. */
  readonly model: string
  /** The session works here from now on; default: where it worked before, else the host's working folder. */
  readonly cwd?: string
  readonly agent?: string
  readonly attachments?: readonly PromptAttachment[]
  /** Comes before it: once the session has a prompt, nobody tells it any more. */
  readonly recall?: readonly RecallEntry[]
  /** What `acceptPrompt` gave for it. */
  readonly accepted?: string
  /** What the person has typed in the window, without what documents and programs add. */
  readonly said?: string
  /** It was sent before, and takes the place of that prompt if nobody has answered it. */
  readonly isRetry?: boolean
  /** The window goes on showing what it shows, also when that is no conversation yet. */
  readonly isBehind?: boolean
  /** Comes back with `steered` when the agent reads the prompt in mid-turn. */
  readonly turnId?: string
  /** A model has to answer, no rule. */
  readonly bypassFastPath?: boolean
  /** The `ended` of this turn waits for `consumeHeldEndedEvent`. */
  readonly suppressEndedEvent?: boolean
}

/** What a caller says beside the text. Without a conversation it is the active one, without a model the selected one. */
export type SendPromptOptions = Partial<Omit<SentPrompt, 'text'>>

/** The session that a prompt needs. */
export type SessionWish = Pick<SentPrompt, 'conversationId' | 'model' | 'cwd' | 'agent' | 'recall' | 'isBehind'>

/** A prompt that no agent gets. */
export type UnansweredPrompt = Pick<
  SentPrompt,
  'text' | 'conversationId' | 'model' | 'attachments' | 'recall' | 'accepted' | 'isRetry'
> & {
  /** In which it was said, and the folder that was open then. With what was accepted in an earlier run of the program. */
  readonly accountId?: string
  readonly openFolder?: string
}

export interface PromptAttachment {
  /** Base64, or a data URL. */
  readonly data: string
  readonly mimeType: string
  readonly name?: string
  /** The prompt tells what the file says. */
  readonly inText?: boolean
}
