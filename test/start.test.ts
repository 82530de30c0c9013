import { execFile } from 'node:child_process'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { driver, type LaunchedApp, launchApp } from '#platform/shell/testing.ts'

const script = path.resolve(import.meta.dirname, '../main/host/entry/main.ts')

let app: LaunchedApp
beforeAll(async () => {
  app = await launchApp({ script })
})
afterAll(() => app.close())

test('the program opens its window with the first page', async () => {
  const { page } = await app.firstWindow()
  await driver(page).waitFor('h1', 'Vantrel')
  expect(page.url).toBe('vantrel://app/index.html')
})

test('a page cannot leave the folder of the pages', async () => {
  const { page } = await app.firstWindow()
  const status = (address: string) => page.run<number>(`fetch(${JSON.stringify(address)}).then(({ status }) => status)`)
  expect(await status('/icon.svg')).toBe(404)
  expect(await status('/%2e%2e%2fbridge.js')).toBe(404)
})

test('a second start hands over to the first and ends', async () => {
  const heard = new Promise<string[]>((resolve) => app.app.on('second-instance', resolve))
  const code = await new Promise((resolve) =>
    execFile(process.execPath, [script, 'vantrel://chat/1']).on('exit', resolve),
  )
  expect(code).toBe(0)
  expect(await heard).toContain('vantrel://chat/1')
})
