import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { InferenceTelemetry, StreamProgress } from '../../host/ipc/telemetry.ts'

/** What every provider tells the program, and asks it. */
export interface ProviderCallbacks {
  /** How a request went, once it has ended. */
  readonly onTelemetry?: (request: InferenceTelemetry) => void
  /** How an answer comes along, a few times a second. */
  readonly onStreamProgress?: (progress: StreamProgress) => void
  /** What a turn is waiting for, in words. */
  readonly onTurnStatus?: (status: TurnStatus) => void
  /** Takes the way to cut short what the model is just writing; null when there is nothing to cut short. */
  readonly registerActiveStreamCanceller?: (sessionId: string, cancel: (() => void) | null) => void
  /** How much livelier the model should be, because it repeats itself. */
  readonly shouldBumpSampling?: (sessionId: string) => RepeatLevel
  /** Nobody goes on with such a session: it answers one question beside a conversation. */
  readonly isAside?: (sessionId: string) => boolean
}

/** For models that may say the same for ever. */
export interface AnswerGuard {
  /** Ends an answer that only repeats itself. */
  readonly guardAnswer?: (answer: Response, sessionId: string) => Response
}

export type RepeatLevel = 0 | 1 | 2

export interface TurnStatus {
  readonly phase: string
  readonly detail?: string
  readonly sessionId?: string
  /** What has the request, if it isn't one of the program's own models. */
  readonly servedName?: string
}

/** Whoever only listens can't break an answer. */
export function tell(call: () => void): void {
  try {
    call()
  } catch (error) {
    logNonFatalError('inference', error, 'callback')
  }
}
