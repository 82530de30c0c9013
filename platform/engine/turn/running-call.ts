import { Context } from 'effect'
import type { EngineToolError } from '../contract/common.ts'

/** The tool call in which something runs, so that a question to the user can name it. None outside of calls. */
export const RunningCall = Context.Reference<RunningCall | undefined>('engine/RunningCall', {
  defaultValue: () => undefined,
})
export interface RunningCall {
  readonly id: string
  /** The model's own call, if a tool makes this one in its place. */
  readonly outermostID: string
  /** Its turn was stopped before the user had answered whether it may run. */
  refusal?: EngineToolError
}
