/*
 * Runs the whole program against local peers for transcription, live voice and the chat model, and
 * works its window as a person would. The peers start before the program, because it learns their
 * addresses from its environment. Both tests share one app and one window, and their order
 * matters: the second expects the words dictated in the first to be still in the composer. What
 * the peers have recorded shows what the program really sent.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type Driver, driver, type LaunchedApp } from '#platform/shell/testing.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { say, startLiveVoicePeer, tone, turnEnds } from '#test/peers/live-voice.ts'
import { installTranscribePeer } from '#test/peers/transcribe.ts'
import { launchProgram } from './program.ts'

const byId = (testId: string) => `[data-testid="${testId}"]`

const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-voice-'))
const transcriber = installTranscribePeer(folder, { text: 'Hello there.' })
let service: Awaited<ReturnType<typeof startLiveVoicePeer>>
let model: ChatModelPeer
let app: LaunchedApp
/**
 * Goes to the second model answer as its `until` and is resolved only in `afterAll`, so during the
 * tests that answer has to be ended by the stop button.
 */
const hours = Promise.withResolvers<void>()
let page: Driver

beforeAll(async () => {
  const startsChat = { id: 'call-1', name: 'start_coding_chat', args: { prompt: 'Sweep the yard' } }
  service = await startLiveVoicePeer({
    apiKey: 'key',
    // The setup message alone brings the first tool call, so nobody has to speak. Messages with a
    // `toolResponse` get the spoken reply and the end of the turn; all others get nothing.
    answer: ({ setup, toolResponse }) => {
      if (setup) return [{ toolCall: { functionCalls: [startsChat] } }]
      return toolResponse ? [say('It is being swept.'), tone(), turnEnds] : []
    },
  })
  // Answers in the order of use: the first is for the sweeping chat, the second for the raking
  // chat.
  model = await startChatModelPeer({ answers: [['All is swept.'], ['Half is raked', { until: hours.promise }]] })
  // The model's URL loses a trailing `/v1` before it is handed over; one without that ending stays
  // as it is.
  app = await launchProgram({
    env: {
      VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, ''),
      VX_QUORLIX_TRANSCRIBE_DIR: folder,
      VANTREL_VOICE_ORIGIN: service.url,
      GEMINI_API_KEY: 'key',
    },
  })
  // The last folder is `nano`, the same model name that the transcriber is later expected to have
  // been asked for.
  const models = path.join(app.home, '.vantrel/models/cohere-transcribe-2/nano')
  await mkdir(models, { recursive: true })
  for (const file of ['config.json', 'tokenizer.json', 'model.safetensors'])
    await writeFile(path.join(models, file), '{}')
  const shown = (await app.firstWindow()).page
  page = driver(shown)
  await page.waitFor(byId('app-input'))
  // Computers that run tests have no microphone: this one hums.
  await shown.run(`navigator.mediaDevices.getUserMedia = async () => {
    const context = new AudioContext()
    const microphone = context.createMediaStreamDestination()
    const tone = new OscillatorNode(context)
    tone.connect(microphone)
    tone.start()
    return microphone.stream
  }`)
})
afterAll(async () => {
  // Releases what still waits on the promise before the app and its peers close. The folder goes
  // last, as the running app was given its path.
  hours.resolve()
  await app.close()
  await model.close()
  await service.close()
  rmSync(folder, { recursive: true })
})

test('what is dictated stands in the composer, unless it is thrown away', async () => {
  await page.click(byId('vx-composer-voice'))
  await page.waitFor(byId('composer-voice-partial'), 'Hello there.')
  await page.click(byId('composer-dictation-cancel-btn'))
  // The next click would fall into the dictation that is still ending if the button were not seen
  // released first.
  await page.waitFor(`${byId('vx-composer-voice')}[aria-pressed="false"]`)
  await page.click(byId('vx-composer-voice'))
  await page.waitFor(byId('composer-voice-partial'), 'Hello there.')
  // Pressing the same button again ends dictation and keeps the words, where the cancel button
  // above drops them. The exact match below would fail if the cancelled words had stayed, since
  // the text would then stand there twice.
  await page.click(byId('vx-composer-voice'))
  await page.waitFor(`${byId('vx-composer-voice')}[aria-pressed="false"]`)
  const { page: shown } = await app.firstWindow()
  // For a moment, the words stand there beside their preview.
  await expect
    .poll(() => shown.run(`document.querySelector('${byId('app-input')}').innerText.trim()`))
    .toBe('Hello there.')
  expect(transcriber.recordings().at(-1)).toMatchObject({ contentType: 'audio/pcm', model: 'nano' })
  // An oscillator swings between -1 and 1, so a peak above 0.1 shows that the hum was recorded and
  // not silence.
  expect(transcriber.recordings().at(-1)?.peak).toBeGreaterThan(0.1)
})

