/*
 * Walks through sharing a model in one long visit: an empty list, a refused link, a model file
 * that appears, then sharing and pausing it. The program is launched with a stand-alone swarm
 * program from the repository. The steps build on one another, and a half-written prompt from the
 * beginning must still be there at the end.
 */
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp } from '#platform/shell/testing.ts'
import { writeModelFile } from '#test/peers/model-file.ts'
import { launchProgram } from './program.ts'

const root = path.dirname(import.meta.dirname)
const byId = (testId: string) => `[data-testid="${testId}"]`

let app: LaunchedApp
let page: Driver
beforeAll(async () => {
  app = await launchProgram({
    env: {
      VANTREL_SWARM_BIN: path.join(root, 'platform/swarm/testing/vantrel-swarm-alone'),
      VANTREL_SWARM_DISABLE: '',
      VANTREL_SWARM_PORT: '',
    },
  })
  page = driver((await app.firstWindow()).page)
})
afterAll(() => app.close())

test('a person sees what their computer could share, lets others have it, and stops', async () => {
  await page.waitFor(byId('app-input'))
  await page.click(byId('app-input'))
  await page.type('Half a thought')
  await page.click(byId('app-sidebar-swarm'))
  await page.waitFor(byId('swarm-empty'), 'No transfers')

  await page.click(byId('swarm-open-add-btn'))
  await page.type('no link')
  await page.press('Enter')
  await page.waitFor(byId('swarm-sheet-error'), 'magnet:?')
  await page.press('Escape')

  // Written only now, after the list was seen empty, into the home of the program that is already
  // running.
  await writeModelFile(path.join(app.home, '.vantrel/models/qwen4-35b-a3b'), { fileName: 'small.gguf' })
  await page.click(byId('swarm-pane-more'))
  // End goes to the last entry of the menu, however many there are, and Enter chooses it.
  await page.press('End')
  await page.press('Enter')
  await page.click(byId('swarm-hud-seed-switch'))
  // The switch was on, so the first click turns it off. That state is awaited before the second
  // click turns it on again, and then the file is listed.
  await page.waitFor(`${byId('swarm-hud-seed-switch')}[aria-checked=false]`)
  await page.click(byId('swarm-hud-seed-switch'))
  await page.waitFor(byId('swarm-transfer-table'), 'small.gguf')
  await page.waitFor(byId('swarm-status-strip'), 'Idle')

  // Opens the details of the file. The button there changes its meaning with the state: Share,
  // then Pause while seeding, then Resume.
  await page.click(`${byId('swarm-transfer-table')} button`)
  await page.waitFor(byId('swarm-inspector-steer'), 'Share')
  await page.click(byId('swarm-inspector-steer'))
  await page.waitFor(byId('swarm-status-strip'), 'Seeding 1')
  await page.waitFor(byId('swarm-inspector-steer'), 'Pause')
  await page.click(byId('swarm-inspector-steer'))
  await page.waitFor(byId('swarm-status-strip'), 'Paused')
  await page.waitFor(byId('swarm-inspector-steer'), 'Resume')

  await page.press('Escape')
  await page.press('Escape')
  // The text was typed before the pane was opened and never sent.
  expect(await page.text(byId('app-input'))).toContain('Half a thought')
})
