/*
 * Plays a voice call from end to end in a real browser, with a fake WebSocket as the service, a
 * stubbed host bridge that answers with a token, and a microphone fixture. A small stage puts
 * plain buttons round the voice component, so a click goes in as a message and the text of one
 * button tells the state. Tests speak for the service through the open socket and read what it has
 * heard. Their steps build on one another, so they wait for the state or the socket to show the
 * last step before they take the next.
 */
import '../../ui/kit.css'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { component } from '#platform/page/index.ts'
import { show } from '#platform/page/stage.fixture.tsx'
import { type AppModel, initAppModel } from '../../app/model/app-model.ts'
import { SteerVoice, type VoiceWish } from '../../app/model/begin-voice.ts'
import { hostGlobals } from '../../host-bridge/host-globals.ts'
import { GeminiLiveVoiceSession, type VoiceSessionEvent } from '../live/gemini-live-voice-session.ts'
import { saveVoiceChoice } from '../live/voice-choice.ts'
import { hummingMicrophone } from '../microphone.fixture.ts'
import { encodePcm16 } from '../samples.ts'
import { LiveVoice } from './live-voice.tsx'

/** The service's end of the one conversation that is open. */
class Service {
  /**
   * The class stands in for the global WebSocket, so code that compares a socket's state with
   * WebSocket.OPEN reads this constant. Without it the comparison would be with undefined.
   */
  static readonly OPEN = 1
  /**
   * Replaced by each new connection. A test that needs the earlier socket after a change of voice
   * has to hold on to it first.
   */
  static current: Service
  readonly readyState = Service.OPEN
  /**
   * Parsed messages in the order they were sent, so the setup of a call is the first and the
   * newest is at(-1).
   */
  readonly heard: Record<string, Record<string, unknown>>[] = []
  onopen?: () => void
  onmessage?: (message: { data: string }) => void
  onclose?: (end: { code: number; reason: string }) => void
  readonly url: string
  constructor(url: string) {
    this.url = url
    Service.current = this
    // Opens in a later task, as a real socket does: whoever constructs it has no handler set yet
    // when the constructor runs.
    setTimeout(() => this.onopen?.())
  }
  send(json: string) {
    const message = JSON.parse(json)
    this.heard.push(message)
    // The setup is confirmed within the same send, which lets the call go on from connecting
    // without help from the test.
    if (message.setup) this.tell({ setupComplete: {} })
  }
  close(code = 1000) {
    this.onclose?.({ code, reason: '' })
  }
  tell(message: object) {
    this.onmessage?.({ data: JSON.stringify(message) })
  }
}

const said = (text: string) => ({ serverContent: { outputTranscription: { text } } })
const sound = (seconds: number) => {
  // The sample count follows the declared rate of 24000 a second: sound(2) makes 48,000 samples,
  // which is 2000 ms of playing time. The constant 0.2 keeps it from being silence.
  const data = encodePcm16(new Float32Array(24_000 * seconds).fill(0.2))
  return { serverContent: { modelTurn: { parts: [{ inlineData: { mimeType: 'audio/pcm;rate=24000', data } }] } } }
}
const turnEnds = { serverContent: { turnComplete: true } }

const token = {
  ok: true,
  transport: 'gemini_direct',
  authToken: 'a/b',
  serviceOrigin: 'https://voice.test',
  model: 'gemini-4-live',
}
let minted: object
beforeEach(() => {
  // A test may put another answer here, so the good token has to be restored before the next one.
  minted = token
  vi.stubGlobal('WebSocket', Service)
  // The answer is read when the bridge is called, not when it is set up, and is spread last: an
  // answer with ok: false overrides the ok: true before it.
  hostGlobals.__vxIdeBridge = { platform: 'desktop', invokeIde: async () => ({ ok: true, ...minted }) }
  onTestFinished(() => void vi.unstubAllGlobals())
})

