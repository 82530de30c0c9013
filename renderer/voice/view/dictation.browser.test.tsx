/*
 * Runs the dictation in a real browser, with a tone for a microphone and a made-up host behind the
 * bridge. `openHost` records what the page asks, answers it, and can send events of its own; text
 * for the composer lands in `told`. `Stage` turns the dictation's view into the words of one
 * button, which the tests click and read. Most of them then check the calls to the host and
 * whether the microphone was let go.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { component } from '#platform/page/index.ts'
import { show } from '#platform/page/stage.fixture.tsx'
import { base64Decode } from '#shared/text/base64.ts'
import { hostGlobals } from '../../host-bridge/host-globals.ts'
import { registerComposerBridge } from '../../session/composer-bridge.ts'
import { hummingMicrophone } from '../microphone.fixture.ts'
import { Dictation } from './dictation.tsx'

/**
 * Its id is also what the download test expects to be asked for.
 */
const models = [{ id: 'cohere-transcribe-2-nano', installed: true }]

/** The main process, as the page hears it. */
function openHost({
  start = async (): Promise<object> => ({ ok: true, sessionId: 'one' }),
  chunk = (): { ok: boolean; error?: string } => ({ ok: true }),
  stop = { ok: true, text: ' Hello there. ' } as { ok: boolean; text: string; error?: string },
} = {}) {
  const asked: { method: string; said: Readonly<Record<string, unknown>> }[] = []
  const told: string[] = []
  // Does nothing until the page subscribes; an event told before that is lost.
  let listener = (_event: unknown) => {}
  hostGlobals.__vxIdeBridge = {
    platform: 'desktop',
    async invokeIde(method, said = {}) {
      asked.push({ method, said })
      // The test's answer is spread last, so `{ sessionId }` alone counts as a success while `ok:
      // false` overrides it.
      if (method === 'dictationStart') return { ok: true, ...(await start()) }
      if (method === 'dictationChunk') return chunk()
      if (method === 'dictationStop') return stop
      // Everything else gets the status, downloads and cancellations included. Without
      // `binaryReady` the component would hand out null and there would be no button to click.
      return { ok: true, status: { binaryReady: true, models, config: {} } }
    },
    onIdeEvent: (heard) => {
      listener = heard
      return () => {}
    },
  }
  onTestFinished(
    registerComposerBridge({
      // Stands in for the composer, so `told` shows what would have been written there.
      onPrefill: (text) => void told.push(text),
      onAttachments() {},
      onFiles() {},
      onReturnedDraft() {},
    }),
  )
  return {
    told,
    asked: (method: string) => asked.filter((call) => call.method === method).map(({ said }) => said),
    tell: (event: object) => listener({ kind: 'dictation_event', event }),
  }
}

const Stage = component<{ props: {}; model: {}; messages: {}; events: {} }>('Stage', {
  init: () => ({}),
  update: {},
  // Four parts are joined by spaces and empty ones leave their gap: no note and no error make
  // “dictating   Hello” with three spaces, and an error without a note follows “error” after two.
  view: () => (
    <Dictation inCall={false}>
      {(dictation) =>
        dictation && (
          <>
            <button type="button" onClick={dictation.onToggledDictation}>
              {[dictation.voiceState, dictation.voiceNote, dictation.voiceError, dictation.voicePartial]
                .join(' ')
                .trim()}
            </button>
            <button type="button" data-testid="cancel" onClick={dictation.onCancelledDictation}>
              Cancel
            </button>
          </>
        )
      }
    </Dictation>
  ),
})
const button = page.getByRole('button').first()
const shown = () => expect.poll(() => button.element().textContent?.trim())

test('what is said stands in the composer', async () => {
  const microphone = hummingMicrophone()
  const host = openHost()
  show(Stage, {})
  await userEvent.click(button)
  await shown().toBe('dictating')
  // Waits for a second chunk, because that is the one looked at below.
  await vi.waitFor(() => expect(host.asked('dictationChunk').length).toBeGreaterThan(1))
  const { pcmBase64, ...chunk } = host.asked('dictationChunk')[1]!
  expect(chunk).toEqual({ sessionId: 'one', requestPartial: true })
  // Four bytes make one sample here, unlike the 16-bit sound elsewhere.
  const samples = new Float32Array(base64Decode(String(pcmBase64)).buffer)
  expect(samples).toHaveLength(4000) // a quarter of a second
  // Silence would have the right length as well; only a peak shows that the tone came through.
  expect(Math.max(...samples)).toBeGreaterThan(0.1)

  host.tell({ kind: 'partial', sessionId: 'one', text: 'Hello' })
  await shown().toBe('dictating   Hello')
  await userEvent.click(button)
  await vi.waitFor(() => expect(host.told).toEqual([' Hello there. ']))
  await shown().toBe('off')
  expect(microphone.isOn()).toBe(false)
  // A regular end must not also cancel the session, or its text could be thrown away.
  expect(host.asked('dictationCancel')).toEqual([])
})