test('the assistant starts a chat, and hears how it has ended', async () => {
  await page.press('Control+,')
  await page.waitFor(byId('voice-begin'))
  // Sections above it may still grow, and would move it away from under the pointer.
  await (await app.firstWindow()).page.run(`document.querySelector('${byId('voice-begin')}').click()`)
  await page.waitFor(byId('app-voice-panel'), 'It is being swept.')
  // Collects the first text of each `clientContent` message and takes the latest. Messages without
  // one add nothing; before the first note the result is undefined, the expectation throws, and
  // `vi.waitFor` tries again.
  const lastNote = () =>
    service.received.flatMap(({ clientContent }) => clientContent?.turns[0]?.parts[0]?.text ?? []).at(-1)
  await vi.waitFor(() => expect(lastNote()).toContain('finished (finished). Reply summary: All is swept.'))
  // The hum from the replaced microphone must also reach the voice service, not just the
  // transcriber.
  await expect.poll(() => service.received.some(({ realtimeInput }) => realtimeInput?.audio)).toBe(true)
  await page.waitFor(byId('app-input'), 'Hello there.') // what was begun here is still here

  execFileSync('git', ['init', '--quiet', app.home])
  // The pattern `.*` hides every name that starts with a dot, `.vantrel` and `.gitignore` itself
  // included. The expected `files` list must match in length, so `yard.md` has to be the one
  // change reported.
  await writeFile(path.join(app.home, '.gitignore'), '.*')
  await writeFile(path.join(app.home, 'yard.md'), 'No leaves.')
  const asksForChanges = { id: 'call-2', name: 'inspect_local_workspace', args: { action: 'git_diff' } }
  service.tell({ toolCall: { functionCalls: [asksForChanges] } })
  await vi.waitFor(() => {
    // Responses to earlier calls stay in `received`, so the answer is picked by its id.
    const answers = service.received.flatMap(({ toolResponse }) => toolResponse?.functionResponses ?? [])
    expect(answers.find(({ id }) => id === 'call-2')?.response).toMatchObject({
      git: { files: [{ path: 'yard.md' }] },
      diff: expect.stringContaining('+No leaves.'),
    })
  })

  const another = { id: 'call-3', name: 'start_coding_chat', args: { prompt: 'Rake the leaves', openOnScreen: true } }
  service.tell({
    toolCall: { functionCalls: [another, { id: 'call-4', name: 'create_project', args: { name: 'Pond' } }] },
  })
  await page.waitFor(byId('app-voice-panel'), 'Create project: Pond') // without an account there is none
  await page.waitFor(byId('app-thread'), 'Half is raked')
  // The answer is held open after `Half is raked`, so the chat is surely still running when it is
  // stopped. The note then says `interrupted` and sums up the part that had arrived; the full stop
  // is not from the model's text.
  await page.click(byId('app-stop'))
  await vi.waitFor(() => expect(lastNote()).toContain('finished (interrupted). Reply summary: Half is raked.'))

  // It goes on in other places, and ends there.
  await page.click(byId('app-sidebar-swarm'))
  await page.waitFor(byId('app-swarm-client-pane')) // takes the focus when it comes, which closes menus
  await page.click(byId('app-header-menu'))
  await page.click(byId('app-voice-mini-end'))
  await page.click(byId('app-header-menu'))
  await page.click(byId('app-settings-back'))
  // Ending the voice session from the header menu must also show in the composer, where the button
  // is no longer pressed.
  await page.waitFor(`${byId('vx-composer-voice')}[aria-pressed="false"]`)
})
