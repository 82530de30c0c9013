/*
 * Answers the voice calls of the pages: it reports whether a Gemini key is configured, saves or
 * clears one, and trades it for a session token. The calls that change the key end in
 * `buildVoiceConfigStatus`, which resolves the key afresh, so their answer tells what holds after
 * the change. Minting adds the key's source and the microphone permission to its answer, whether
 * it succeeds or not.
 */
import type { ShellMedia } from '#platform/shell/types.ts'
import {
  DEFAULT_GATEWAY_VOICE_MODEL,
  DEFAULT_VOICE_MODEL,
  DEFAULT_VOICE_NAME,
  type VoiceConfig,
} from '#shared/contracts/voice.ts'
import type { VoiceCalls, VoiceSessionToken } from '#shared/ipc/calls/voice.ts'
import { trimmedTextOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { voiceGateway, voiceOrigin } from '../../base/env/voice-origin.ts'
import type { SecretSlot } from '../../base/settings/secret-slot.ts'
import type { Feature } from '../../host/feature.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import { ensureMicPermission, readMicPermission } from '../microphone.ts'
import { createGeminiEphemeralToken } from './session-token.ts'
import { resolveGeminiApiKey, VOICE_API_KEY_SECRET_NAME } from './voice-key.ts'

export interface LiveVoiceHost {
  readonly secret: (name: string) => SecretSlot
  readonly media: ShellMedia
}

/** Lets pages speak with the live voice service. */
export const liveVoice = (current: () => LiveVoiceHost): Feature => ({ invokes: voiceInvokes(current) })

const chosen = { model: DEFAULT_VOICE_MODEL, voiceName: DEFAULT_VOICE_NAME }

const voiceInvokes = invokeFamily<VoiceCalls, LiveVoiceHost>({
  voiceGetConfig: buildVoiceConfigStatus,
  voiceSetApiKey(host, { apiKey }) {
    const key = trimmedTextOf(apiKey)
    const slot = host.secret(VOICE_API_KEY_SECRET_NAME)
    // A blank key removes the saved one. The status may still say configured afterwards, because
    // the environment or another source can supply a key.
    if (key) slot.save(key)
    else slot.clear()
    return buildVoiceConfigStatus(host)
  },
  voiceClearApiKey(host) {
    host.secret(VOICE_API_KEY_SECRET_NAME).clear()
    return buildVoiceConfigStatus(host)
  },
  // Only an explicit false skips the system's question; when the field is left out, the person may
  // be asked.
  async voiceMintSessionToken({ media, secret }, { requestMicPermission }) {
    // The system asks before the page does, while the person still looks here.
    const micPermission = requestMicPermission === false ? readMicPermission(media) : await ensureMicPermission(media)
    const { apiKey, source } = await resolveGeminiApiKey(secret(VOICE_API_KEY_SECRET_NAME))
    const known = { configured: apiKey !== null, source, micPermission }
    if (apiKey === null) {
      const error = 'No Gemini API key found. Add one in the settings (or set GEMINI_API_KEY) to connect to Mirel.'
      return { ok: false, error, ...known }
    }
    // `voiceOrigin()` is called inside the `try`, so an address it refuses also comes back as `ok:
    // false` with a message.
    try {
      const { name, expireTime } = await createGeminiEphemeralToken({ apiKey, origin: voiceOrigin() })
      // The order counts: `placeOf` comes after `chosen`, so its model replaces the default one
      // when the token belongs to the gateway.
      return { authToken: name, expiresAt: expireTime, ...chosen, ...placeOf(name), ...known }
    } catch (error) {
      return { ok: false, error: messageOf(error), ...known }
    }
  },
})

/** Where a token is good, and for which model. */
function placeOf(token: string): Pick<VoiceSessionToken, 'transport' | 'serviceOrigin' | 'model'> {
  const gateway = voiceGateway()
  // With the prefix 'auth_tokens/', the token 'auth_tokens/1' goes to the gateway; without a
  // gateway, or with another prefix, it goes to the service itself.
  return gateway && token.startsWith(gateway.tokenPrefix)
    ? { transport: 'ai_gateway', serviceOrigin: gateway.origin, model: DEFAULT_GATEWAY_VOICE_MODEL }
    : { transport: 'gemini_direct', serviceOrigin: voiceOrigin(), model: DEFAULT_VOICE_MODEL }
}

/**
 * Reads the permission without asking for it, so fetching the status raises no question from the
 * system.
 */
async function buildVoiceConfigStatus({ media, secret }: LiveVoiceHost): Promise<VoiceConfig> {
  const { apiKey, source } = await resolveGeminiApiKey(secret(VOICE_API_KEY_SECRET_NAME))
  return { configured: apiKey !== null, source, ...chosen, micPermission: readMicPermission(media) }
}
