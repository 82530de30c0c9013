import { Option, Schema } from 'effect'
import { textOf } from '#shared/json/fields.ts'
import { base64Decode, base64Encode } from '#shared/text/base64.ts'
import { concatBytes, utf8Bytes } from '#shared/text/bytes.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { type LocalCache, NOBODY } from '../../cloud/sync/local-cache.ts'
import { EntriesChange } from './unsent-entries.ts'

const PREFIX = 'vantrel_last_words_v1:'
const KEY_BYTES = 32
const NONCE_BYTES = 24

/**
 * What a page hasn't stored yet when it ends. Nothing can wait then, as the browser's store makes it, so that lies in
 * `localStorage`, sealed, until somebody looks for what is unsent. The page has the key from its beginning on.
 */
export class LastWords {
  readonly #opening: Promise<Seal | null>
  #seal: Seal | null = null

  constructor(cache: LocalCache) {
    this.#opening = makeSeal(cache).catch((error) => {
      report(error)
      return null
    })
    void this.#opening.then((seal) => {
      this.#seal = seal
    })
  }

  leave(changes: readonly EntriesChange[]): void {
    const seal = this.#seal
    if (!seal || changes.length === 0) return
    const name = PREFIX + crypto.randomUUID()
    const put = (left: typeof changes) => localStorage.setItem(name, seal.close(name, JSON.stringify(left)))
    const withoutFiles = ({ come, ...change }: EntriesChange) => ({
      ...change,
      come: come.filter(({ kind }) => kind !== 'unsentFiles'),
    })
    try {
      put(changes)
    } catch {
      // There is little room. The words are worth more than a large picture.
      attempt(() => put(changes.map(withoutFiles)))
    }
  }

  /** Gives what pages have left that are gone. It is forgotten once it is stored. */
  async takeUp(store: (change: EntriesChange) => Promise<unknown>): Promise<void> {
    if (leftNames().length === 0) return
    await navigator.locks.request('vantrel/last-words', async () => {
      const seal = await this.#opening
      for (const name of seal ? leftNames() : []) {
        const left = attempt(() => seal?.open(name, localStorage.getItem(name) ?? ''))
        for (const change of Option.getOrElse(readChanges(left), () => [])) await store(change)
        localStorage.removeItem(name)
      }
    })
  }
}

const readChanges = Schema.decodeUnknownOption(Schema.fromJsonString(Schema.Array(EntriesChange)))

const leftNames = () => Object.keys(globalThis.localStorage ?? {}).filter((name) => name.startsWith(PREFIX))

const report = (error: unknown) => logNonFatalError('page/unsent', error, 'last-words')

function attempt<Result>(work: () => Result): Result | undefined {
  try {
    return work()
  } catch (error) {
    report(error)
    return undefined
  }
}

interface Seal {
  close(name: string, text: string): string
  open(name: string, sealed: string): string
}

async function makeSeal(cache: LocalCache): Promise<Seal> {
  const [key, { xchacha20Poly1305Open, xchacha20Poly1305Seal }] = await Promise.all([
    sharedKey(cache),
    import('../../e2ee/primitives/ciphers.ts'),
  ])
  return {
    close(name, text) {
      const nonce = crypto.getRandomValues(new Uint8Array(NONCE_BYTES))
      return base64Encode(concatBytes(nonce, xchacha20Poly1305Seal(key, nonce, utf8Bytes(name), utf8Bytes(text))))
    },
    open(name, sealed) {
      const bytes = base64Decode(sealed)
      const [nonce, text] = [bytes.subarray(0, NONCE_BYTES), bytes.subarray(NONCE_BYTES)]
      return new TextDecoder().decode(xchacha20Poly1305Open(key, nonce, utf8Bytes(name), text))
    },
  }
}

/** All windows have the same one, since any of them may be the next to look. */
const sharedKey = (cache: LocalCache): Promise<Uint8Array> =>
  navigator.locks.request('vantrel/last-words-key', async () => {
    const known = textOf(await cache.get(NOBODY, 'lastWordsKey'))
    if (known) return base64Decode(known)
    const key = crypto.getRandomValues(new Uint8Array(KEY_BYTES))
    await cache.set(NOBODY, 'lastWordsKey', base64Encode(key))
    return key
  })
