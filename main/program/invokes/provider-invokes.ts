import { isDeepStrictEqual } from 'node:util'
import type { ErgoStatus } from '#shared/contracts/status.ts'
import type { ProviderCalls } from '#shared/ipc/calls/providers.ts'
import { type JsonRecord, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import {
  isErgoModelSelection,
  isFireworksModelSelection,
  isSubqModelSelection,
} from '#shared/models/model-selection.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { Feature } from '../../host/feature.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import {
  ERGO_API_KEY_SECRET_NAME,
  FIREWORKS_API_KEY_SECRET_NAME,
  resolveEffectiveErgoEndpointUrl,
  SUBQ_API_KEY_SECRET_NAME,
} from '../../inference/provider-keys.ts'
import { buildDesktopModelsList } from '../../inference/status/models-list.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'

/** Servers and keys of the person's own. What is known of a service that was away changes once it answers a prompt. */
export const ownProviders = (current: () => DesktopRuntime): Feature => ({
  invokes: providerInvokes(current),
  onEngineEvent(event) {
    if (event.kind !== 'ended' || event.ending !== 'finished') return
    for (const { answers, refresh, status } of watched(current())) {
      if (!status.reachable && status.checkedAtMs > 0 && answers(event.stats?.model)) ask(current(), refresh)
    }
  },
  // Perhaps they have just started their server in a terminal.
  onFocus() {
    const { configured, reachable } = current().providers.ergo.current
    if (configured && !reachable) ask(current(), askErgoServer)
  },
})

/** Whoever changes one learns at once whether it works. */
const providerInvokes = invokeFamily<ProviderCalls, DesktopRuntime>({
  ergoGetStatus: refreshErgo,
  async ergoSetEndpoint(runtime, { url, apiKey }) {
    const { ergoEndpointUrl: before } = runtime.prefs
    const typed = textOf(url)
    const ergoEndpointUrl = typed === undefined ? before : completeAddress(typed)
    // The key of one server is never shown to another one, nor kept for the address that follows a mistyped one.
    const from = ergoHost(before)
    const isElsewhere = from !== undefined && from !== ergoHost(ergoEndpointUrl)
    if (textOf(apiKey) !== undefined || isElsewhere) saveKey(runtime, ERGO_API_KEY_SECRET_NAME, apiKey)
    const prefs = runtime.applyPrefs({ ergoEndpointUrl })
    return { ...(await refreshErgo(runtime)), prefs }
  },

  fireworksGetStatus: refreshFireworks,
  fireworksSetApiKey: (runtime, { apiKey }) => {
    saveKey(runtime, FIREWORKS_API_KEY_SECRET_NAME, apiKey)
    return refreshFireworks(runtime)
  },
  fireworksClearApiKey: (runtime) => {
    saveKey(runtime, FIREWORKS_API_KEY_SECRET_NAME, '')
    return refreshFireworks(runtime)
  },

  subqGetStatus: refreshSubq,
  subqSetConfig: (runtime, { apiKey }) => {
    if (textOf(apiKey) !== undefined) saveKey(runtime, SUBQ_API_KEY_SECRET_NAME, apiKey)
    return refreshSubq(runtime)
  },
})

/** Nobody has certificates for these, nor for bare addresses. */
const nearby = /\.(?:local|lan|home|internal|localhost|arpa|\d+)\.?$/

/** People type `127.0.0.1:8080`, and `api.example.com/v1`, whose key must not travel in the clear. */
export function completeAddress(typed: string): string {
  const address = typed.trim()
  if (!address || /^\w+:\/\//.test(address)) return address
  const { hostname = '', port } = URL.parse(`https://${address}`) ?? {}
  const isService = port === '' && hostname.includes('.') && !nearby.test(hostname)
  return `${isService ? 'https' : 'http'}://${address}`
}

const ergoHost = (ergoEndpointUrl: string) => URL.parse(resolveEffectiveErgoEndpointUrl({ ergoEndpointUrl }))?.hostname

/** Nothing typed means that the key is to go. */
function saveKey({ secret }: DesktopRuntime, name: string, typed: unknown): void {
  const key = trimmedTextOf(typed)
  if (key) secret(name).save(key)
  else secret(name).clear()
}

async function refreshErgo(runtime: DesktopRuntime) {
  return tellErgo(runtime, await runtime.providers.ergo.refresh())
}

async function tellErgo(runtime: DesktopRuntime, ergoStatus: ErgoStatus) {
  const told = { ergoStatus, models: await listModels(runtime) }
  runtime.windowBus.pushIdeEventToWeb({ kind: 'ergo_status', ...told })
  return { ok: true, ...told }
}

/** For a turn, which doesn't wait until pages have heard what is new. */
export async function askErgoServer(runtime: DesktopRuntime): Promise<ErgoStatus> {
  const { ergo } = runtime.providers
  const before = ergo.current
  const now = await ergo.refresh()
  const { checkedAtMs, latencyMs } = before
  if (!isDeepStrictEqual({ ...now, checkedAtMs, latencyMs }, before)) ask(runtime, () => tellErgo(runtime, now))
  return now
}

async function refreshFireworks(runtime: DesktopRuntime) {
  const fireworksStatus = await runtime.providers.fireworks.refresh()
  const told = { fireworksStatus, models: await listModels(runtime) }
  runtime.windowBus.pushIdeEventToWeb({ kind: 'fireworks_status', ...told })
  return { ok: true, ...told }
}

async function refreshSubq(runtime: DesktopRuntime) {
  const subqStatus = await runtime.providers.subq.refresh()
  const told = { subqStatus, models: await listModels(runtime) }
  runtime.windowBus.pushIdeEventToWeb({ kind: 'subq_status', ...told })
  return { ok: true, ...told }
}

export async function listModels({ localModels, localServers, providers }: DesktopRuntime) {
  const localModel = await localModels.getSnapshotAsync()
  return buildDesktopModelsList({ localModel, providers, places: localServers.places })
}

const oldAfterMs = 60_000

/** What is known of the providers now. Those that nobody has asked for a while are asked, and pages hear of it later. */
export async function readProviders(runtime: DesktopRuntime): Promise<JsonRecord> {
  const { ergo, fireworks, subq } = runtime.providers
  for (const { refresh, status } of watched(runtime)) {
    if (status.configured && Date.now() - status.checkedAtMs >= oldAfterMs) ask(runtime, refresh)
  }
  return {
    ergoStatus: ergo.current,
    subqStatus: subq.current,
    fireworksStatus: fireworks.current,
    models: await listModels(runtime),
  }
}

const watched = ({ providers: { ergo, fireworks, subq } }: DesktopRuntime) =>
  [
    { status: ergo.current, refresh: refreshErgo, answers: isErgoModelSelection },
    { status: fireworks.current, refresh: refreshFireworks, answers: isFireworksModelSelection },
    { status: subq.current, refresh: refreshSubq, answers: isSubqModelSelection },
  ] as const

/** Pages hear of it later. */
function ask(runtime: DesktopRuntime, refresh: (runtime: DesktopRuntime) => Promise<unknown>): void {
  refresh(runtime).catch((error) => logNonFatalError('desktop/ipc-session', error, 'refresh-provider'))
}
