/*
 * Sends three messages to one conversation, the first before a model file exists and two after it
 * is written, and prints the events of each for reading. The file is added while the app runs.
 */
import path from 'node:path'
import { expect, test } from 'vitest'
import { launchApp } from '#platform/shell/testing.ts'
import { writeModelFile } from '#test/peers/model-file.ts'

const script = path.join(path.dirname(import.meta.dirname), 'main/host/entry/main.ts')
/**
 * Listens before posting, stamps each event with milliseconds since the start and resolves at
 * `ended`. The text lands between single quotes, so it must not contain one.
 */
const ask = (text: string) => `new Promise((resolve) => {
    const heard = []
    const t0 = performance.now()
    VantrelDesktop.agent.onEvent((event) => { heard.push({ at: Math.round(performance.now()-t0), ...event }); if (event.kind === 'ended') resolve(heard) })
    VantrelDesktop.agent.postMessage({ method: 'submit', conversationId: 'one', text: '${text}' })
  })`

test('nothing, then a model', async () => {
  const app = await launchApp({ script })
  const { page } = await app.firstWindow()
  console.log(JSON.stringify(await page.run(ask('Hi')), null, 1))
  await writeModelFile(path.join(app.home, '.vantrel/models/qwen4-35b-a3b'))
  console.log(JSON.stringify(await page.run(ask('Hi again')), null, 1))
  console.log(JSON.stringify(await page.run(ask('And once more')), null, 1))
  await app.close()
})
