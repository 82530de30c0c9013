/*
 * Runs the program against a model file in its home folder, with the chat driven through the
 * page's own agent interface instead of the screen. The first test uses one shared program and
 * goes from no model file, to a file and a starting server, to that server being killed in
 * mid-answer. The second starts its own program twice on one home folder, signs in during the
 * first run and checks in the second that the local model is still the chosen one. Prompts are
 * submitted by posting messages, and results are read from the events that follow.
 */
import { existsSync, readFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { LaunchedApp } from '#platform/shell/testing.ts'
import type { ShellPage } from '#platform/shell/types.ts'
import { startCloudPeer } from '#test/peers/cloud.ts'
import { writeModelFile } from '#test/peers/model-file.ts'
import { holdUsualPort } from '#test/peers/usual-port.ts'
import { launchProgram, startProgram } from './program.ts'

/**
 * Held from before the launch until after the program has closed, so the whole run takes place
 * with that port held.
 */
let usualPort: Awaited<ReturnType<typeof holdUsualPort>>
let app: LaunchedApp
let page: ShellPage
beforeAll(async () => {
  usualPort = await holdUsualPort()
  app = await launchProgram()
  page = (await app.firstWindow()).page
})
afterAll(async () => {
  await app.close()
  usualPort.close()
})

/**
 * 2000 short sentences make the answer long, so that it is still being written when the server is
 * killed after the first piece.
 */
const answer = `Hello.${Array.from({ length: 2000 }, (_, day) => ` Day ${day}: I walked on.`).join('')}`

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
/**
 * Passed to hear as its action, so the listener is in place before the prompt is sent and no early
 * event is missed.
 */
const submit = `VantrelDesktop.agent.postMessage({ method: 'submit', conversationId: 'one', text: 'Begin' })`

test('a model file is all that an answer needs, and its server may die', async () => {
  const vantrel = path.join(app.home, '.vantrel')
  const folder = path.join(vantrel, 'models/qwen4-35b-a3b')
  // Nothing has been written into the folder yet, so the turn must end with an error that names
  // the folder where the model belongs.
  const withoutModel = await hear('ended', submit)
  expect(withoutModel.at(-1)).toMatchObject({ ending: 'error', text: expect.stringContaining(`into ${folder}`) })

  await writeModelFile(folder, { answer })
  // Resolves with the first piece of the reply, which leaves the turn running for the kill below.
  const start = await hear('reply', submit)
  expect(start.map(({ phase }) => phase)).toEqual(expect.arrayContaining(['Starting test-model…', 'Reading prompt']))

  // The pid file tells which process serves the model. SIGKILL gives it no chance to finish the
  // answer or tidy up.
  process.kill(Number(readFileSync(path.join(vantrel, 'run/qwen4-serve.pid'), 'utf8')), 'SIGKILL')
  // This listener is added after the kill and sends nothing. The pieces in start do not count, so
  // the replies heard from here must hold the whole answer by themselves.
  const rest = await hear('ended')
  expect(rest.at(-1)).toMatchObject({ ending: 'finished' })
  expect(rest.map(({ kind, text }) => (kind === 'reply' ? text : '')).join('')).toContain(answer)
})

test('whoever signs in keeps their model, whose server waits for the first prompt when it is to', async () => {
  const home = await mkdtemp(path.join(tmpdir(), 'vantrel-local-'))
  const cloud = await startCloudPeer()
  await writeModelFile(path.join(home, '.vantrel/models/qwen4-35b-a3b'))
  // Both runs get the same home folder, which is how the sign-in and the preference of the first
  // reach the second.
  const start = () => startProgram(home, { VANTREL_API_ORIGIN: cloud.origin, VX_CLOUD_ORIGIN: cloud.origin })
  let program = await start()
  // Reads the variable when the test finishes, so it quits whichever run is the latest. The folder
  // goes last, after its user has quit.
  onTestFinished(async () => {
    await program.quit()
    await cloud.close()
    await rm(home, { recursive: true, maxRetries: 5 })
  })
  await program.run(`VantrelDesktop.ide.invoke('ideSetPrefs', { localModelPrewarm: false })`)
  // The answer is matched by its id. Reusing 'one' works because the calls are awaited one after
  // the other.
  const sendAndWait = (message: object) =>
    program.run(`new Promise((resolve) => {
      VantrelDesktop.agent.onRpc(({ id, result }) => id === 'one' && resolve(result))
      VantrelDesktop.agent.postMessage({ id: 'one', ...${JSON.stringify(message)} })
    })`)
  await sendAndWait({ method: 'authMagicStart', email: 'ada@example.org' })
  await sendAndWait({ method: 'authMagicVerify', code: '123456' })
  await program.quit()

  program = await start()
  const shown = () => program.run(`document.querySelector('[data-testid="app-model-trigger"]')?.textContent`)
  await expect.poll(shown).toMatch(/Agent Tavik/)
  await program.run(`VantrelDesktop.agent.postMessage({ method: 'prewarmInference' })`)
  // That no server starts can't be polled for, so the test gives the prewarming three seconds in
  // which a pid file could appear.
  await program.run('new Promise((resolve) => setTimeout(resolve, 3000))')
  expect(existsSync(path.join(home, '.vantrel/run/qwen4-serve.pid'))).toBe(false)
  const answer = await program.run(`new Promise((resolve) => {
    VantrelDesktop.agent.onEvent((event) => event.kind === 'ended' && resolve(event))
    VantrelDesktop.agent.postMessage({ method: 'submit', conversationId: 'one', text: 'Write a poem.' })
  })`)
  expect(answer).toMatchObject({ ending: 'finished' })
  expect(await shown()).toContain('Agent Tavik')
  // The finished answer must have come from this computer, although a cloud that could be asked is
  // signed in to.
  expect(cloud.routes()).not.toContain('POST /api/v1/inference')
})
