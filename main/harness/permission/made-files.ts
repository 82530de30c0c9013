import { lstat } from 'node:fs/promises'
import { sessionState } from '../../base/session-state.ts'
import type { HarnessPluginContext } from '../context.ts'
import { rootOf } from '../session/subagents.ts'

/** Clocks of files are coarse. */
const marginMs = 50

/** When the files and folders of a chat came into being that its agents have made. */
const born = sessionState(() => new Map<string, number>())

export interface MadeFiles {
  /** Of those that weren't there before. What a command has only moved there is older than that. */
  readonly note: (places: readonly string[], begun: number) => Promise<void>
  /** Not once the person has put another one in its place. */
  readonly has: (place: string) => Promise<boolean>
}

/** What the agents of a chat have made, they may delete unasked. After a restart nobody knows it any more. */
export function madeFiles({ engine }: HarnessPluginContext, sessionId: string): MadeFiles {
  const ofChat = async () => born.of(await rootOf(engine, sessionId))
  const birthOf = async (place: string) => (await lstat(place).catch(() => undefined))?.birthtimeMs
  return {
    async note(places, begun) {
      const known = await ofChat()
      for (const place of places) {
        const birth = await birthOf(place)
        if (birth !== undefined && birth > begun - marginMs) known.set(place, birth)
      }
    },
    async has(place) {
      const known = (await ofChat()).get(place)
      return known !== undefined && known === (await birthOf(place))
    },
  }
}
