import { EngineToolError } from '../contract/common.ts'

/** Ends a call with what the model has to know. */
export const refusal = (message: string) => new EngineToolError({ message })
