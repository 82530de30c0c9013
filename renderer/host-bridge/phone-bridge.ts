import { Data, Effect } from 'effect'
import { type JsonRecord, listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { logNonFatalErrorEffect } from '#shared/text/non-fatal-effect.ts'
import { hostGlobals } from './host-globals.ts'

/**
 * The way to the phone apps that show the page in a web view. A request is `{ v: 1, id, method, params }`. They answer by
 * calling `__vxMobileRecv` with `{ id, ok, result }` or `{ id, ok, error: { message } }`, and tell what happens by
 * calling it with `{ events: [{ topic, seq, payload }] }`.
 */

/** The phone hasn't done what was asked. The message is for people. */
export class MobileBridgeError extends Data.TaggedError('MobileBridgeError')<{ method: string; message: string }> {}

/** What a phone's app tells before the page begins. */
export interface MobileInit {
  readonly os?: 'ios' | 'android'
  readonly appVersion?: string
  readonly buildNumber?: string
  readonly channel?: string
  readonly devWalletEnabled?: boolean
}

export const readMobileInit = (): MobileInit | null => hostGlobals.__VX_MOBILE_INIT__ ?? null

export const hasMobileBridge = (): boolean =>
  Boolean(readMobileInit() ?? hostGlobals.webkit?.messageHandlers?.vxMobile ?? hostGlobals.__vxAndroidBridge)

const ANSWER_WITHIN_MS = 30_000

interface Reply {
  readonly ok: boolean
  readonly result?: unknown
  readonly error?: unknown
}

/** Those who wait for an answer, by the id of their request. */
const waiting = new Map<string, (reply: Reply) => void>()
/** Begins anywhere: a page that is loaded again still gets the answers for the one before. */
let lastId = Math.trunc(Math.random() * 1e9)

export const callMobileBridge = (
  method: string,
  params: JsonRecord = {},
  withinMs = ANSWER_WITHIN_MS,
): Effect.Effect<unknown, MobileBridgeError> => {
  const failed = (message: string) => Effect.fail(new MobileBridgeError({ method, message }))
  return Effect.callback<unknown, MobileBridgeError>((resume) => {
    hostGlobals.__vxMobileRecv = receive
    const id = `mreq_${++lastId}`
    waiting.set(id, ({ ok, result, error }) => {
      const reason = textOf(recordOf(error)?.message) ?? 'Mobile bridge request failed'
      resume(ok ? Effect.succeed(result) : failed(reason))
    })
    if (!post({ v: 1, id, method, params })) {
      waiting.delete(id)
      resume(failed(`MobileBridge unavailable for ${method}`))
    }
    return Effect.sync(() => waiting.delete(id))
  }).pipe(Effect.timeoutOrElse({ duration: withinMs, orElse: () => failed(`MobileBridge timeout calling ${method}`) }))
}

function post(request: JsonRecord): boolean {
  const { __vxAndroidBridge: android, webkit } = hostGlobals
  const apple = webkit?.messageHandlers?.vxMobile
  if (apple) apple.postMessage(request)
  else android?.postMessage(JSON.stringify(request))
  return Boolean(apple ?? android)
}

export interface MobileEvent {
  readonly topic: string
  readonly seq: number
  readonly payload: unknown
}

const listeners = new Set<(event: MobileEvent) => void>()

/** Call the result to end it. */
export function subscribeMobileEvents(listener: (event: MobileEvent) => void): () => void {
  hostGlobals.__vxMobileRecv = receive
  listeners.add(listener)
  return () => listeners.delete(listener)
}

function receive(message: unknown): void {
  const told = recordOf(typeof message === 'string' ? parse(message) : message)
  const id = textOf(told?.id)
  if (id !== undefined && typeof told?.ok === 'boolean') {
    waiting.get(id)?.({ ...told, ok: told.ok })
    waiting.delete(id)
    return
  }
  for (const event of listOf(told?.events, readEvent)) {
    for (const listener of listeners) {
      try {
        listener(event)
      } catch (error) {
        logNonFatalError('MobileBridge', error, event.topic)
      }
    }
  }
}

function parse(json: string): unknown {
  try {
    return JSON.parse(json)
  } catch {
    return null
  }
}

function readEvent(value: unknown): MobileEvent | null {
  const event = recordOf(value)
  const topic = textOf(event?.topic)
  return topic === undefined ? null : { topic, seq: numberOf(event?.seq) ?? 0, payload: event?.payload }
}

/** Does nothing where there is no phone. */
export const mobileHaptic = (style = 'light'): Effect.Effect<void> =>
  hasMobileBridge()
    ? callMobileBridge('mobile.haptic', { style }, 5000).pipe(
        Effect.catch((error) => logNonFatalErrorEffect('MobileBridge', error, 'haptic')),
        Effect.asVoid,
      )
    : Effect.void
