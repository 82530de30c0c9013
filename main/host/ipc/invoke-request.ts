import type { IdeInvokeRequest } from '#shared/ipc/invoke.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
import type { PayloadCheck } from './payload-checks.ts'

const longestMethod = 128

/** Checks what every invoke begins with. The first ones come before the program has loaded more than a window needs. */
export function validateIdeInvokeRequest(payload: unknown): PayloadCheck<IdeInvokeRequest> {
  const request = recordOf(payload)
  const method = textOf(request?.method)
  const params = recordOf(request?.params)
  if (!request || method === undefined) return { ok: false, error: 'An invoke needs a method, as a text.' }
  if (request.params !== undefined && !params) return { ok: false, error: "An invoke's params have to be a record." }
  if (!method.trim() || method.length > longestMethod) return { ok: false, error: 'Invalid IDE invoke method length.' }
  return { ok: true, value: { method: method.trim(), ...(params && { params }) } }
}
