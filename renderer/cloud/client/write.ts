import { Effect } from 'effect'
import { type Tagged, tagged } from '#platform/page/index.ts'
import { failureRecord, failureText } from '../failure-text.ts'
import { type CloudRequestOptions, cloudRequest, type HttpMethod } from '../http-json.ts'

interface WriteOutcomes {
  Ok: {}
  Failed: { message: string }
}
/** How a write to the cloud has ended. Its command never fails. */
export type WriteOutcome = Tagged<WriteOutcomes>
export const WriteOutcome = tagged<WriteOutcomes>()

type Write = [method: HttpMethod, path: string, body?: object, options?: CloudRequestOptions]

/** A failure tells all that is known of the request; `extractErrorText` finds the sentence for people in it. */
export const sendCloudWrite = (...write: Write): Effect.Effect<WriteOutcome> =>
  settled(write, (error) => failureRecord(error, write[0], write[1]))

/** A failure is a sentence for people. */
export const sendJsonCommand = (...write: Write): Effect.Effect<WriteOutcome> =>
  settled(write, (error) => failureText(error, 'plain'))

const settled = (write: Write, tell: (error: Parameters<typeof failureText>[0]) => string) =>
  Effect.match(cloudRequest(...write), {
    onSuccess: () => WriteOutcome.Ok(),
    onFailure: (error) => WriteOutcome.Failed({ message: tell(error) }),
  })
