/*
 * Runs the dispatcher for an invoke inside an Effect and hands back a plain promise. A throw or a
 * rejection is first made a typed error, then logged, then turned into an ordinary answer, so the
 * page can read a failure like any other result.
 */
import { Effect } from 'effect'
import type { IdeInvokeRequest, IdeInvokeResult } from '#shared/ipc/invoke.ts'
import { makeDesktopLoggerLayer } from '../base/logger-layer.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'
import { DesktopIpcError, dispatchIdeInvoke, toIpcErrorResult } from './invokes/dispatch-ide-invoke.ts'

/** Answers an invoke of a page. Whatever goes wrong becomes its answer and a line in the log. */
export function handleIdeInvoke(runtime: DesktopRuntime, request: IdeInvokeRequest): Promise<IdeInvokeResult> {
  const { method } = request
  return Effect.tryPromise({
    try: () => dispatchIdeInvoke(runtime, request),
    // Wrapped here, before the steps below, since both the log line and the answer are made from
    // this error.
    catch: (error) => new DesktopIpcError(error, method),
  }).pipe(
    Effect.tapError((error) => Effect.logWarning(`Desktop IPC "${method}" failed: ${error.message}`)),
    Effect.catch((error) => Effect.succeed(toIpcErrorResult(error))),
    Effect.withSpan('desktop.ipc.invoke', { attributes: { method } }),
    Effect.provide(makeDesktopLoggerLayer(runtime.logger)),
    Effect.runPromise,
  )
}
