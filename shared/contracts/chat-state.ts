import { recordOf } from '../json/fields.ts'

/**
 * What a chat does, or what it wants of the person. The first that holds counts:
 *
 * - `waiting`: a permission or a question is open, also one of a subagent
 * - `working`: a turn or a subagent runs
 * - `failed`: the last turn failed, or the program was cut off in it
 * - `finished`: the last turn has ended, and nobody has looked since
 * - `working`: only a command in the background runs
 */
export type ChatState = 'waiting' | 'working' | ChatEnding

/** How the last turn of a chat has ended, as long as somebody should know. */
export type ChatEnding = 'failed' | 'finished'

/** By conversation id. A chat without an entry is idle. The one that has been in its state longest comes first. */
export type ChatStates = Readonly<Record<string, ChatState>>

const states: readonly unknown[] = ['waiting', 'working', 'failed', 'finished'] satisfies ChatState[]

export const decodeChatStates = (value: unknown): ChatStates =>
  Object.fromEntries(
    Object.entries(recordOf(value) ?? {}).filter((entry): entry is [string, ChatState] => states.includes(entry[1])),
  )
