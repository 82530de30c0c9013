import { Effect } from 'effect'
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import { cloudRequest } from '../../cloud/http-json.ts'

/** Asks the cloud for a record. A failure is an answer too. */
export const askCloud = (...request: Parameters<typeof cloudRequest>): Effect.Effect<CloudAnswer> =>
  Effect.match(cloudRequest(...request), {
    onSuccess: (answer) => ({ data: recordOf(answer) ?? null, error: null }),
    onFailure: ({ message }) => ({ data: null, error: message }),
  })

export interface CloudAnswer {
  /** Null also when something came that is no record. */
  readonly data: JsonRecord | null
  readonly error: string | null
}
