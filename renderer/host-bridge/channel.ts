import type { AllCalls } from '#shared/ipc/calls/all.ts'
import type { AgentWorkerEvent, PageMessage } from '#shared/ipc/events.ts'
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import { hostGlobals } from './host-globals.ts'
import { decodeWorkerEvent } from './worker-events.ts'

/** The page's end of the agent channel, to whatever host shows the page: the desktop program or a web view. */

const ANSWER_WITHIN_MS = 120_000

/** Sends a message and waits for nothing. False when there is no host. */
export function postDesktopMessage(message: PageMessage): boolean {
  const { VantrelDesktop, __vxDesktopPostMessage, webkit } = hostGlobals
  const webView = webkit?.messageHandlers?.vxDesktop
  if (VantrelDesktop) VantrelDesktop.agent.postMessage(message)
  else if (__vxDesktopPostMessage) __vxDesktopPostMessage(message)
  else if (webView) webView.postMessage(message)
  else return false
  return true
}

/** Asks for something. Null when there is no host, no answer in time, or none that is a record. */
export async function callDesktopRpc(
  method: keyof AllCalls,
  params: JsonRecord = {},
  withinMs = ANSWER_WITHIN_MS,
): Promise<JsonRecord | null> {
  return recordOf(await ask('rpc', { ...params, method }, withinMs)) ?? null
}

/** Sends a prompt. The host says whether it takes it, however long that needs. */
export async function postForAck(prefix: string, message: PageMessage): Promise<boolean> {
  return (await ask(prefix, message)) === true
}

/** Those who wait for an answer, by the id of their message. */
const waiting = new Map<string, (answer: unknown) => void>()
/** Begins anywhere: a page that is loaded again still gets the answers for the one before. */
let lastId = Math.trunc(Math.random() * 1e9)

function ask(prefix: string, message: PageMessage, withinMs?: number): Promise<unknown> {
  connect()
  const id = `${prefix}_${++lastId}`
  return new Promise((resolve) => {
    const timer = withinMs === undefined ? undefined : setTimeout(() => settle(id, null), withinMs)
    waiting.set(id, (answer) => {
      clearTimeout(timer)
      resolve(answer)
    })
    if (!postDesktopMessage({ ...message, id })) settle(id, null)
  })
}

/** An answer that comes too late, or for another page, finds nobody. */
function settle(id: string, answer: unknown): void {
  const resolve = waiting.get(id)
  waiting.delete(id)
  resolve?.(answer)
}

/** What a host tells without being asked. */
export interface HostListener {
  onEvent?(event: AgentWorkerEvent, at: number): void
  /** The person has come back to the window. */
  onFocus?(): void
  /** An item of the program's menu, or a key that works everywhere. */
  onShortcut?(name: string): void
}

const listeners = new Set<HostListener>()

/** Call the result to end it. */
export function listenToHost(listener: HostListener): () => void {
  connect()
  listeners.add(listener)
  return () => listeners.delete(listener)
}

let isConnected = false

function connect(): void {
  if (isConnected) return
  isConnected = true
  const { VantrelDesktop: desktop } = hostGlobals
  if (desktop) {
    desktop.agent.onEvent(tellEvent)
    desktop.agent.onAck(({ id, accepted }) => settle(id, accepted))
    desktop.agent.onRpc(({ id, result }) => settle(id, result))
    desktop.window.onFocus(() => tell(({ onFocus }) => onFocus?.()))
    desktop.navigation.onShortcut((name) => tell(({ onShortcut }) => onShortcut?.(name)))
  }
  hostGlobals.__vxAppEvent ??= tellEvent
  hostGlobals.__vxAppAck ??= settle
  hostGlobals.__vxAppRpc ??= settle
  hostGlobals.__vxAppFocus ??= () => tell(({ onFocus }) => onFocus?.())
}

function tell(how: (listener: HostListener) => void): void {
  for (const listener of listeners) how(listener)
}

function tellEvent(told: unknown): void {
  const event = decodeWorkerEvent(told)
  const at = Date.now()
  if (event) tell(({ onEvent }) => onEvent?.(event, at))
}

/** What a web view's program has left on the page before it began. */
export function readStartEvents(): readonly AgentWorkerEvent[] {
  const {
    __vxAppInitialCwd: cwd,
    __vxAppInitialAppVersion: version,
    __vxAppInitialColorTheme: colorTheme,
  } = hostGlobals
  return [cwd, { kind: 'appVersion', version }, { kind: 'colorTheme', colorTheme }]
    .map(decodeWorkerEvent)
    .filter((event) => event !== null)
}
