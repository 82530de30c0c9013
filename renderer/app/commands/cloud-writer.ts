import { Context, Effect, Layer } from 'effect'

/**
 * Turns that the host begins are shown in every window, and each could save them. Only one does: the window that holds a
 * lock which all windows ask for. When it closes, the next one has it.
 */
export class CloudWriter extends Context.Service<CloudWriter, { isThisWindow(): boolean }>()('vantrel/CloudWriter') {
  static readonly layer = Layer.effect(
    CloudWriter,
    Effect.gen(function* () {
      let isThisWindow = false
      yield* Effect.forkScoped(
        Effect.promise((signal) =>
          navigator.locks.request('vantrel/cloud-writer', { signal }, () => {
            isThisWindow = true
            return new Promise((release) => signal.addEventListener('abort', release))
          }),
        ),
      )
      return { isThisWindow: () => isThisWindow }
    }),
  )
}