const Stage = component<{ props: {}; model: AppModel; messages: { Steered: { wish: VoiceWish } }; events: {} }>(
  'Stage',
  {
    init: () => initAppModel({ narrow: () => false } as never),
    update: { Steered: (model, { wish }) => [model, SteerVoice({ wish })] },
    // The error goes before the note and the note before the state. While a call connects the
    // button reads the note, so the text "listening" also proves that the connection stands.
    view: ({ model, send }) => (
      <LiveVoice model={model}>
        {(voice) => (
          <>
            <button type="button" data-testid="talk" onClick={voice.onToggledDictation}>
              {voice.voiceError ?? voice.voiceNote ?? voice.voiceState}
            </button>
            <button type="button" data-testid="stop" onClick={voice.onStoppedVoice}>
              Stop
            </button>
            {(['mute', 'change'] as const).map((wish) => (
              <button key={wish} type="button" data-testid={wish} onClick={() => send({ _tag: 'Steered', wish })}>
                {wish}
              </button>
            ))}
            {voice.voiceNeedsKey && <i data-testid="settings" />}
          </>
        )}
      </LiveVoice>
    ),
  },
)
const talk = page.getByTestId('talk')
const shown = () => expect.poll(() => talk.element().textContent)

test('what is cut short stays silent until the next answer', async () => {
  const microphone = hummingMicrophone()
  show(Stage, {})
  await userEvent.click(talk)
  await shown().toBe('listening')
  const service = Service.current
  // The slash in the token must be escaped: 'a/b' arrives as a%2Fb. The https origin has become
  // wss.
  expect(service.url).toMatch(/^wss:\/\/voice\.test\/ws\/.*\?access_token=a%2Fb$/)
  await vi.waitFor(() => expect(service.heard.some(({ realtimeInput }) => realtimeInput?.audio)).toBe(true))

  service.tell(said('Once upon a time'))
  // Thirty seconds of sound arrive at once but take that long to play, so the answer is still
  // being spoken when Stop is clicked.
  service.tell(sound(30))
  await shown().toBe('speaking')
  await userEvent.click(page.getByTestId('stop'))
  await shown().toBe('listening')
  // Still the answer that was cut short. Its text and sound are dropped until the turn is
  // complete, so the log goes straight from "Once upon a time" to "Yes?".
  service.tell(said(' there was'))
  service.tell(sound(30))
  service.tell(turnEnds)
  service.tell(said('Yes?'))
  await expect.poll(() => page.getByRole('log').element().textContent).toBe('Once upon a timeYes?')
  expect(talk.element().textContent).toBe('listening')

  // All of an answer has come, and is still played: what the assistant says next is another one.
  service.tell(sound(30))
  service.tell(turnEnds)
  await shown().toBe('speaking')
  await userEvent.click(page.getByTestId('stop'))
  await shown().toBe('listening')
  service.tell(said('The tests are green.'))
  service.tell(sound(30))
  await shown().toBe('speaking')
  expect(page.getByRole('log').element().textContent).toBe('Once upon a timeYes?The tests are green.')

  await userEvent.click(talk)
  await shown().toBe('off')
  await vi.waitFor(() => expect(microphone.isOn()).toBe(false))
})

test('another voice goes on with the conversation, and hears as little as the one before', async () => {
  hummingMicrophone()
  show(Stage, {})
  await userEvent.click(talk)
  await shown().toBe('listening')
  const first = Service.current
  first.tell(said('Once upon a time'))
  await userEvent.click(page.getByTestId('mute'))
  await userEvent.click(page.getByTestId('change'))
  // Nothing new was chosen, so the wish to change must not open a second socket.
  expect(Service.current).toBe(first) // it is the same voice

  saveVoiceChoice({ voiceName: 'Kore', thinkingLevel: 'LOW' })
  onTestFinished(() => localStorage.clear())
  await userEvent.click(page.getByTestId('change'))
  await vi.waitFor(() => expect(JSON.stringify(Service.current.heard[0])).toContain('"voiceName":"Kore"'))
  await shown().toBe('Muted')
  expect(page.getByRole('log').element().textContent).toBe('Once upon a time')
  // That something is not sent can't be polled for, so the microphone gets 300 ms in which a sound
  // could have slipped through.
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(Service.current.heard.some(({ realtimeInput }) => realtimeInput?.audio)).toBe(false)
})

