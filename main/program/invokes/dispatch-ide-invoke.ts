import type { IdeInvokeRequest, IdeInvokeResult } from '#shared/ipc/invoke.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
import { fileInvokes } from '../../exec/workspace/file-invokes.ts'
import { gitInvokes } from '../../exec/workspace/git-invokes.ts'
import type { InvokeFamily } from '../../host/ipc/invoke-family.ts'
import { inferenceInvokes } from '../../local-servers/hud/inference-invokes.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { artifactInvokes } from './artifact-invokes.ts'
import { conversationInvokes } from './conversation-invokes.ts'
import { interactionInvokes } from './interaction-invokes.ts'
import { permissionInvokes } from './permission-invokes.ts'
import { providerInvokes } from './provider-invokes.ts'
import { sessionInvokes } from './session-invokes.ts'
import { workspaceInvokes } from './workspace-invokes.ts'

const families: readonly InvokeFamily<DesktopRuntime>[] = [
  workspaceInvokes,
  sessionInvokes,
  conversationInvokes,
  artifactInvokes,
  fileInvokes,
  gitInvokes,
  permissionInvokes,
  interactionInvokes,
  providerInvokes,
  inferenceInvokes,
]

/** Finds who answers the method. Fails when they do. */
export async function dispatchIdeInvoke(
  runtime: DesktopRuntime,
  { method, params = {} }: IdeInvokeRequest,
): Promise<IdeInvokeResult> {
  const answer = await runtime.localModels?.handleInvoke(method, params)
  if (answer) return answer
  const family = families.find(({ methods }) => methods.includes(method))
  return family ? family.handle(runtime, method, params) : { ok: false, error: `Unknown IDE method: ${method}` }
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
