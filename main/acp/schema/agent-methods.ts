import type { agentMethods as first } from './v1.ts'
import type { agentMethods as second } from './v2.ts'

type First = typeof first
type Second = typeof second
type ParamsOf<Methods, Name> = Name extends keyof Methods
  ? Methods[Name] extends { readonly params: { readonly Type: infer Params } }
    ? Params
    : never
  : never

/** Which name a method has in each generation, where both have it under another one. */
export const methodNames = {
  login: ['authenticate', 'auth/login'],
  logout: ['logout', 'auth/logout'],
  load: ['session/load', 'session/resume'],
} as const

type MethodNames = typeof methodNames
type SentAs<Name> = Name extends keyof MethodNames ? MethodNames[Name][number] : Name

/** What an agent can be asked, in whichever generation it speaks. */
export type AgentMethod = Exclude<keyof First | keyof Second, AgentNote> | keyof MethodNames

/** What it is told without an answer. */
export type AgentNote = 'session/cancel' | 'mcp/message'

export type AgentParams<Name extends AgentMethod | AgentNote> =
  ParamsOf<First, SentAs<Name>> | ParamsOf<Second, SentAs<Name>>

/** Offers both generations at once. */
export type Greeting = ParamsOf<First, 'initialize'> & ParamsOf<Second, 'initialize'>
