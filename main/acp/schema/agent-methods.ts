import type { agentMethods as first } from './v1.ts'
import type { agentMethods as second } from './v2.ts'

type First = typeof first
type Second = typeof second
type ParamsOf<Methods, Name> = Name extends keyof Methods
  ? Methods[Name] extends { readonly params: { readonly Type: infer Params } }
    ? Params
    : never
  : never

/** What an agent of either generation can be asked. */
export type AgentMethod = keyof First | keyof Second

export type AgentParams<Name extends AgentMethod> = ParamsOf<First, Name> | ParamsOf<Second, Name>

/** Offers both generations at once. */
export type Greeting = ParamsOf<First, 'initialize'> & ParamsOf<Second, 'initialize'>
