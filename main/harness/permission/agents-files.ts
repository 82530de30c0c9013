import { Effect } from 'effect'
import { textOf } from '#shared/json/fields.ts'
import type { HarnessPluginContext } from '../context.ts'

/** Clocks of files are coarse, and what a program does may end a moment after its call. */
const marginMs = 500

/**
 * Tells whether something came into being while agents of a chat were at work. A chat may go on for months, and what the
 * person has made meanwhile is theirs. Reads the transcripts when it is first asked.
 */
export function madeByAgents({ engine }: HarnessPluginContext, sessionId: string): (time: number) => Promise<boolean> {
  let calls: ReturnType<typeof callsOf> | undefined
  return async (time) => {
    calls ??= callsOf(engine, sessionId)
    return (await calls).some(({ from, to }) => from - marginMs <= time && time <= to + marginMs)
  }
}

async function callsOf(engine: HarnessPluginContext['engine'], sessionId: string) {
  const calls: { readonly from: number; readonly to: number }[] = []
  const sessions = new Set([await rootOf(engine, sessionId)])
  for (const sessionID of sessions) {
    for (const message of await Effect.runPromise(engine.session.context({ sessionID }))) {
      for (const part of message.type === 'assistant' ? message.content : []) {
        if (part.type !== 'tool') continue
        calls.push({ from: part.time.created, to: part.time.completed ?? Number.POSITIVE_INFINITY })
        // A set that grows while it is walked through.
        const subagentId = 'metadata' in part.state ? textOf(part.state.metadata?.sessionID) : undefined
        if (subagentId && part.name === 'subagent') sessions.add(subagentId)
      }
    }
  }
  return calls
}

/** A subagent belongs to the chat that has started it. */
export async function rootOf(engine: HarnessPluginContext['engine'], sessionID: string): Promise<string> {
  const { parentID } = await Effect.runPromise(engine.session.get({ sessionID }))
  return parentID ? rootOf(engine, parentID) : sessionID
}
