import { numberOf, recordOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'

const freshMs = 60_000

/** What the cloud last said of the account's credits, for those who can't wait for it. */
export class CreditBalance {
  readonly #current: () => Pick<DesktopRuntime, 'authManager' | 'authVerified'>
  #told: { readonly accountId: string; readonly usdMicros: number | undefined; readonly atMs: number } | undefined
  #isAsking = false

  constructor(current: () => Pick<DesktopRuntime, 'authManager' | 'authVerified'>) {
    this.#current = current
  }

  /** In millionths of a dollar; undefined while it isn't known. Has the cloud asked again for the next time. */
  latest(): number | undefined {
    const { authManager, authVerified } = this.#current()
    const accountId = authManager.currentSession?.accountId
    if (!authVerified || !accountId) return undefined
    const told = this.#told?.accountId === accountId ? this.#told : undefined
    if (!told || Date.now() - told.atMs > freshMs) void this.#ask(accountId)
    return told?.usdMicros
  }

  async #ask(accountId: string): Promise<void> {
    if (this.#isAsking) return
    this.#isAsking = true
    try {
      const answer = await this.#current().authManager.getCreditsStatus()
      const usdMicros = numberOf((recordOf(answer.status) ?? answer).balanceUsdMicros)
      if (answer.ok) this.#told = { accountId, usdMicros, atMs: Date.now() }
    } catch (error) {
      logNonFatalError('tavik', error, 'credit-balance')
    } finally {
      this.#isAsking = false
    }
  }
}
