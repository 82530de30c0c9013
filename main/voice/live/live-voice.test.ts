/*
 * Runs the invokes of `liveVoice` against a voice peer started for the test, with the environment
 * stubbed to point at it. `startService` hands back the peer and a `call` that looks up an invoke
 * by name, so a test takes the same path as a page: key from the slot or the environment, then a
 * token request. The key lookup and the token request are also tested alone, with a made-up shell
 * and a `fetch` that never answers.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ShellMedia } from '#platform/shell/types.ts'
import { startLiveVoicePeer } from '#test/peers/live-voice.ts'
import type { SecretSlot } from '../../base/settings/secret-slot.ts'
import { liveVoice } from './live-voice.ts'
import { createGeminiEphemeralToken } from './session-token.ts'
import { resolveGeminiApiKey } from './voice-key.ts'

/**
 * The parameter itself is the store, so `save` and `clear` change what the next `load` returns.
 */
function slot(secret: string | null = null): SecretSlot {
  return {
    load: () => secret,
    save: (saved) => {
      secret = saved
    },
    clear: () => {
      secret = null
    },
  }
}

async function startService() {
  const service = await startLiveVoicePeer({ apiKey: 'right' })
  vi.stubEnv('VANTREL_VOICE_ORIGIN', service.url)
  // The peer is started with 'right', so this key is refused until a test saves the right one in
  // the slot, which is asked first.
  vi.stubEnv('GEMINI_API_KEY', 'wrong')
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await service.close()
  })
  const secret = slot()
  const media: ShellMedia = { microphone: () => 'granted', askMicrophone: async () => true }
  const { invokes } = liveVoice(() => ({ secret: () => secret, media }))
  return { service, call: (name: string, said = {}) => invokes![name]!(said) }
}

test('pages get a token for one conversation, never the key', async () => {
  const { call, service } = await startService()
  expect(await call('voiceMintSessionToken')).toMatchObject({
    ok: false,
    error: 'API key not valid.',
    configured: true,
    source: 'env',
  })
  expect(await call('voiceSetApiKey', { apiKey: ' right ' })).toMatchObject({ ok: true, source: 'desktop_secret' })
  const token = await call('voiceMintSessionToken')
  expect(token).toMatchObject({ ok: true, authToken: 'auth_tokens/1', serviceOrigin: service.url })
  expect(JSON.stringify(token)).not.toContain('right')
  // Blanks count as no key: the slot is cleared, and the source falls back to the environment.
  expect(await call('voiceSetApiKey', { apiKey: '  ' })).toMatchObject({ ok: true, source: 'env' })
})

test('a token of a gateway is good there', async () => {
  const { call, service } = await startService()
  await call('voiceSetApiKey', { apiKey: 'right' })
  vi.stubEnv('VANTREL_VOICE_GATEWAY_ORIGIN', 'https://gateway.example')
  expect(await call('voiceMintSessionToken')).toMatchObject({ transport: 'gemini_direct', serviceOrigin: service.url })
  // The peer's tokens look like 'auth_tokens/1', so this prefix matches and sends them to the
  // gateway, with its own model name. The origin alone was not enough.
  vi.stubEnv('VANTREL_VOICE_GATEWAY_TOKEN_PREFIX', 'auth_tokens/')
  expect(await call('voiceMintSessionToken')).toMatchObject({
    transport: 'ai_gateway',
    serviceOrigin: 'https://gateway.example',
    model: 'google/gemini-3.8-live',
  })
})

test.each([
  [{ GEMINI_API_KEY: 'a', GOOGLE_API_KEY: 'b' }, {}, 'a'],
  [{ GEMINI_API_KEY: '', GOOGLE_API_KEY: 'b' }, { GOOGLE_API_KEY: 'c' }, 'c'],
  [{ GOOGLE_API_KEY: 'b' }, { GEMINI_API_KEY: 'c' }, 'b'],
])('finds the key in %j, else in the shell with %j', async (own, shell, apiKey) => {
  onTestFinished(() => void vi.unstubAllEnvs())
  // Without this, a key set on the machine that runs the tests could win over those of the table.
  for (const name of ['GEMINI_API_KEY', 'GOOGLE_API_KEY']) vi.stubEnv(name, undefined)
  for (const [name, value] of Object.entries(own)) vi.stubEnv(name, value)
  expect(await resolveGeminiApiKey(slot(), async () => shell as Record<string, string>)).toEqual({
    apiKey,
    source: 'env',
  })
})

test('says in plain words that nobody answers', async () => {
  const { call, service } = await startService()
  // Closed before the call, so the connection is refused. The cleanup in `startService` closes the
  // peer once more.
  await service.close()
  const error = "The voice service can't be reached. Is this computer online?"
  expect(await call('voiceMintSessionToken')).toMatchObject({ ok: false, error })
})

test('gives up on a service that does not answer', async () => {
  // This `fetch` settles only when its signal aborts, here after 20 ms, and rejects with the
  // signal's own reason, from which the code is chosen.
  vi.spyOn(globalThis, 'fetch').mockImplementation(
    (_, init) => new Promise((_, reject) => init?.signal?.addEventListener('abort', () => reject(init.signal?.reason))),
  )
  onTestFinished(() => void vi.restoreAllMocks())
  await expect(
    createGeminiEphemeralToken({ apiKey: 'a', origin: 'http://127.0.0.1', timeoutMs: 20 }),
  ).rejects.toMatchObject({
    code: 'request_timeout',
  })
})

test('sends the key nowhere without encryption', async () => {
  const { call } = await startService()
  vi.stubEnv('VANTREL_VOICE_ORIGIN', 'http://voice.example')
  expect(await call('voiceMintSessionToken')).toMatchObject({ ok: false, error: expect.stringContaining('https') })
})
