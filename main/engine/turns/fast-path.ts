import type { EngineHostEvent } from '../../host/ipc/host-event.ts'

/** Answers simple prompts to Agent Tavik by rule, before any model is asked. */
export interface FastPath {
  readonly isEnabled: () => boolean
  /** Emits `reply` and `ended` itself when it answers. */
  readonly run: (prompt: FastPathPrompt) => Promise<FastPathVerdict>
}

export interface FastPathPrompt {
  readonly text: string
  readonly model: string
  readonly conversationId: string
  readonly cwd: string
  readonly hasAttachments: boolean
  /** The conversation's tools run in a container. */
  readonly inContainer: boolean
  /** The person asked for a model. */
  readonly bypass: boolean
  /** `ended` isn't emitted. */
  readonly suppressEnded: boolean
  readonly emit: (event: EngineHostEvent) => void
  /** Tells the conversation's model, with the next prompt, what was said without it. */
  readonly queueNote: (note: string) => void
}

export interface FastPathVerdict {
  readonly intercepted: boolean
  /** The prompt without a command that was meant for the fast path. */
  readonly promptForLlm: string
}
