/*
 * Runs the wallet client against pretended hosts, which are put into the globals where the client
 * looks for its bridges: first a desktop, then an Android phone. The hosts answer badly on
 * purpose, so that the tests show both which questions reach a host and what the readers make of
 * the answers.
 */
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import type { JsonRecord } from '#shared/json/fields.ts'
import { type DesktopBridge, hostGlobals } from '../host-bridge/host-globals.ts'
import { DevWalletClient } from './wallet-client.ts'

const wallet = DevWalletClient.defaultValue()
/**
 * Effect.result turns a failure into a value, so the promise resolves either way and a test can
 * compare `success` or `failure`.
 */
const ask = <Value>(question: Effect.Effect<Value, unknown>) => Effect.runPromise(Effect.result(question))

/** What a host was asked, by one that always says the same. */
function desktop(devWallet: boolean, answer: unknown) {
  // The caller gets this very list before anything is asked, and it fills as the client calls.
  const asked: [string, JsonRecord?][] = []
  const invoke = async (method: string, said?: JsonRecord) => {
    asked.push([method, said])
    return answer
  }
  hostGlobals.VantrelDesktop = { initialState: { devWallet }, ide: { invoke } } as unknown as DesktopBridge
  return asked
}
// The client looks for a desktop first, so one left over would answer in place of the phone.
afterEach(() => {
  delete hostGlobals.VantrelDesktop
  delete hostGlobals.__VX_MOBILE_INIT__
  delete hostGlobals.__vxAndroidBridge
})

test('the desktop is asked only while the wallet is on, and whatever it answers becomes a whole record', async () => {
  const never = desktop(false, {})
  expect(await ask(wallet.status())).toMatchObject({ failure: { code: 'disabled' } })
  // The switch is looked at before the bridge, so not a single call got through.
  expect(never).toEqual([])

  const asked = desktop(true, null)
  expect(await ask(wallet.status())).toMatchObject({
    success: {
      ok: false,
      status: 'not_ready',
      network: 'regtest',
      balanceSats: 0,
      transport: 'desktop-ipc',
      dailyLimitSats: 20_000,
      dailySpentSats: 0,
      dailyRemainingSats: 20_000,
    },
  })
  expect(await ask(wallet.receive({ kind: 'bitcoin', amountSats: undefined }))).toMatchObject({
    success: { kind: 'bitcoin', paymentRequest: '' },
  })
  expect(asked.at(-1)).toEqual(['wallet:receive', { kind: 'bitcoin' }])

  desktop(true, { ok: true, dailyRemainingSats: 0, status: 'odd', receipts: [7] })
  // A limit that is used up must not turn back into the fallback of 20,000.
  expect(await ask(wallet.status())).toMatchObject({ success: { dailyRemainingSats: 0 } })
  expect(await ask(wallet.pay({ destination: 'x', approved: true }))).toMatchObject({ success: { status: 'failed' } })
  expect(await ask(wallet.history())).toMatchObject({
    success: [{ timestamp: 0, rail: 'spark', outcome: 'unknown', amountSats: 0, feeSats: 0 }],
  })
})

test('phones answer the same under names of their own', async () => {
  hostGlobals.__VX_MOBILE_INIT__ = { os: 'android', devWalletEnabled: true }
  hostGlobals.__vxAndroidBridge = {
    postMessage(json) {
      const { id, method } = JSON.parse(json)
      // The answer arrives while postMessage is still running, and is matched to its question by
      // the `id`. It carries a result and an error at once; `ok` decides which of them counts.
      hostGlobals.__vxMobileRecv?.({
        id,
        ok: method === 'wallet.status',
        result: { ok: true },
        error: { message: 'No.' },
      })
    },
  }
  expect(await ask(wallet.status())).toMatchObject({ success: { ok: true, transport: 'android-bridge' } })
  expect(await ask(wallet.exportExit())).toMatchObject({ failure: { code: 'mobile_bridge_error', message: 'No.' } })
})
