import { listOf, textOf } from '#shared/json/fields.ts'
import { reportWorldwrightNonFatal } from './non-fatal.ts'
import { readMeta, writeMeta } from './world-store.ts'

const KEY = 'server_world_ids'

/** Which worlds of this device are copies of a server's. Who builds in one alone does so for the others, too. */
export class ServerWorlds {
  #ids: ReadonlySet<string> = new Set()

  async load(): Promise<void> {
    this.#ids = new Set([...this.#ids, ...listOf(await readMeta(KEY), textOf)])
  }

  has(worldId: string): boolean {
    return this.#ids.has(worldId)
  }

  note(worldId: string): void {
    if (this.#ids.has(worldId)) return
    this.#ids = new Set([...this.#ids, worldId])
    writeMeta(KEY, [...this.#ids]).catch((error) =>
      reportWorldwrightNonFatal('worldwright/storage', error, 'note-world'),
    )
  }
}
