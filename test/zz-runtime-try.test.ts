/*
 * Starts the program with a chat model peer, submits one message and prints what comes back, along
 * with the editor state and the log. It is for watching, as nothing is compared with an expected
 * value.
 */
import path from 'node:path'
import { readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { test } from 'vitest'
import { driver, launchApp } from '#platform/shell/testing.ts'
import { startChatModelPeer } from '#test/peers/chat-model.ts'

const script = path.join(path.dirname(import.meta.dirname), 'main/host/entry/main.ts')
test('try', async () => {
  const model = await startChatModelPeer({ answers: [['Hello ', 'there.']], aside: () => ['Title'] })
  const app = await launchApp({ script, env: { VX_DEBUG_ERRORS: '1', VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
  const page = (await app.firstWindow()).page
  try {
  await driver(page).waitFor('body')
  console.log(page.url, await page.run('typeof VantrelDesktop'))
  // Both kinds of reply go into one array on `window`, because later `run` calls can read globals
  // but not the variables of this one.
  await page.run(`(() => {
    window.events = []
    VantrelDesktop.agent.onAck((ack) => events.push(ack))
    VantrelDesktop.agent.onEvent((event) => events.push(event))
    VantrelDesktop.agent.postMessage({ method: 'submit', id: '1', conversationId: 'one', text: 'Hi' })
  })()`)
  // Prints three times, a second apart. The array is never emptied, so each print repeats the
  // earlier entries.
  for (let i = 0; i < 3; i++) { await sleep(1000); console.log(await page.run('JSON.stringify(events)')); }
  console.log(JSON.stringify(await page.run('VantrelDesktop.ide.invoke("ideGetState")')).slice(0, 3000))
  } finally {
  const { getDesktopLogger } = await import('/work/main/main/host/base/logger.ts'); console.log(getDesktopLogger().getLogFilePath(), getDesktopLogger().getRecentEntries())
  // Runs even when a step above has thrown, and times how long the app takes to close.
  console.time('close'); console.log(await app.close()); console.timeEnd('close')
  await model.close()
  }
}, 40000)