test('who wants it gets the sound of each turn', async () => {
  hummingMicrophone()
  const events: VoiceSessionEvent[] = []
  const config = { voiceName: 'Kore', thinkingLevel: 'LOW', systemInstruction: '' } as const
  // The session is used here without the component. It reports the turn's sound while it handles
  // the end of the turn, which is why the events can be searched right after the tell.
  const session = new GeminiLiveVoiceSession(config, (event) => events.push(event), { keepsSound: true })
  onTestFinished(() => session.disconnect())
  await vi.waitFor(() => expect(Service.current.heard.some(({ realtimeInput }) => realtimeInput?.audio)).toBe(true))
  Service.current.tell(sound(2))
  Service.current.tell(turnEnds)
  const turn = events.find((event) => event.kind === 'turn_sound')?.sound.encode()
  expect(turn?.assistantAudio?.durationMs).toBe(2000)
  expect(turn?.userAudio?.durationMs).toBeGreaterThanOrEqual(100)
})

test('who has no microphone writes', async () => {
  // A refused microphone doesn't end the call: the panel then offers a field to write in, and the
  // text goes to the service as realtime input.
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(new Error('Not found'))
  onTestFinished(() => void vi.restoreAllMocks())
  show(Stage, {})
  await userEvent.click(talk)
  await userEvent.fill(page.getByTestId('app-voice-prompt-input'), 'Hello')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => Service.current.heard.at(-1)).toEqual({ realtimeInput: { text: 'Hello' } })
})

test('a call says when the microphone is gone', async () => {
  const microphone = hummingMicrophone()
  show(Stage, {})
  await userEvent.click(talk)
  await vi.waitFor(() => expect(Service.current.heard.some(({ realtimeInput }) => realtimeInput?.audio)).toBe(true))
  microphone.unplug()
  await expect.poll(() => document.body.textContent).toContain('Mic unavailable (disconnected)')
})

test.each([
  ['without a key, the settings are near', { ok: false, error: 'No key.', configured: false }, 'No key.', 1],
  ['a service that fails says why', { ok: false, error: 'HTTP 500', configured: true }, 'HTTP 500', 0],
])('%s', async (_, answer, error, ways) => {
  // Set before the click, since the call asks for its token when it begins.
  minted = answer
  show(Stage, {})
  await userEvent.click(talk)
  await shown().toBe(error)
  expect(page.getByTestId('settings').elements()).toHaveLength(ways)
  await userEvent.click(page.getByTestId('stop')) // it was read
  await shown().toBe('off')
})

test('a call that ends while the browser still asks for the microphone leaves none on', async () => {
  const microphone = hummingMicrophone()
  const allowed = Promise.withResolvers<void>()
  const open = navigator.mediaDevices.getUserMedia
  // Holds back the browser's permission until the test resolves it, so that the call can be ended
  // in between.
  const asked = vi.fn(async (wanted?: MediaStreamConstraints) => {
    await allowed.promise
    return open(wanted)
  })
  navigator.mediaDevices.getUserMedia = asked
  show(Stage, {})
  await userEvent.click(talk)
  await vi.waitFor(() => expect(asked).toHaveBeenCalled())
  await userEvent.click(talk)
  await shown().toBe('off')
  allowed.resolve()
  // Waits until the microphone has really been opened. Checked sooner, isOn() would be false
  // merely because nothing had happened yet.
  await expect.poll(() => microphone.wasOpened()).toBe(true)
  expect(microphone.isOn()).toBe(false)
})
