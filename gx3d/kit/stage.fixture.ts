/*
 * Builds a world and a software backend in one scope for a test. Pieces spawned through it live in
 * that same scope, so closing it, by hand or when the test ends, releases them together.
 */
import { Context, Effect, Exit, Layer, Scope } from 'effect'
import { onTestFinished } from 'vitest'
import { GpuBackend } from '../core/backend.ts'
import { World } from '../core/world.ts'
import { softwareBackendLayer } from '../software/layer.ts'

/** A world that is drawn in memory, for as long as the test runs. */
export function stage() {
  const scope = Scope.makeUnsafe()
  const close = () => Effect.runSync(Scope.close(scope, Exit.void))
  onTestFinished(close)
  const engine = Effect.runSync(Layer.buildWithScope(Layer.merge(World.layer(), softwareBackendLayer()), scope))
  const spawn = <A, E>(piece: Effect.Effect<A, E, Scope.Scope | World | GpuBackend>): A =>
    Effect.runSync(Scope.provide(Effect.provideContext(piece, engine), scope))
  return { spawn, world: Context.get(engine, World), backend: Context.get(engine, GpuBackend), close }
}

/**
 * Adding 0 turns -0 into 0: -0.00001 becomes "-0.0000" and then -0, which toEqual tells apart from
 * 0.
 */
export const rounded = (values: Iterable<number>, digits = 4): number[] =>
  Array.from(values, (value) => Number(value.toFixed(digits)) + 0)
