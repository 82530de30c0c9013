/*
 * Keeps what hosts have granted in a map by origin, beside a random id for this computer, and
 * mirrors both to a folder if there is one. The first call that needs them starts one read of the
 * disk, and later calls share its promise, so they work on the same map. A change goes into the
 * map first and then, if there is a sealing key, the whole list is sealed and written. Files and
 * entries that can't be read are logged and count as not there.
 */
import { randomBytes } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { writeFileAtomic } from '../../base/files/atomic-file.ts'
import { openLocalEnvelope, sealLocalEnvelope } from '../../memory/keys/local-envelope.ts'
import type { InferGrant } from './infer-grant.ts'

/**
 * The id needs only the folder to last. Grants need the key as well, since `#save` writes nothing
 * without it.
 */
export interface GrantStoreOptions {
  /** Without one nothing outlives the program. */
  readonly folder?: string
  /** Seals the secrets on the disk. Without one they stay in memory. */
  readonly sealingKey?: () => Uint8Array | undefined
}

/** A grant that ends sooner isn't used any more. */
const shortestRestMs = 60_000
/**
 * It is also part of the place name that `placeOf` gives to each envelope, so a rename changes
 * both.
 */
const fileName = 'infer-grants.json'

/** The id by which hosts know this computer, and what they have granted it. What can't be read is made anew. */
export class GrantStore {
  readonly #options: GrantStoreOptions
  /**
   * The promise is kept rather than its result. Two early callers would otherwise read twice and
   * could each make a different id.
   */
  #state: Promise<{ readonly devicePubkey: string; readonly grants: Map<string, InferGrant> }> | undefined
  /**
   * The tail of the queue of writes; `#save` hangs the next one on it.
   */
  #saving: Promise<unknown> = Promise.resolve()

  constructor(options: GrantStoreOptions) {
    this.#options = options
  }

  /** 64 hex digits by chance; no key, whatever the protocol calls it. */
  async devicePubkey(): Promise<string> {
    return (await this.#load()).devicePubkey
  }

  async find(origin: string): Promise<InferGrant | undefined> {
    const grant = (await this.#load()).grants.get(origin)
    // A grant that is nearly over stays in the map until `keep` replaces it or `drop` removes it,
    // but nobody gets it from here.
    return grant && isGood(grant) ? grant : undefined
  }

  async keep(grant: InferGrant): Promise<void> {
    const { grants } = await this.#load()
    // One grant for each origin: a new one takes the place of the old, and can be found even while
    // the file is still being written.
    grants.set(grant.baseUrl, grant)
    await this.#save([...grants.values()])
  }

  async drop(origin: string): Promise<void> {
    const { grants } = await this.#load()
    if (grants.delete(origin)) await this.#save([...grants.values()])
  }

  #load() {
    this.#state ??= this.#read()
    return this.#state
  }

  async #read() {
    const devicePubkey = await this.#readDeviceId()
    const stored = await this.#readFile(fileName)
    const grants = listOf(stored && parseList(stored), (entry) => this.#open(entry))
    // Grants belong to the id they were given to. If the id had to be made anew, the stored ones
    // drop out here.
    const own = grants.filter((grant) => grant.devicePubkey === devicePubkey && isGood(grant))
    return { devicePubkey, grants: new Map(own.map((grant) => [grant.baseUrl, grant])) }
  }

  async #readDeviceId(): Promise<string> {
    const stored = (await this.#readFile('device-id')).trim().toLowerCase()
    if (/^[0-9a-f]{64}$/.test(stored)) return stored
    const made = randomBytes(32).toString('hex')
    await this.#write('device-id', `${made}\n`)
    return made
  }

  #open(entry: unknown): InferGrant | undefined {
    const stored = recordOf(entry)
    const [hostId, baseUrl, grantId] = [stored?.hostId, stored?.baseUrl, stored?.grantId].map(textOf)
    const [sealed, devicePubkey] = [textOf(stored?.grantSecretHex), textOf(stored?.devicePubkey)]
    const [epoch, expiresAtMs] = [numberOf(stored?.epoch), numberOf(stored?.expiresAtMs)]
    if (!hostId || !baseUrl || !grantId || !sealed || !devicePubkey) return
    // Compared with undefined because an epoch of 0 is a valid number.
    if (epoch === undefined || expiresAtMs === undefined) return
    try {
      const grantSecretHex = openLocalEnvelope(this.#options.sealingKey?.(), placeOf(baseUrl), sealed)
      return { hostId, baseUrl, grantId, epoch, expiresAtMs, grantSecretHex, devicePubkey }
    } catch (error) {
      report(error, 'open-grant')
    }
  }

  /** One after the other, so that the last state is the one that stays. */
  #save(grants: readonly InferGrant[]): Promise<unknown> {
    const key = this.#options.sealingKey?.()
    if (!key) return Promise.resolve()
    // Sealed before it queues, so each write holds the list as it was at the time of the call.
    const sealed = grants.map((grant) => ({
      ...grant,
      grantSecretHex: sealLocalEnvelope(key, placeOf(grant.baseUrl), grant.grantSecretHex),
    }))
    // `#write` catches a failed write itself, so one failure doesn't keep the later ones from
    // running.
    this.#saving = this.#saving.then(() => this.#write(fileName, JSON.stringify(sealed, null, 2)))
    return this.#saving
  }

  async #readFile(name: string): Promise<string> {
    const { folder } = this.#options
    if (!folder) return ''
    return readFile(path.join(folder, name), 'utf8').catch((error: NodeJS.ErrnoException) => {
      // A missing file is normal on the first start, so it isn't logged.
      if (error.code !== 'ENOENT') report(error, `read-${name}`)
      return ''
    })
  }

  async #write(name: string, content: string): Promise<void> {
    const { folder } = this.#options
    if (folder) await writeFileAtomic(path.join(folder, name), content).catch((error) => report(error, `write-${name}`))
  }
}

/**
 * A grant with 61 seconds left is good, one with exactly 60 isn't.
 */
const isGood = ({ expiresAtMs }: InferGrant) => expiresAtMs - Date.now() > shortestRestMs

const placeOf = (baseUrl: string) => `${fileName}/${baseUrl}`

function parseList(json: string): unknown {
  try {
    return JSON.parse(json)
  } catch (error) {
    report(error, 'parse-grants')
  }
}

const report = (error: unknown, context: string) => logNonFatalError('remoteQwen4Client', error, context)
