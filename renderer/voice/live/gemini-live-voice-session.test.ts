/*
 * Runs the voice session against a local peer that plays the service, over both transports. A
 * faked desktop bridge hands out tokens minted by that peer, and each test waits for session
 * events or looks at what the peer received. The last test has no bridge and replaces the
 * WebSocket class, so that only the address is observed. Bridge, stubs and key are global, so each
 * test that sets them also undoes them.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { type LiveVoiceOptions, say, startLiveVoicePeer } from '#test/peers/live-voice.ts'
import { hostGlobals } from '../../host-bridge/host-globals.ts'
import { GeminiLiveVoiceSession, type VoiceSessionEvent } from './gemini-live-voice-session.ts'
import type { GeminiLiveVoiceConfig } from './protocol.ts'
import { keepWebKey } from './web-key.ts'

const config = { voiceName: 'Kore', thinkingLevel: 'LOW', systemInstruction: 'Be kind.' } as const

/**
 * Creating the session is enough to start it. Events are collected from the start, so next also
 * finds one that came before it was called. It returns the first of its kind, so it can't be used
 * to wait for a second.
 */
function begin(more: Partial<GeminiLiveVoiceConfig> = {}) {
  const events: VoiceSessionEvent[] = []
  const session = new GeminiLiveVoiceSession({ ...config, ...more }, (event) => events.push(event))
  onTestFinished(() => session.disconnect())
  const next = <Kind extends VoiceSessionEvent['kind']>(kind: Kind) =>
    vi.waitFor(() => {
      const found = events.find((event) => event.kind === kind)
      // The events so far are the failure message, which shows where a session got stuck.
      expect(found, JSON.stringify(events)).toBeDefined()
      return found as Extract<VoiceSessionEvent, { kind: Kind }>
    })
  return { session, next }
}

/** A desktop host that has the key. */
async function openService(options: Partial<LiveVoiceOptions>, place: object) {
  const service = await startLiveVoicePeer({ apiKey: 'key', ...options })
  hostGlobals.__vxIdeBridge = {
    platform: 'desktop',
    // Whatever is asked, the answer is a new token, good for one use. The spread of place comes
    // last, so a test can override the transport or the origin.
    async invokeIde() {
      const inAnHour = new Date(Date.now() + 3_600_000).toISOString()
      const response = await fetch(`${service.url}/v1beta/auth_tokens`, {
        method: 'POST',
        headers: { 'x-goog-api-key': 'key' },
        body: JSON.stringify({ uses: 1, newSessionExpireTime: new Date().toISOString(), expireTime: inAnHour }),
      })
      const { name } = (await response.json()) as { name: string }
      return { ok: true, authToken: name, serviceOrigin: service.url, model: 'some-model', ...place }
    },
  }
  onTestFinished(async () => {
    hostGlobals.__vxIdeBridge = undefined
    await service.close()
  })
  return service
}

// Both transports play the same scene, and heard lists what the peer must receive, in order. The
// direct list has nothing for the interruption, because that protocol sends no message for it,
// while the gateway sends response-cancel.
test.each([
  {
    transport: 'gemini_direct',
    call: { toolCall: { functionCalls: [{ id: '1', name: 'open_view', args: { view: 'chat' } }] } },
    words: say('It is open.'),
    interruption: { serverContent: { interrupted: true } },
    heard: ['setup', 'realtimeInput', 'toolResponse'],
  },
  {
    transport: 'ai_gateway',
    tokenPrefix: 'gateway_',
    call: { type: 'function-call-arguments-done', callId: '1', name: 'open_view', arguments: '{"view":"chat"}' },
    words: { type: 'audio-transcript-delta', delta: 'It is open.' },
    interruption: { type: 'speech-started' },
    heard: [
      ...['session-update', 'text-message', 'response-create'],
      ...['function-call-output', 'response-create', 'response-cancel'],
    ],
  },
])('speaks by $transport', async ({ call, heard, interruption, tokenPrefix, transport, words }) => {
  const service = await openService({ tokenPrefix }, { transport })
  const { next, session } = begin()
  await next('setup_complete')
  // A missing microphone doesn't end the session: the rest of the scene goes on in writing.
  expect(await next('no_microphone')).toMatchObject({ notice: expect.stringMatching(/to talk with Kore\.$/) })
  session.sendText('Open the chat')
  service.tell(call)
  const { calls } = await next('tool_call')
  // The gateway sends arguments as a JSON string and the direct service as an object; both must
  // arrive as the same call.
  expect(calls).toEqual([{ id: '1', name: 'open_view', args: { view: 'chat' } }])
  session.sendToolResult(calls[0]!, { ok: true })
  service.tell(words)
  expect(await next('output_transcription')).toMatchObject({ text: 'It is open.' })
  service.tell(interruption)
  await next('interrupted')
  session.interrupt()
  // Each message is named by its item's type, else its own type, else its first key, so { setup: …
  // } counts as "setup".
  await vi.waitFor(() =>
    expect(service.received.map(({ item, type, ...message }) => item?.type ?? type ?? Object.keys(message)[0])).toEqual(
      heard,
    ),
  )
})

test('a conversation can go on from the newest handle', async () => {
  const service = await openService({}, { transport: 'gemini_direct' })
  const { next, session } = begin({ resumptionHandle: 'first' })
  await next('setup_complete')
  expect(service.received[0]?.setup?.sessionResumption).toEqual({ handle: 'first' })
  service.tell({ sessionResumptionUpdate: { newHandle: 'second', resumable: true } })
  service.tell({ sessionResumptionUpdate: { resumable: false } })
  // The second update brings no handle and must not wipe the one before it.
  await vi.waitFor(() => expect(session.resumptionHandle).toBe('second'))
})

// A slash isn't allowed in the name of a WebSocket subprotocol, unlike the characters of
// "gateway_".
test('a token that no socket takes ends the conversation', async () => {
  await openService({ tokenPrefix: 'auth_tokens/' }, { transport: 'ai_gateway' })
  expect(await begin().next('ended')).toMatchObject({ error: expect.any(String), needsKey: false })
})

test('a service that refuses the connection is told in a sentence', async () => {
  // The token still comes from the peer, but the socket is sent to another port, so the peer must
  // receive nothing.
  const service = await openService({}, { transport: 'gemini_direct', serviceOrigin: 'http://127.0.0.1:65534' })
  expect(await begin().next('ended')).toMatchObject({ error: 'Gemini Live WebSocket connection failed.' })
  expect(service.received).toEqual([])
})

test('a page without a desktop host needs a key of the person', async () => {
  const address = vi.fn()
  vi.stubGlobal(
    'WebSocket',
    class {
      constructor(url: string) {
        address(url)
      }
      close() {}
    },
  )
  onTestFinished(() => {
    vi.unstubAllGlobals()
    keepWebKey('')
  })
  expect(await begin().next('ended')).toMatchObject({ error: 'Enter a Gemini API key to connect.', needsKey: true })
  // The outer spaces are trimmed and the inner one is encoded, hence "a+key" in the address.
  keepWebKey(' a key ')
  // The first session has already ended for want of a key, so a new one is begun.
  begin()
  await vi.waitFor(() =>
    expect(address).toHaveBeenCalledWith(expect.stringMatching(/BidiGenerateContent\?key=a\+key$/)),
  )
})