test('the last words are written, too, when the page was busy meanwhile', async () => {
  hummingMicrophone()
  const host = openHost()
  show(Stage, {})
  await userEvent.click(button)
  await vi.waitFor(() => expect(host.asked('dictationChunk').length).toBeGreaterThan(1))
  const before = host.asked('dictationChunk').length
  const busyUntil = performance.now() + 1000
  // Blocks the page's thread for a second, while the sound goes on in its own and piles up.
  while (performance.now() < busyUntil);
  ;(button.element() as HTMLElement).click()
  await shown().toBe('off')
  const last = host.asked('dictationChunk').slice(before)
  const bytes = last.reduce((sum, { pcmBase64 }) => sum + base64Decode(String(pcmBase64)).length, 0)
  // Divided by the four bytes of a sample. Only chunks sent after the pause count, so this is the
  // sound that had piled up.
  expect(bytes / 4).toBeGreaterThan(8000) // half a second
})

test.each([
  ['a dictation can be thrown away', (_) => page.getByTestId('cancel').click(), []],
  [
    'a host that ends it by itself is believed',
    async ({ tell }) => tell({ kind: 'final', text: 'Enough.' }),
    ['Enough.'],
  ],
] satisfies [string, (host: ReturnType<typeof openHost>) => Promise<void>, string[]][])('%s', async (_, end, told) => {
  const microphone = hummingMicrophone()
  const host = openHost()
  show(Stage, {})
  await userEvent.click(button)
  await shown().toBe('dictating')
  await end(host)
  await shown().toBe('off')
  // Both ways out leave the session without `dictationStop`, so it has to be cancelled, and just
  // once.
  await vi.waitFor(() => expect(host.asked('dictationCancel')).toEqual([{ sessionId: 'one' }]))
  expect(host.asked('dictationStop')).toEqual([])
  expect([microphone.isOn(), host.told]).toEqual([false, told])
})

test('a window says so when another one dictates in its place', async () => {
  const microphone = hummingMicrophone()
  // The host refuses the chunk, not the start: the dictation was under way when its session was
  // taken over. The page shows its own sentence instead of the host's.
  openHost({ chunk: () => ({ ok: false, error: 'No matching active dictation session' }) })
  show(Stage, {})
  await userEvent.click(button)
  await shown().toBe('error  Another window dictates now.')
  expect(microphone.isOn()).toBe(false)
})

test('what was understood so far stays when the last step fails', async () => {
  hummingMicrophone()
  // A failed stop can still carry text; both the text and the error have to reach the person.
  const host = openHost({ stop: { ok: false, text: 'Hello', error: 'It took too long.' } })
  show(Stage, {})
  await userEvent.click(button)
  await shown().toBe('dictating')
  await userEvent.click(button)
  await shown().toBe('error  It took too long.')
  expect(host.told).toEqual(['Hello'])
})

test('without a microphone it ends, and what was said is still written', async () => {
  const microphone = hummingMicrophone()
  const host = openHost()
  show(Stage, {})
  await userEvent.click(button)
  await shown().toBe('dictating')
  // Ends the tracks as a pulled plug does. This counts as a regular stop, so the text is still
  // asked for.
  microphone.unplug()
  await vi.waitFor(() => expect(host.told).toEqual([' Hello there. ']))
  await shown().toBe('off')
})

test('a browser without audio worklets hears, too', async () => {
  hummingMicrophone()
  // Makes loading the worklet fail, so the sound has to come by another way and in the same
  // format.
  vi.spyOn(AudioWorklet.prototype, 'addModule').mockRejectedValue(new Error('It has none.'))
  const host = openHost()
  show(Stage, {})
  await userEvent.click(button)
  await vi.waitFor(() => expect(host.asked('dictationChunk').length).toBeGreaterThan(1))
  const samples = new Float32Array(base64Decode(String(host.asked('dictationChunk')[1]!.pcmBase64)).buffer)
  expect(Math.max(...samples)).toBeGreaterThan(0.1)
})

test('a start that is stopped at once leaves no microphone on', async () => {
  const microphone = hummingMicrophone()
  // Keeps the start unanswered, so that the second click falls into the time before there is a
  // session.
  const ready = Promise.withResolvers<object>()
  const host = openHost({ start: () => ready.promise })
  show(Stage, {})
  await userEvent.click(button)
  await shown().toBe('dictating Starting local dictation…')
  await userEvent.click(button)
  await shown().toBe('off')
  ready.resolve({ sessionId: 'late' })
  // The session comes into being after nobody wants it any more; it must still be cancelled, by
  // the id that came late.
  await vi.waitFor(() => expect(host.asked('dictationCancel')).toEqual([{ sessionId: 'late' }]))
  expect(microphone.isOn()).toBe(false)
  expect(host.told).toEqual([])
})

test('a model that is missing is fetched first, and a failure is told', async () => {
  // One answer for each start: the first leads to a download, the second to an error.
  const answers: object[] = [
    { ok: false, error: 'It is missing.', needsDownload: true },
    { ok: false, error: 'The program is broken.' },
  ]
  const host = openHost({ start: async () => answers.shift()! })
  show(Stage, {})
  await userEvent.click(button)
  await vi.waitFor(() => expect(host.asked('dictationDownloadModel')).toEqual([{ modelId: models[0]!.id }]))
  // The download ends at rest. It doesn't begin to dictate by itself, so the person clicks again.
  await shown().toBe('off')
  await userEvent.click(button)
  await shown().toBe('error  The program is broken.')
})
