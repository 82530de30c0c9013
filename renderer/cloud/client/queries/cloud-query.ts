import { Data, Effect, type Layer, type Schema } from 'effect'
import { type Query, type QueryOptions, query } from '#platform/page/index.ts'
import { type FailureStyle, failureText } from '../../failure-text.ts'
import type { HttpJsonError } from '../../http-json.ts'
import { askFor } from '../ask-for.ts'

/** Queries that ask the cloud once. Another `refresh` among the arguments reads anew; it is never sent. */

export interface QueryFailure {
  readonly message: string
  /** Left out when no answer came. */
  readonly status?: number
  readonly code?: string
}
/** The class of a family's failures. */
export type FailureClass<Failure> = new (told: QueryFailure) => Failure

export class WorkspaceQueryError extends Data.TaggedError('WorkspaceQueryError')<QueryFailure> {}

/** A query on a page with the cloud, and on one without it. */
export type CloudQuery<Args, Value, Failure> = Query<Args, Value, Failure> & {
  readonly layerBrowser: Layer.Layer<never>
  readonly layerNoop: Layer.Layer<never>
}

interface Row<Args, Shape extends Schema.ConstraintDecoder<unknown>, Failure> extends QueryOptions {
  readonly path: (args: Args) => string
  readonly answer: Shape
  readonly failure: FailureClass<Failure>
  /** Told with the status when the cloud gives no reason. Without it, whatever the cloud has answered is told. */
  readonly fallback?: string
  /** What is shown on a page without the cloud. */
  readonly noop: (args: Args) => Shape['Type']
}

export const cloudQuery = <Args, Shape extends Schema.ConstraintDecoder<unknown>, Failure>(
  name: string,
  { path, answer, failure, fallback, noop, ...options }: Row<Args, Shape, Failure>,
): CloudQuery<Args, Shape['Type'], Failure> =>
  query<Args, Shape['Type'], Failure>(name, options).hosts({
    layerBrowser: (args: Args) => Effect.mapError(askFor(answer, 'GET', path(args)), failedAs(failure, fallback)),
    layerNoop: (args: Args) => Effect.sync(() => noop(args)),
  })

export const failedAs =
  <Failure>(Failed: FailureClass<Failure>, fallback?: string) =>
  (error: HttpJsonError): Failure => {
    const { code, status } = error
    const style: FailureStyle = fallback === undefined ? 'plain' : 'status'
    return new Failed({
      message: failureText(error, style, fallback),
      ...(status > 0 && { status }),
      ...(code !== undefined && { code }),
    })
  }
