import { Effect, type Layer, Schema } from 'effect'
import { type CommandOptions, type HostCommand, hostCommand } from '#platform/page/index.ts'
import type { JsonRecord } from '#shared/json/fields.ts'
import { type FailureStyle, failureRecord, failureText } from '../failure-text.ts'
import type { HttpJsonError, HttpMethod } from '../http-json.ts'
import { Outbox } from '../sync/offline-outbox.ts'
import type { OutboxRequest } from '../sync/outbox-requests.ts'
import { askFor, segment } from './ask-for.ts'
import { sendOrQueue } from './send-or-queue.ts'
import { WriteOutcome } from './write.ts'

/**
 * Commands that ask the cloud for something, each a row: its name, its request, and the fields that callers give. Fields
 * that the path names go there, all others into the body. A command never fails: what went wrong is its result.
 */

type Fields = Schema.Struct.Fields
export type ArgsOf<Given extends Fields> = Schema.Struct.Type<Given>
export type Route = `${HttpMethod} /api/${string}`

export interface Failed {
  readonly _tag: 'Failed'
  /** For people; `extractErrorText` finds the sentence where it tells more. */
  readonly message: string
}

/** A command on a page with the cloud, and on one without it. */
export type CloudCommand<Args, Result, Needs = never> = HostCommand<Args, Result> & {
  readonly layerBrowser: Layer.Layer<never, never, Needs>
  readonly layerNoop: Layer.Layer<never>
}

/** Without a mode, calls wait for each other: writes reach the cloud in the order in which they were made. */
interface Sending<Args> extends CommandOptions {
  /** Optional fields with an empty text or list are not sent. */
  readonly leavesOutEmpty?: boolean
  /** In place of the fields that were given. */
  readonly body?: (args: Args) => object | undefined
  /** How a refusal is told, with the text for one that says nothing. `record`: all that is known of the request. */
  readonly failure?: readonly [style: FailureStyle | 'record', fallback?: string]
}

interface Answered<Args, Shape extends Schema.ConstraintDecoder<unknown>, Done, Named extends keyof Args>
  extends Sending<Args> {
  readonly answer: Shape
  /** A text says what the answer lacks, and the command has failed. */
  readonly done: (answer: Shape['Type'], args: Args) => Done | string
  /** The result on a page without the cloud. */
  readonly noop: (args: Args) => Done | Failed
  /** Also stands in a failure, which is shown where it belongs. */
  readonly names?: Named
}

export function cloudCommand<
  const Given extends Fields,
  Shape extends Schema.ConstraintDecoder<unknown>,
  Done extends { readonly _tag: string },
  Named extends keyof ArgsOf<Given> = never,
>(
  name: string,
  route: Route,
  fields: Given,
  row: Answered<ArgsOf<Given>, Shape, Done, Named>,
): CloudCommand<ArgsOf<Given>, Done | (Failed & Pick<ArgsOf<Given>, Named>)> {
  type Args = ArgsOf<Given>
  const { answer, done, noop, names, failure = ['plain'], body = bodyOf(route, fields, row) } = row
  const { mode = 'queue', invalidates } = row
  const fail = (args: Args, message: string) => {
    const named = names === undefined ? {} : { [names]: args[names] }
    return { _tag: 'Failed', message, ...named } as Failed & Pick<Args, Named>
  }
  return hostCommand<Args, Done | (Failed & Pick<Args, Named>)>(name, { mode, invalidates }).hosts({
    layerBrowser(args: Args) {
      const { method, path } = addressOf(route, args)
      const tell = (error: HttpJsonError) => {
        const [style, fallback] = failure
        return style === 'record' ? failureRecord(error, method, path) : failureText(error, style, fallback)
      }
      return Effect.match(askFor(answer, method, path, body(args)), {
        onSuccess(told) {
          const result = done(told, args)
          return typeof result === 'string' ? fail(args, result) : result
        },
        onFailure: (error) => fail(args, tell(error)),
      })
    },
    layerNoop(args: Args) {
      const result = noop(args)
      return Effect.succeed(isFailed(result) ? fail(args, result.message) : result)
    },
  })
}

const isFailed = (result: { readonly _tag: string }): result is Failed => result._tag === 'Failed'

/** A command of which only matters whether it was done. */
export const cloudWrite = <const Given extends Fields>(
  name: string,
  route: Route,
  fields: Given,
  sending: Sending<ArgsOf<Given>> = {},
): CloudCommand<ArgsOf<Given>, WriteOutcome> =>
  cloudCommand(name, route, fields, { ...sending, answer: Schema.Unknown, done: ok, noop: ok })

const ok = () => WriteOutcome.Ok()

/** A command whose request waits in this browser while there is no network. */
export const keptWrite = <Args>(
  name: string,
  request: (args: Args) => OutboxRequest,
  options: CommandOptions = {},
): CloudCommand<Args, WriteOutcome, Outbox> =>
  hostCommand<Args, WriteOutcome>(name, { mode: 'queue', ...options }).hosts({
    layerBrowser: (args: Args) => Outbox.use((outbox) => sendOrQueue(outbox, request(args))),
    layerNoop: () => Effect.succeed(ok()),
  })

/** `{name}` in the path is an argument. */
function addressOf(route: Route, args: object) {
  const [method, path = ''] = route.split(' ')
  const values = new Map<string, unknown>(Object.entries(args))
  return {
    method: method as HttpMethod,
    path: path.replace(/\{(\w+)\}/g, (_, name: string) => segment(String(values.get(name)))),
  }
}

/** Makes the body of the fields that were given, without those of the path. */
export function bodyOf<const Given extends Fields>(
  route: string,
  fields: Given,
  { leavesOutEmpty = false } = {},
): (args: ArgsOf<Given>) => JsonRecord | undefined {
  const sent = Object.entries(fields).filter(([name]) => !route.includes(`{${name}}`))
  const optional = new Set(sent.filter(([, { ast }]) => ast.context?.isOptional).map(([name]) => name))
  return (args) => {
    if (route.startsWith('DELETE')) return undefined
    const given = new Map<string, unknown>(Object.entries(args))
    const isSent = ([name]: readonly [string, unknown]) =>
      given.get(name) !== undefined && !(leavesOutEmpty && optional.has(name) && isEmpty(given.get(name)))
    return Object.fromEntries(sent.filter(isSent).map(([name]) => [name, given.get(name)]))
  }
}

const isEmpty = (value: unknown) => (typeof value === 'string' ? !value.trim() : Array.isArray(value) && !value.length)
