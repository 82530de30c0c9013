import type { ServedModel } from '../../local-servers/qwen4/served-model.ts'
import type { AnswerGuard, ProviderCallbacks, TurnStatus } from '../kit/callbacks.ts'

/** A server's context size is undefined while it hasn't told one. Everything that starts a server gives its address. */
export interface QuorlixProviderOptions extends ProviderCallbacks, AnswerGuard {
  /** The same prompt always gets the same answer. */
  readonly isDeterministic?: boolean
  readonly getReasoningEffort?: () => string | undefined

  readonly ensureServerBaseUrl: () => Promise<string>
  readonly restartServer?: () => Promise<unknown>
  readonly getContextLimit?: () => number | undefined
  readonly getModelDisplayName?: () => string | undefined
  readonly isDuzezeActive?: () => boolean

  readonly ensureQwen4ServerBaseUrl: (sessionId: string) => Promise<string>
  readonly restartQwen4Server?: (sessionId: string) => Promise<unknown>
  /** What answers on this computer in the place of Qwen4. Without it that is Qwen4 itself. */
  readonly getServedModel?: () => ServedModel
  readonly getQwen4StartupStatus?: () => Omit<TurnStatus, 'sessionId'> | null | undefined
  readonly getQwen4ContextLimit?: () => number | undefined
  readonly getQwen4ModelDisplayName?: () => string | undefined
  readonly isQwen4VisionReady?: () => boolean
  readonly isQwen4MtpActive?: () => boolean
  /** A person's request goes before whatever was sent in advance. */
  readonly onBeforeQwen4Request?: () => void

  readonly ensureErgoLocalServerBaseUrl: () => Promise<string>
  readonly restartErgoLocalServer?: () => Promise<unknown>
  readonly getErgoLocalContextLimit?: () => number | undefined

  /** The server that the person has named; "" when there is none. */
  readonly resolveErgoServerBaseUrl: () => string
  readonly getErgoApiKey?: () => string | null | undefined
  readonly getErgoContextLimit?: () => number | undefined
  /** What answers there in the place of Ergo, if something does. */
  readonly getErgoModel?: () => ServedModel | undefined
  /** Looks how that server is. Pages hear of it. */
  readonly askErgoServer?: () => Promise<unknown>
}
