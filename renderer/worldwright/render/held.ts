import { Effect, Exit, Scope } from 'effect'

/** Something of the engine that stays until it is released. */
export interface Held<Thing> {
  readonly it: Thing
  release(): void
}

/** Makes what the engine would give back with a scope. */
export function hold<Thing>(make: Effect.Effect<Thing, unknown, Scope.Scope>): Held<Thing> {
  const scope = Scope.makeUnsafe()
  const it = Effect.runSync(Scope.provide(make, scope))
  return { it, release: () => Effect.runSync(Scope.close(scope, Exit.void)) }
}
