import type { InferenceRoute } from '../../exec/routing/route.ts'
import type { RouteTelemetry } from '../../host/ipc/telemetry.ts'
import type { ServedModel } from '../../local-servers/qwen4/served-model.ts'
import type { AnswerGuard, ProviderCallbacks, TurnStatus } from '../kit/callbacks.ts'
import type { ThinkingBudgetHit } from './cap-thinking-stream.ts'
import type { ThinkingCap } from './thinking-budget.ts'

export interface TavikProviderOptions extends ProviderCallbacks, AnswerGuard {
  /** In a scaffold an echo answers in the model's place. `auto` does so when nobody says where the model is. */
  readonly mode?: 'auto' | 'scaffold' | 'quorlix-qwen4'
  /** The same when the server on this computer doesn't start. */
  readonly fallbackToScaffoldOnUnavailable?: boolean
  /** Starts the server on this computer if need be. Both give its address. */
  readonly ensureQwen4ServerBaseUrl?: (sessionId: string) => Promise<string>
  readonly restartQwen4Server?: (sessionId: string) => Promise<string>
  /** What answers on this computer in the place of Qwen4. Without it that is Qwen4 itself. */
  readonly getServedModel?: () => ServedModel
  /** What people call it. */
  readonly getQwen4ModelDisplayName?: () => string | undefined
  readonly getQwen4StartupStatus?: () => Omit<TurnStatus, 'sessionId'> | null | undefined
  /** A person's request goes before whatever was sent in advance. */
  readonly onBeforeQwen4Request?: () => void
  readonly getContextLimit?: () => number | undefined
  readonly isVisionReady?: () => boolean
  readonly isMtpActive?: () => boolean

  /** Which other computer answers a conversation, by its root session. Null, or a route of kind `local`: this one. */
  readonly resolveInferenceRoute?: (sessionId: string) => Promise<InferenceRoute | null>
  /** Of the session's last turn, if that was answered by another computer. */
  readonly getLatestRoute?: (sessionId: string) => InferenceRoute | undefined
  readonly onRouteTelemetry?: (route: RouteTelemetry) => void

  /** Instead of the effort that goes with the budget. */
  readonly getReasoningEffort?: () => string | undefined
  /** False lets the model think as long as it likes. */
  readonly thinkingCap?: Partial<Pick<ThinkingCap, 'stepBudgets' | 'effortLevels'>> | false
  readonly onThinkingCapHit?: (hit: ThinkingBudgetHit) => void

  /** Runs the small programs that the model may write into its answers. */
  readonly wrapExecCalls?: (response: Response) => Response
  /** Takes the operation that makes the server forget the files of a session. */
  readonly registerWorkspaceContextClearer?: (clear: (sessionId: string) => void) => void
}

export const isScaffold = ({ ensureQwen4ServerBaseUrl, mode = 'auto', resolveInferenceRoute }: TavikProviderOptions) =>
  mode === 'scaffold' || (mode === 'auto' && !ensureQwen4ServerBaseUrl && !resolveInferenceRoute)
