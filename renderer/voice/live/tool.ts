import type { Effect } from 'effect'
import type { VoiceAction } from '#shared/contracts/voice.ts'
import type { JsonRecord } from '#shared/json/fields.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import type { AppMsg } from '../../app/model/messages.ts'
import type { NamedChat } from './find-named.ts'
import type { VoiceToolDeclaration } from './protocol.ts'

/** Something that the assistant can do in the program. */
export interface VoiceTool extends VoiceToolDeclaration {
  readonly run: (
    args: JsonRecord,
    model: AppModel,
    begun: BegunChats,
  ) => VoiceToolResult | Effect.Effect<VoiceToolResult>
}

/** Chats that the assistant has begun, newest first. "Open it" means the first. */
export type BegunChats = readonly NamedChat[]

export interface VoiceToolResult extends Partial<Pick<VoiceAction, 'targetProjectId' | 'targetConversationId'>> {
  /** For the person. */
  readonly title: string
  readonly summary: string
  /** What the assistant is told besides. Without `error` all went well. */
  readonly result?: object
  readonly error?: string
  /** What the page does about it. */
  readonly messages?: readonly AppMsg[]
  /** A chat to begin, or to go on with. The assistant is told once it runs. */
  readonly chat?: CodingChat
  /** A chat to load, of which the assistant is told then. */
  readonly reads?: NamedChat
  /** It runs in the cloud already. */
  readonly begun?: NamedChat
}

export interface CodingChat {
  readonly prompt: string
  /** Empty for a new one. */
  readonly conversationId: string
  readonly openOnScreen: boolean
}

export const failed = (title: string, error: string, result?: object): VoiceToolResult => ({
  title,
  summary: error,
  error,
  result,
})

/** The arguments of a tool, in the service's dialect of JSON schema. */
export function parameters(
  properties: Readonly<
    Record<string, { type: string; description?: string; enum?: readonly string[]; items?: object }>
  >,
  required: readonly string[] = [],
) {
  return { type: 'OBJECT', properties, required }
}
export const string = (description: string) => ({ type: 'STRING', description })
export const boolean = (description: string) => ({ type: 'BOOLEAN', description })
