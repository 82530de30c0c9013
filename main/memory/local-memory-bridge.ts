import type { MemoryScope, RevisionReason } from './ledger/ledger-event.ts'
import type { MemoryFact } from './ledger/memory-facts.ts'
import type { VerifiedMemoryLedger } from './ledger/verified-memory-ledger.ts'
import { detectSecretLabel } from './transcripts/transcript-text.ts'

interface Named {
  readonly key: string
  /** `user` if not given. */
  readonly scope?: MemoryScope
  readonly projectRoot?: string
}

/** What agents remember, for the person and for other parts of the program. While the ledger can't be read it is empty. */
export class LocalMemoryBridge {
  readonly #ledger: VerifiedMemoryLedger

  constructor(ledger: VerifiedMemoryLedger) {
    this.#ledger = ledger
  }

  get logPath(): string {
    return this.#ledger.logPath
  }

  async listFacts({ projectRoot, scope }: Partial<Omit<Named, 'key'>> = {}): Promise<readonly MemoryFact[]> {
    const listed = await this.#ledger.listActiveFacts({ projectRoot })
    return listed.ok ? listed.facts.filter((fact) => !scope || fact.scope === scope) : []
  }

  /** Those whose key or value contains the text. */
  async searchFacts(query: string): Promise<readonly MemoryFact[]> {
    const sought = query.trim().toLowerCase()
    return (await this.listFacts()).filter(({ key, value }) =>
      [key, value].some((text) => text.toLowerCase().includes(sought)),
    )
  }

  remember(fact: Named & { readonly value: string; readonly sessionId?: string }) {
    return this.#ledger.remember({ ...fact, scope: fact.scope ?? 'user' })
  }

  revise(fact: Named & { readonly value: string; readonly reason?: RevisionReason }) {
    return this.#ledger.revise({ ...fact, scope: fact.scope ?? 'user' })
  }

  forget(fact: Named) {
    return this.#ledger.forget({ ...fact, scope: fact.scope ?? 'user' })
  }

  /** Facts that may leave this computer, and why others may not. Without keys, all of them are looked at. */
  async exportPromotableFacts(keys: readonly string[] = []) {
    const wanted = new Set(keys.map((key) => key.trim()).filter(Boolean))
    const clean: MemoryFact[] = []
    const blocked: { readonly key: string; readonly reason: string }[] = []
    for (const fact of await this.listFacts()) {
      if (wanted.size > 0 && !wanted.has(fact.key)) continue
      const label = detectSecretLabel(fact.key) ?? detectSecretLabel(fact.value)
      if (label) blocked.push({ key: fact.key, reason: `secret_detected:${label}` })
      else clean.push(fact)
    }
    return { clean, blocked }
  }
}
