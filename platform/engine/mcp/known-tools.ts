import { readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { Effect, Semaphore } from 'effect'
import type { ServerTool } from './connection.ts'

type Tools = readonly ServerTool[]

export interface KnownTools {
  /** None when nobody knows what the server would offer now. */
  readonly of: (server: string) => Tools
  readonly learn: (server: string, tools: Tools) => Effect.Effect<void>
  /** Until the server has connected again. */
  readonly doubt: (server: string) => void
  readonly forget: (server: string) => Effect.Effect<void>
}

/**
 * What each server has offered last, also in an earlier run. While it connects it offers the same: tools that come late
 * would change the beginning of every prompt, and a model on this computer would read the whole chat again.
 */
export const readKnownTools = Effect.fnUntraced(function* (folder: string): Effect.fn.Return<KnownTools> {
  const file = join(folder, 'server-tools.json')
  const saved = yield* Effect.tryPromise(
    async () => new Map<string, Tools>(JSON.parse(await readFile(file, 'utf8'))),
  ).pipe(
    Effect.orElseSucceed(() => new Map<string, Tools>()), // there is none yet, or it is damaged
  )
  const known = new Map(saved)
  const saving = yield* Semaphore.make(1)
  const save = Effect.tryPromise(async () => {
    await writeFile(`${file}.new`, JSON.stringify([...saved]), { mode: 0o600 })
    await rename(`${file}.new`, file)
  }).pipe(
    Effect.catch((error) => Effect.logWarning('What the tool servers offer could not be kept.', error)),
    saving.withPermit,
  )

  return {
    of: (server) => known.get(server) ?? [],
    learn(server, tools) {
      known.set(server, tools)
      if (isDeepStrictEqual(saved.get(server), tools)) return Effect.void
      saved.set(server, tools)
      return save
    },
    doubt: (server) => void known.delete(server),
    forget(server) {
      known.delete(server)
      return saved.delete(server) ? save : Effect.void
    },
  }
})
