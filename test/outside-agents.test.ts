import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp, launchApp } from '#platform/shell/testing.ts'
import { makeAcpPeer } from '#test/peers/acp-agent.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'

const script = path.join(path.dirname(import.meta.dirname), 'main/program/entry/main.ts')
const byId = (testId: string) => `[data-testid="${testId}"]`
const section = byId('app-settings-antigravity-delegate')
const program = `${section} [aria-label="Path of Antigravity's program"]`

let folder: string
let agent: ReturnType<typeof makeAcpPeer>
let model: ChatModelPeer
let app: LaunchedApp
let page: Driver
beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'vantrel-agents-'))
  const buckets = [{ name: 'Week', window: 'weekly', remaining_fraction: 0.4 }]
  agent = makeAcpPeer(folder, { usage: { status: 'SUCCESS', groups: [{ name: 'All', buckets }] } })
  const prompt = 'think Which files?\nrun make clean\nedit notes.txt\nAll is tidy.'
  const call = { call: 'external_agents_delegate_antigravity', input: { description: 'Tidy up', prompt } }
  model = await startChatModelPeer({ answers: [[call], ['It is tidy.']], routes: { 'POST /v1/prefix/prewarm': {} } })
  app = await launchApp({ script, env: { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
  const window = await app.firstWindow()
  await window.page.run('document.title') // however long the first page takes
  page = driver(window.page)
})
afterAll(async () => {
  await app.close()
  await model.close()
  rmSync(folder, { recursive: true })
})

test('a person switches another agent on, and sees and decides what it does for theirs', async () => {
  await page.click(byId('app-account-menu-trigger'))
  await page.click(byId('account-menu-item-settings'))
  await page.waitFor(byId('app-settings'), 'Runs at') // until all is known, things still move
  await page.click(`${section} button`)
  await page.waitFor(`${section} [aria-expanded="true"]`)
  await page.click(`${section} [aria-label="Hand tasks to it (Antigravity)"]`)
  await page.waitFor(section, 'Not installed')
  await page.click(program)
  await page.waitFor(`${program}:focus`)
  await page.type(agent.program)
  await page.press('Enter')
  await page.waitFor(section, 'Ready')
  await page.waitFor(section, '40 % left')

  writeFileSync(path.join(app.home, 'notes.txt'), 'first\n')
  await page.click(byId('app-settings-close'))
  await page.click(byId('app-input'))
  await page.type('Tidy up')
  await page.press('Enter')
  await page.waitFor(byId('app-pending-questions'), 'delegate_antigravity')
  await page.click(byId('permission-once'))
  await page.waitFor(byId('app-pending-questions'), 'make clean')
  await page.click(byId('permission-once'))
  await page.waitFor(byId('app-thread'), 'It is tidy.')
  expect(readFileSync(path.join(app.home, 'notes.txt'), 'utf8')).toBe('first\nedited\n')
  expect(model.requests[1]!.body.messages.at(-1).content).toContain('All is tidy.')
})
