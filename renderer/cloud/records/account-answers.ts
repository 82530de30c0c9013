import type { Schema } from 'effect'
import { flag, maybe, nullable, number, record, text, texts } from '../contract/fields.ts'

/** What the cloud says of the person who is signed in, and of itself. Any of it may be missing. */

export const AuthStatusAnswer = record(
  maybe({
    ...flag('authenticated signedIn isAdmin'),
    ...text('mode'),
    ...flag('workosEnabled'),
    ...nullable({
      principal: record(maybe(nullable(text('accountId label email')))),
      github: record(maybe({ ...flag('connected needsReauth'), ...nullable(text('login')), ...texts('scopes') })),
    }),
  }),
)
export interface AuthStatusAnswer extends Schema.Schema.Type<typeof AuthStatusAnswer> {}

export const HealthAnswer = record(
  maybe({
    ...flag('ok controlPlaneOk'),
    ...text('storageMode backendMode'),
    ...nullable({ worker: record(maybe(text('label'))) }),
    ...number('activeSessions'),
    ...texts('cachedRepos'),
  }),
)
export interface HealthAnswer extends Schema.Schema.Type<typeof HealthAnswer> {}
