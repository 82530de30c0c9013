import { Effect } from 'effect'
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import { cloudRequest, HttpJsonError } from './http-json.ts'

/** Whose things an action concerns. */
export interface ActionScope {
  readonly scope: 'account' | 'team' | 'project'
  readonly scopeId: string
}

/** Lets the cloud do one of its named actions, and gives the result. */
export const invokeAction = (
  action: string,
  { scope, scopeId }: ActionScope,
  input: object,
): Effect.Effect<JsonRecord, HttpJsonError> =>
  cloudRequest('POST', '/api/v1/invoke', { action, scope, scope_id: scopeId, input, options: { version: 1 } }).pipe(
    Effect.map((answer) => recordOf(recordOf(answer)?.result) ?? {}),
    Effect.mapError(({ message, status, code, body }) => {
      // Without a reason from the cloud, the text says at least what has failed.
      const told = message.replace(/^Request failed/, `Action ${action} failed`)
      return new HttpJsonError({ message: told, status, code, body })
    }),
  )

/** The project that the person works in, else their account. Null when nobody is signed in. */
export function actionScopeOf(accountId: string, projectId: string | null): ActionScope | null {
  const project = projectId?.trim()
  if (!accountId) return null
  return project ? { scope: 'project', scopeId: project } : { scope: 'account', scopeId: accountId }
}
