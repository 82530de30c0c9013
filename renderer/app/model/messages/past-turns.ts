import type { AppMessage } from '../transcript.ts'

/** Going back: the last turn taken back and put back, and forks of a conversation. */
export interface PastTurnMessages {
  /** The last turn, with what it did to files. */
  RequestedUndoTurn: {}
  SettledUndoTurn: {
    conversationId: string
    prompt: AppMessage
    /** Only files are as before. */
    keepsWords?: boolean
    error: string | null
    /** What it hasn't taken back: changes of these files, and what these commands did. */
    skippedFiles?: readonly string[]
    commands?: readonly string[]
    /** Nor changes of these, which may be the person's own work. */
    unclearFiles?: readonly string[]
  }
  /** One of these stays as it is. */
  KeptUnclearFile: { path: string }
  /** All others of them are taken back, too. */
  RequestedUndoUnclear: {}
  SettledUndoUnclear: { conversationId: string; keepsWords: boolean; error: string | null }
  /** The turn that was taken back last. */
  RequestedPutBack: {}
  SettledPutBack: { conversationId: string; keepsWords?: boolean; error: string | null }

  /** `replySeq` is the place of the reply in the transcript, from 1. */
  RequestedForkFromTurn: { sessionId: string; replySeq: number; turnId: string }
  SettledForkFromTurn: {
    /** The conversation that was to be forked. */
    sessionId: string
    ok: boolean
    forkedSessionId: string
    forkedTitle: string
    /** As the cloud counts them. */
    copiedTurns?: number
    error: string | null
  }
}
