import { Context, Effect, Layer } from 'effect'

const LOCK = 'vantrel/cloud-writer'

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
        Effect.promise(async (signal) => {
          const hold = () => {
            isThisWindow = true
            return new Promise((release) => signal.addEventListener('abort', release))
          }
          await navigator.locks.request(LOCK, { signal }, hold)
        }),
      )
      return { isThisWindow: () => isThisWindow }
    }),
  )

  /** For a window without conversations. It has nothing to save, and with the lock it would keep the others from it. */
  static readonly elsewhere = Layer.succeed(CloudWriter)({ isThisWindow: () => false })
}
