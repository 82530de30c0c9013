import { readFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type LaunchedApp, launchApp } from '#platform/shell/testing.ts'
import type { ShellPage } from '#platform/shell/types.ts'
import { writeModelFile } from '#test/peers/model-file.ts'
import { holdUsualPort } from '#test/peers/usual-port.ts'

const script = path.join(path.dirname(import.meta.dirname), 'main/program/entry/main.ts')

let usualPort: Awaited<ReturnType<typeof holdUsualPort>>
let app: LaunchedApp
let page: ShellPage
beforeAll(async () => {
  usualPort = await holdUsualPort()
  app = await launchApp({ script })
  page = (await app.firstWindow()).page
})
afterAll(async () => {
  await app.close()
  usualPort.close()
})

const answer = `Hello.${' And so on.'.repeat(2000)}`

interface Heard {
  kind: string
  text?: string
  phase?: string
}

/** Does something in the page and gives what the page hears from then on, up to an event of the given kind. */
const hear = (until: string, action = '') =>
  page.run<Heard[]>(`new Promise((resolve) => {
    const heard = []
    VantrelDesktop.agent.onEvent((event) => {
      heard.push(event)
      if (event.kind === '${until}') resolve(heard)
    })
    ${action}
  })`)
const submit = `VantrelDesktop.agent.postMessage({ method: 'submit', conversationId: 'one', text: 'Begin' })`

test('a model file is all that an answer needs, and its server may die', async () => {
  const vantrel = path.join(app.home, '.vantrel')
  const folder = path.join(vantrel, 'models/qwen4-35b-a3b')
  const withoutModel = await hear('ended', submit)
  expect(withoutModel.at(-1)).toMatchObject({ ending: 'error', text: expect.stringContaining(`into ${folder}`) })

  await writeModelFile(folder, { answer })
  const start = await hear('reply', submit)
  expect(start.map(({ phase }) => phase)).toEqual(expect.arrayContaining(['Starting Qwen4 35B-A3B…', 'Reading prompt']))

  process.kill(Number(readFileSync(path.join(vantrel, 'run/qwen4-serve.pid'), 'utf8')), 'SIGKILL')
  const rest = await hear('ended')
  expect(rest.at(-1)).toMatchObject({ ending: 'finished' })
  expect(rest.map(({ kind, text }) => (kind === 'reply' ? text : '')).join('')).toContain(answer)
})
