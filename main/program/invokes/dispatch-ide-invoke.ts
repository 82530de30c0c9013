import type { IdeInvokeRequest, IdeInvokeResult } from '#shared/ipc/invoke.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'

/** Finds who answers the call. Fails when they do. */
export async function dispatchIdeInvoke(
  { features }: Pick<DesktopRuntime, 'features'>,
  { method, params = {} }: IdeInvokeRequest,
): Promise<IdeInvokeResult> {
  const handle = features.invokes[method]
  return handle ? handle(params) : { ok: false, error: `Unknown IDE method: ${method}` }
}

/** A method of an invoke has failed. */
export class DesktopIpcError extends Error {
  readonly _tag = 'DesktopIpcError'
  readonly code = 'ipc_invoke_failed'
  readonly method: string

  constructor(cause: unknown, method: string) {
    super(messageOf(cause), { cause })
    this.method = method
  }
}

/** The answer to an invoke that has failed. Of a typed error it also names type and code. */
export function toIpcErrorResult(failure: unknown): IdeInvokeResult {
  const { _tag, code } = recordOf(failure) ?? {}
  const [errorTag, errorCode] = [textOf(_tag), textOf(code)]
  return {
    ok: false,
    error: messageOf(failure),
    ...(errorTag && { errorTag }),
    ...(errorTag && errorCode && { errorCode }),
  }
}

const messageOf = (failure: unknown) => textOf(recordOf(failure)?.message) || String(failure)
