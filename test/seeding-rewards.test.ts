/*
 * Takes an account through the rewards pane of the launched program: signing in, linking this
 * computer, proving that it has a model file, and claiming credits. A cloud peer on this machine
 * answers for the service, with routes made from the same model file. The file first lies outside
 * the program's home, so the check can fail before it succeeds.
 */
import { mkdir, mkdtemp, rename, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, test } from 'vitest'
import { type Driver, driver, type LaunchedApp } from '#platform/shell/testing.ts'
import type { ShellPage } from '#platform/shell/types.ts'
import { type CloudPeer, startCloudPeer } from '#test/peers/cloud.ts'
import { writeModelFile } from '#test/peers/model-file.ts'
import { rewardRoutes } from '#test/peers/seeding-rewards.ts'
import { launchProgram } from './program.ts'

const byId = (testId: string) => `[data-testid="${testId}"]`
/**
 * Puts the prefix of the pane in front, so 'claim-btn' stands for the test id
 * 'swarm-xp-claim-btn'.
 */
const rewards = (name: string) => byId(`swarm-xp-${name}`)

let folder: string
let modelFile: string
let cloud: CloudPeer
let app: LaunchedApp
let shown: ShellPage
let page: Driver
beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'vantrel-rewards-'))
  modelFile = await writeModelFile(folder)
  cloud = await startCloudPeer({ routes: rewardRoutes(modelFile) })
  app = await launchProgram({
    env: { VANTREL_API_ORIGIN: cloud.origin },
  })
  shown = (await app.firstWindow()).page
  page = driver(shown)
})
afterAll(async () => {
  await app.close()
  await cloud.close()
  await rm(folder, { recursive: true })
})

/** Asks the agent side of the host, as the login page does. */
const call = (method: string, said: object) =>
  shown.run(`new Promise((resolve) => {
    VantrelDesktop.agent.onRpc(({ id, result }) => id === '${method}' && resolve(result))
    VantrelDesktop.agent.postMessage({ method: '${method}', id: '${method}', ...${JSON.stringify(said)} })
  })`)

test('an account earns credits with a model that this computer proves to have', async () => {
  await page.waitFor(byId('app-input'))
  await page.click(byId('app-sidebar-swarm'))
  await page.click(byId('swarm-pane-more'))
  // The menu is worked by keyboard: two steps down, then Enter. Another entry above the wanted one
  // would change the number of steps.
  await page.press('ArrowDown')
  await page.press('ArrowDown')
  await page.press('Enter')
  await page.waitFor(rewards('login-btn'))
  // The result of the start is awaited before the code is sent. Both answers are recognised by an
  // id that equals the name of the method.
  await call('authMagicStart', { email: 'ada@example.org' })
  await call('authMagicVerify', { code: '123456' })
  await page.waitFor(rewards('key-row'), 'Not linked') // only the account's other computer is
  await page.click(rewards('link-btn'))
  await page.waitFor(rewards('notice'), 'linked')

  await page.click(rewards('verify-btn'))
  // The model file exists, but not yet where the program looks for it, so the proof is refused.
  await page.waitFor(rewards('error'), 'No verified local model file')
  const models = path.join(app.home, '.vantrel/models')
  await mkdir(models, { recursive: true })
  const shared = path.join(models, 'shared.gguf')
  // A rename moves the file without copying it, which works only if both paths are on the same
  // file system.
  await rename(modelFile, shared)
  const share = JSON.stringify({ action: 'resume', filePath: shared })
  // Moving the file is not the last step: the program is also told to resume sharing that path
  // before the proof is tried again.
  await shown.run(`VantrelDesktop.ide.invoke('localModelSwarmAction', ${share})`)
  await page.click(rewards('verify-btn'))
  // One successful check is half of the quest. The credit comes with the second, so the button is
  // pressed once more after the count has been seen.
  await page.waitFor(rewards('quest-row'), '1/2 checks')
  await page.click(rewards('verify-btn'))
  await page.waitFor(rewards('notice'), 'earned 50 XP')
  await page.click(rewards('claim-btn'))
  await page.waitFor(rewards('credits-row'), '$14.00')
})
