/*
 * Signs in, opens the wallet and makes two payments, against a cloud peer that serves the mesh
 * routes. Signing in goes through messages to the agent, the rest through the page. The steps
 * build on each other: the second payment starts from the balance and the amount that the first
 * one left.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp } from '#platform/shell/testing.ts'
import type { ShellPage } from '#platform/shell/types.ts'
import { type CloudPeer, startCloudPeer } from '#test/peers/cloud.ts'
import { meshRoutes } from '#test/peers/mesh.ts'
import { launchProgram } from './program.ts'

const byId = (testId: string) => `[data-testid="${testId}"]`
/**
 * For example, `wallet('send-dest')` selects the element whose test id is `mesh-wallet-send-dest`.
 */
const wallet = (testId: string) => byId(`mesh-wallet-${testId}`)

let cloud: CloudPeer
let app: LaunchedApp
let shown: ShellPage
let page: Driver
beforeAll(async () => {
  cloud = await startCloudPeer({ routes: meshRoutes() })
  app = await launchProgram({
    env: { VANTREL_API_ORIGIN: cloud.origin, VX_DEV_WALLET: '1' },
  })
  shown = (await app.firstWindow()).page
  page = driver(shown)
})
afterAll(async () => {
  await app.close()
  await cloud.close()
})

/** Asks the agent side of the host, as the login page does. */
const call = (method: string, said: object) =>
  shown.run(`new Promise((resolve) => {
    VantrelDesktop.agent.onRpc(({ id, result }) => id === '${method}' && resolve(result))
    VantrelDesktop.agent.postMessage({ method: '${method}', id: '${method}', ...${JSON.stringify(said)} })
  })`)

test('a developer pays what was quoted, within the limit of a day', async () => {
  await page.waitFor(byId('app-input'))
  // `call` listens before it posts and resolves on the result that carries the method's name as
  // id, so the code is sent only after the start was answered.
  await call('authMagicStart', { email: 'ada@example.org' })
  await call('authMagicVerify', { code: '123456' })
  await page.click(byId('app-sidebar-mesh'))
  await page.waitFor(byId('mesh-workspace-nav'), 'Wallet')
  await shown.run(`[...document.querySelectorAll('${byId('mesh-workspace-nav')} button')].at(-1).click()`)
  await page.waitFor(wallet('balance-cell'), '25,000 sats')

  await page.click(wallet('send-dest'))
  await page.type('spark1friend')
  await page.click(wallet('send-amount'))
  await page.type('1,000')
  await page.click(wallet('quote-btn'))
  await page.waitFor(wallet('quote-confirm'), '1,000 sats')
  await page.click(wallet('send-amount'))
  // Turns `1,000` into `1,00`. Any edit of the amount must drop the quote, so that nobody confirms
  // a sum other than the one shown; the `0` typed next restores the amount, but a new quote is
  // needed.
  await page.press('Backspace')
  expect(await shown.run(`document.querySelector('${wallet('quote-confirm')}')`)).toBeNull()
  await page.type('0')
  await page.click(wallet('quote-btn'))
  await page.click(wallet('confirm-send'))
  await page.waitFor(wallet('pay-result'), 'Payment sent')
  // 25,000 less the 1,000 paid.
  await page.waitFor(wallet('balance-cell'), '24,000 sats')

  await page.click(wallet('send-amount'))
  await page.press('Home')
  // Typed before the `1,000` still in the field, it makes `21,000`. The balance of 24,000 would
  // cover that, so the refusal comes from the policy and not from missing funds.
  await page.type('2')
  await page.click(wallet('quote-btn'))
  await page.click(wallet('confirm-send'))
  await page.waitFor(wallet('pay-result'), 'Policy blocked')
})
