/*
 * Opens several windows' worth of the service in one page and closes them in turn, to show that
 * the lock passes on.
 */
import { Context, Effect, Exit, Layer, Scope } from 'effect'
import { expect, test, vi } from 'vitest'
import { CloudWriter } from './cloud-writer.ts'

/**
 * `Layer.fresh` gives each call its own instance, as a window would have. Closing the scope
 * interrupts the fiber that holds or awaits the lock.
 */
async function open(kind: Layer.Layer<CloudWriter>) {
  const scope = Effect.runSync(Scope.make())
  const services = await Effect.runPromise(Layer.buildWithScope(Layer.fresh(kind), scope))
  const { isThisWindow } = Context.get(services, CloudWriter)
  return { isThisWindow, close: () => Effect.runPromise(Scope.close(scope, Exit.void)) }
}

test('the window that is left saves, but none without conversations', async () => {
  const first = await open(CloudWriter.layer)
  await vi.waitFor(() => expect(first.isThisWindow()).toBe(true))
  const pane = await open(CloudWriter.elsewhere)
  const second = await open(CloudWriter.layer)
  expect(second.isThisWindow()).toBe(false)
  await first.close()
  await vi.waitFor(() => expect(second.isThisWindow()).toBe(true))
  expect(pane.isThisWindow()).toBe(false)
  await second.close()
})
