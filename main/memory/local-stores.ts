import path from 'node:path'
import type { Feature } from '../host/feature.ts'
import { resolveMemoryLogPath, VerifiedMemoryLedger } from './ledger/verified-memory-ledger.ts'
import { LocalMemoryBridge } from './local-memory-bridge.ts'
import { LocalProjectsStore } from './projects/local-projects-store.ts'
import { LocalTranscriptsStore } from './recordings/local-transcripts-store.ts'

export interface LocalStoresOptions {
  readonly homeDir: string
  /** Keeps nothing, as the settings do then. */
  readonly isInMemory: boolean
  /** Of a file, by its name; undefined without the system's keyring. */
  readonly key: (file: string) => Buffer | undefined
  /** The account of the person at the computer, whose facts are found; undefined without one. */
  readonly whoIsHere?: () => string | undefined
}

/** The files of all that, where they usually lie. */
export const localStoreFiles = (homeDir: string): readonly string[] => [
  storeFile(homeDir, 'projects'),
  storeFile(homeDir, 'transcripts'),
  resolveMemoryLogPath(),
]

const storeFile = (homeDir: string, name: string) => path.join(homeDir, '.vantrel', name, `${name}.sqlite`)

/** What a person keeps on this computer beside conversations. Each file is opened when somebody first needs it. */
export class LocalStores implements Feature {
  readonly ledger: VerifiedMemoryLedger
  readonly memoryBridge: LocalMemoryBridge
  readonly #options: LocalStoresOptions
  #projects: LocalProjectsStore | undefined
  #transcripts: LocalTranscriptsStore | undefined

  constructor(options: LocalStoresOptions) {
    this.#options = options
    this.ledger = new VerifiedMemoryLedger({
      key: () => options.key('memory/events.jsonl'),
      whoIsHere: options.whoIsHere,
    })
    this.memoryBridge = new LocalMemoryBridge(this.ledger)
  }

  get projects(): LocalProjectsStore {
    this.#projects ??= new LocalProjectsStore(this.#place('projects'), this.#options.key('projects.sqlite'))
    return this.#projects
  }

  get transcripts(): LocalTranscriptsStore {
    this.#transcripts ??= new LocalTranscriptsStore(this.#place('transcripts'), this.#options.key('transcripts.sqlite'))
    return this.#transcripts
  }

  close(): void {
    this.#projects?.close()
    this.#transcripts?.close()
    this.#projects = undefined
    this.#transcripts = undefined
  }

  #place(name: string): string {
    const { homeDir, isInMemory } = this.#options
    return isInMemory ? ':memory:' : storeFile(homeDir, name)
  }
}
