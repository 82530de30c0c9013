import { Context, Effect, Layer } from 'effect'
import { type E2eeError, toE2eeError } from './errors.ts'
import { E2eeRegistry } from './registry.ts'
import type { SecurityOperations } from './security-operations.ts'
import { webLocalCrypto } from './web-local-crypto.ts'

/** The encryption of people's accounts. What it is made of is large, and loaded when somebody first uses it. */
export interface E2eeSecurity {
  /** `use((security) => security.loadSnapshot(account))` */
  use<Result>(work: (security: SecurityOperations) => Promise<Result>): Effect.Effect<Result, E2eeError>
  /** Somebody signs out: wipes every key that the page holds. */
  forget(): void
}

export const E2eeSecurity = Context.Service<E2eeSecurity>('vantrel/E2eeSecurityService')

/** Ends with every key wiped. */
export const e2eeSecurityLayer: Layer.Layer<E2eeSecurity, never, E2eeRegistry> = Layer.effect(
  E2eeSecurity,
  Effect.flatMap(E2eeRegistry, (registry) =>
    Effect.acquireRelease(
      Effect.sync(() => openSecurity(registry)),
      (security) => Effect.sync(() => security.forget()),
    ),
  ),
)

function openSecurity(registry: E2eeRegistry): E2eeSecurity {
  let operations: SecurityOperations | undefined
  const load = async () => {
    const { SecurityOperations } = await import('./security-operations.ts')
    operations ??= new SecurityOperations(registry)
    return operations
  }
  return {
    use: (work) =>
      Effect.tryPromise({
        try: () => load().then(work),
        catch: (error) => toE2eeError('E2eeSecurity', error),
      }),
    forget() {
      operations?.forget()
      webLocalCrypto.clearKey()
    },
  }
}
