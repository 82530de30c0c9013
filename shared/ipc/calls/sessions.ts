export interface ToolServer {
  readonly name: string
  readonly status: string
  /** Why it failed, or "". */
  readonly error: string
}

/**
 * What a person does with the session that the window shows, and with the tool servers of all sessions. Without a
 * `conversationId` it is the one that was opened last, in whichever window.
 */
export interface SessionCalls {
  ideCompactSession(said: { conversationId?: string }): void
  /**
   * With a new `conversationId` the copy of `originalId`'s session is a conversation of its own, else it takes the place of
   * the original. It ends before the last `promptsBelow` prompts; 0 copies all.
   */
  ideForkSession(said: { conversationId?: string; originalId?: string; promptsBelow?: number }): { sessionId: string }
  /**
   * `files`: what the turn did to files is undone as well. What its commands did stays: `commands` may have changed things.
   * `prompt`, the one that the page shows last, for a conversation that the cloud keeps, too. The cloud can't forget a turn,
   * so its words stay, and it fails when this turn ran on another computer.
   */
  ideRevertSession(said: { conversationId?: string; files?: boolean; prompt?: string }): {
    skippedFiles: readonly string[]
    unclearFiles: readonly string[]
    commands?: readonly string[]
  }
  /** Also takes back `unclearFiles`, which may be somebody else's work, but for those in `except`. */
  ideRevertUnclear(said: { conversationId?: string; except?: readonly string[] }): {
    skippedFiles: readonly string[]
    unclearFiles: readonly string[]
  }
  /** What was reverted last, while nothing has been said since. */
  idePutBackTurn(said: { conversationId?: string }): { skippedFiles: readonly string[] }
  /** Also puts it into the clipboard. */
  ideExportTranscript(): { markdown: string }
  /** Asks beside the conversation, which doesn't hear of it. */
  ideAskBtw(said: { question: string }): { answer: string }

  ideMcpStatus(): { servers: readonly ToolServer[]; configPath: string }
  ideMcpToggle(said: { name: string; connect: boolean }): { servers: readonly ToolServer[] }
  ideOpenConfig(): { path: string }
}
