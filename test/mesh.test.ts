/*
 * Walks one person through the mesh screens in a real window: login, claiming earnings, the
 * playground and the keys. The cloud peer carries the extra mesh routes and must be up before the
 * program, which learns its address from the environment. The single test is one long path, in
 * which later steps rely on the login and on what earlier clicks left on the screen.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp } from '#platform/shell/testing.ts'
import { type CloudPeer, startCloudPeer } from '#test/peers/cloud.ts'
import { meshRoutes } from '#test/peers/mesh.ts'
import { launchProgram } from './program.ts'

const byId = (testId: string) => `[data-testid="${testId}"]`

let cloud: CloudPeer
let app: LaunchedApp
let page: Driver
beforeAll(async () => {
  cloud = await startCloudPeer({ routes: meshRoutes() })
  app = await launchProgram({ env: { VANTREL_API_ORIGIN: cloud.origin, VX_CLOUD_ORIGIN: cloud.origin } })
  page = driver((await app.firstWindow()).page)
})
afterAll(async () => {
  await app.close()
  await cloud.close()
})

test('a person logs in from the mesh, tries a model and makes a key', async () => {
  await page.waitFor(byId('app-input'))
  await page.click(byId('app-sidebar-mesh'))
  await page.click(byId('mesh-login-cta'))
  await page.click(byId('login-email-input'))
  // The line break at the end submits the field, here and for the code below.
  await page.type('ada@example.org\n')
  await page.click(byId('login-code-input'))
  await page.type('123456\n')

  await page.click(byId('app-sidebar-mesh'))
  await page.click(byId('mesh-earn-claim'))
  // The notice and the balance in the header are checked separately, as a claim has to change
  // both.
  await page.waitFor(byId('mesh-workspace-notice'), 'Claimed $1.25')
  await page.waitFor(byId('mesh-header-balance'), '$13.75')

  await page.click(byId('mesh-workspace-nav-playground'))
  await page.click(byId('mesh-playground-prompt'))
  await page.type('Hello')
  await page.press('Control+Enter')
  await page.waitFor(byId('mesh-playground-output'), 'You said: Hello')

  await page.click(byId('mesh-workspace-nav-api'))
  await page.click(byId('mesh-api-create-key'))
  // Read before the page is left, to compare with what is shown on return.
  const secret = await page.text(byId('mesh-api-new-secret-value'))
  await page.press('Escape')
  await page.waitFor(byId('app-input'))
  await page.click(byId('app-sidebar-mesh'))
  // Leaving the mesh with Escape and coming back must not lose a new secret: it stays on show
  // until it is dismissed.
  expect(await page.text(byId('mesh-api-new-secret-value'))).toBe(secret)
  await page.click(byId('mesh-api-new-secret-dismiss'))
  // The key with the id k1 is revoked through its own menu.
  await page.click(byId('mesh-api-more-k1'))
  await page.click(byId('mesh-api-revoke-k1'))
  await page.waitFor(byId('mesh-workspace-notice'), 'API key revoked.')
})
