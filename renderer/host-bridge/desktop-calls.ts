import { Data, Effect } from 'effect'
import { type JsonRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { type CallName, callByName } from './ask-host.ts'
import { type DesktopHostState, desktopHostState } from './desktop-host-state.ts'
import { hostGlobals, type Listen } from './host-globals.ts'
import { hasDesktopBridge } from './host-kind.ts'
import { getIdeBridge } from './ide-bridge.ts'
import { decodeSyncToken, type SyncToken } from './sync-token.ts'

/** The host hasn't done what was asked. The message is for people; `answer` is what the host has said besides. */
export class DesktopBridgeError extends Data.TaggedError('DesktopBridgeError')<{
  method: string
  message: string
  answer?: JsonRecord
}> {}

/** Asks about the workspace, which a page of the web has in the cloud. An answer that isn't `ok` is a failure. */
export const invokeDesktopIde = (method: CallName, params?: JsonRecord) => askWorkspace(method, params)

const askWorkspace = Effect.fnUntraced(function* (method: string, params: JsonRecord = {}) {
  if (!getIdeBridge()) return yield* new DesktopBridgeError({ method, message: 'No workspace on this device.' })
  const answer = yield* callByName(method, params)
  return answer.ok ? answer : yield* new DesktopBridgeError({ method, message: answer.error || 'Failed.', answer })
})

const ANSWER_WITHIN_MS = 30_000
const TOKEN_WITHIN_MS = 15_000

/**
 * Calls the desktop by names that other hosts know too, for code that runs in all of them. What has no line in the table
 * goes to the host as it is.
 */
export function callDesktopBridge(
  method: string,
  params: JsonRecord = {},
  withinMs = ANSWER_WITHIN_MS,
): Effect.Effect<unknown, DesktopBridgeError> {
  const failed = (message: string) => new DesktopBridgeError({ method, message })
  if (!hasDesktopBridge()) return failed(`DesktopBridge unavailable for ${method}`)
  const answer = Object.hasOwn(calls, method) ? calls[method]!(params, failed) : askWorkspace(method, params)
  const orElse = () => failed(`DesktopBridge timeout calling ${method}`)
  return Effect.timeoutOrElse(answer, { duration: withinMs, orElse })
}

/** What is known since the start is told even while the workspace says nothing. */
export const readDesktopHostState: Effect.Effect<DesktopHostState> = Effect.map(
  Effect.orElseSucceed(invokeDesktopIde('ideGetState'), () => ({})),
  desktopHostState,
)

const done = Effect.succeed({ ok: true })

type Call = (
  params: JsonRecord,
  failed: (message: string) => DesktopBridgeError,
) => Effect.Effect<unknown, DesktopBridgeError>

const calls: Readonly<Record<string, Call>> = {
  'app.getState': () => readDesktopHostState,
  'shell.openExternal': ({ url }, failed) =>
    Effect.suspend(() => (openExternalUrl(url) ? done : failed('Invalid external URL for shell.openExternal'))),
  'window.action': ({ action }) => {
    if (action === 'check-updates') return invokeDesktopIde('ideCheckUpdate')
    if (action !== 'double-click-titlebar') return done
    return Effect.andThen(
      Effect.sync(() => hostGlobals.VantrelDesktop?.window.titlebarDoubleClick()),
      done,
    )
  },
  'workspace.pickFolder': () =>
    Effect.map(invokeDesktopIde('idePickDirectory'), ({ cwd, branch }) => ({ folder: cwd, branch })),
  'account.getSyncToken': ({ forceRefresh }) =>
    callByName('authSyncToken', { forceRefresh: forceRefresh === true }, TOKEN_WITHIN_MS),
}

/** Opens a page of the web outside the program. False for anything else. */
export function openExternalUrl(url: unknown): boolean {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they could make the address look like another
  const address = typeof url === 'string' && !/[\0-\x1f\x7f]/.test(url) ? URL.parse(url.trim()) : null
  if (!address?.hostname || !/^https?:$/.test(address.protocol)) return false
  open(address.href, '_blank', 'noopener,noreferrer')
  return true
}

/** `fallback`: the host can't say; the page may ask the cloud itself. */
export type SyncTokenResult =
  { readonly kind: 'token'; readonly token: SyncToken } | { readonly kind: 'signed_out' | 'fallback' }

/** The account's credential for the realtime backend. */
export async function fetchDesktopSyncToken(forceRefresh = false): Promise<SyncTokenResult> {
  const reply = await Effect.runPromise(callByName('authSyncToken', { forceRefresh }, TOKEN_WITHIN_MS))
  if (reply.message === 'Not logged in.') return { kind: 'signed_out' }
  const token = decodeSyncToken(reply)
  // This computer's clock may be hours ahead.
  if (token && token.expiresAtMs > 0) return { kind: 'token', token }
  return token && !forceRefresh ? fetchDesktopSyncToken(true) : { kind: 'fallback' }
}

export interface BridgeEvent {
  readonly topic: string
  readonly payload: unknown
}

/** What the desktop tells by itself, by topic. */
export const subscribeDesktopEvents: Listen<BridgeEvent> = (listener) => {
  const { VantrelDesktop: desktop } = hostGlobals
  const ends = [
    getIdeBridge()?.onIdeEvent?.((event) => {
      const told = recordOf(event)
      const topic = textOf(told?.topic)
      listener(topic ? { topic, payload: told?.payload ?? event } : { topic: 'ide.event', payload: event })
    }),
    desktop?.window.onFullScreenChange((fullscreen) =>
      listener({ topic: 'app.stateChanged', payload: { fullscreen } }),
    ),
    desktop?.navigation.onShortcut((action) => listener({ topic: 'app.menuAction', payload: { action } })),
    desktop?.navigation.onDeepLink((url) => listener({ topic: 'desktop.deepLink', payload: { url } })),
  ]
  return () => {
    for (const end of ends) end?.()
  }
}
