import { readdir, readFile, rm, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { parseRecord } from '#shared/json/fields.ts'
import { writeFileAtomic } from '../base/files/atomic-file.ts'

const MAX_WORLD_BYTES = 16 * 1024 * 1024
const META = '_meta'

/**
 * Worlds on disk, a file each, and a file of small notes of the game's page. Every answer is read from the disk; what is
 * asked of one file happens in the order of the asking.
 */
export class WorldFiles {
  readonly folder: string
  readonly #turns = new Map<string, Promise<unknown>>()

  constructor(env: NodeJS.ProcessEnv = process.env) {
    this.folder = path.resolve(env.VX_WORLDWRIGHT_WORLDS_DIR?.trim() || path.join(homedir(), '.vantrel', 'worlds'))
  }

  async readWorld(worldId: string): Promise<string | null> {
    const id = validWorldId(worldId)
    return id ? this.#inTurn(id, () => this.#read(id)) : null
  }

  /** Keeps the text as it came. */
  async writeWorld(worldId: string, json: string): Promise<void> {
    const id = validWorldId(worldId)
    if (!id) throw new Error(`Invalid worldId: ${worldId}`)
    if (Buffer.byteLength(json) > MAX_WORLD_BYTES) {
      throw new Error('World snapshot payload exceeds size limit or is not a JSON string.')
    }
    JSON.parse(json)
    await this.#inTurn(id, () => writeFileAtomic(this.#fileOf(id), json))
  }

  /** The last written first. */
  async listWorldIds(): Promise<string[]> {
    const entries = await readdir(this.folder, { withFileTypes: true }).catch(unlessMissing([]))
    const ids = entries
      .filter((entry) => entry.isFile() && entry.name.endsWith('.json'))
      .map(({ name }) => name.slice(0, -'.json'.length))
      .filter((id) => validWorldId(id) === id)
    const written = await Promise.all(
      ids.map(async (id) => ({
        id,
        at: await stat(this.#fileOf(id)).then(
          ({ mtimeMs }) => mtimeMs,
          () => null,
        ),
      })),
    )
    return written
      .filter((world): world is { id: string; at: number } => world.at !== null)
      .sort((a, b) => b.at - a.at)
      .map(({ id }) => id)
  }

  /** Whether there was such a world. */
  async deleteWorld(worldId: string): Promise<boolean> {
    const id = validWorldId(worldId)
    if (!id) return false
    return this.#inTurn(id, () => rm(this.#fileOf(id)).then(() => true, unlessMissing(false)))
  }

  async readMeta(key: string): Promise<string | null> {
    const name = validMetaKey(key)
    return name ? this.#inTurn(META, async () => (await this.#readAllMeta()).get(name) ?? null) : null
  }

  async writeMeta(key: string, value: string): Promise<void> {
    const name = validMetaKey(key)
    if (!name) throw new Error(`Invalid meta key: ${key}`)
    await this.#inTurn(META, async () => {
      const all = (await this.#readAllMeta()).set(name, value)
      await writeFileAtomic(this.#fileOf(META), JSON.stringify(Object.fromEntries(all), null, 2))
    })
  }

  /** A damaged file counts as empty, and so does whatever in it is no text. */
  async #readAllMeta(): Promise<Map<string, string>> {
    const record = parseRecord((await this.#read(META)) ?? '') ?? {}
    return new Map(Object.entries(record).filter((entry): entry is [string, string] => typeof entry[1] === 'string'))
  }

  #read(id: string): Promise<string | null> {
    return readFile(this.#fileOf(id), 'utf8').catch(unlessMissing(null))
  }

  /** Ids that are valid can't lead out of the folder. */
  #fileOf(id: string): string {
    return path.join(this.folder, `${id}.json`)
  }

  #inTurn<Result>(id: string, act: () => Promise<Result>): Promise<Result> {
    const before = this.#turns.get(id) ?? Promise.resolve()
    const result = before.then(act, act)
    this.#turns.set(id, result)
    const forget = () => this.#turns.get(id) === result && this.#turns.delete(id)
    result.then(forget, forget)
    return result
  }
}

/** The id without the blanks around it, or nothing when no file can be named so. */
function validWorldId(worldId: string): string | undefined {
  const id = worldId.trim()
  return id !== META && !id.includes('..') && /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/.test(id) ? id : undefined
}

function validMetaKey(typed: string): string | undefined {
  const key = typed.trim()
  return !key.includes('..') && /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/.test(key) ? key : undefined
}

const unlessMissing =
  <Instead>(instead: Instead) =>
  (error: NodeJS.ErrnoException): Instead => {
    if (error.code === 'ENOENT') return instead
    throw error
  }
