/*
 * Translates between the voice session's own vocabulary and the JSON of the Gemini Live socket.
 * Going out, it builds the address, the setup message and the messages for sound, text, notes and
 * tool results. Coming in, one message may carry several things at once, so it is read into a list
 * of events, with the spoken content last. Nothing is remembered between messages.
 */
import { VOICE_API_VERSION } from '#shared/ipc/calls/voice.ts'
import { type JsonRecord, listOf, parseRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import {
  type GeminiLiveVoiceConfig,
  HEARD_RATE,
  type LiveProtocol,
  type LiveServerEvent,
  SPOKEN_RATE,
  type VoiceConnectOptions,
  type VoiceToolCall,
  type VoiceToolDeclaration,
} from './protocol.ts'

/** With the service itself. */
export const geminiDirect: LiveProtocol = {
  address: buildGeminiLiveUrl,
  // The token or key travels in the address instead.
  subprotocols: () => [],
  opening: buildGeminiLiveSetup,
  // Nothing is resampled here, so the data must already be at this rate.
  sound: (data) => ({ realtimeInput: { audio: { data, mimeType: `audio/pcm;rate=${SPOKEN_RATE}` } } }),
  text: (text) => [{ realtimeInput: { text } }],
  muted: [{ realtimeInput: { audioStreamEnd: true } }],
  // The id is sent back with the result so that the service can match it to its call, since calls
  // don't block the talk.
  toolResult({ id, name }, response, { thinkingLevel }) {
    // A model that doesn't think first may wait with what it says about the result.
    const scheduling = thinkingLevel === 'MINIMAL' && { scheduling: 'WHEN_IDLE' }
    return [{ toolResponse: { functionResponses: [{ id, name, response, ...scheduling }] } }]
  },
  // An open turn adds the note to the context without asking for an answer to it.
  note: (text) => [{ clientContent: { turns: [{ role: 'user', parts: [{ text }] }], turnComplete: false } }],
  interrupt: [],
  read: parseGeminiLiveServerMessage,
}

/**
 * A token goes before a key, and each needs its own method and query name.
 */
function buildGeminiLiveUrl({ apiKey, authToken, serviceOrigin }: VoiceConnectOptions): string {
  const service = `google.ai.generativelanguage.${VOICE_API_VERSION}.GenerativeService`
  const [method, query] = authToken
    ? ['BidiGenerateContentConstrained', { access_token: authToken }]
    : ['BidiGenerateContent', { key: apiKey ?? '' }]
  return `${serviceOrigin.replace(/^http/, 'ws')}/ws/${service}.${method}?${new URLSearchParams(query)}`
}

/**
 * A bare model name gets its prefix, so "some-model" is sent as "models/some-model". The empty
 * objects are meant: their presence switches a feature on, and an empty sessionResumption starts
 * anew while still asking for handles. NON_BLOCKING stands before the spread, so a declaration
 * with its own behavior keeps it.
 */
function buildGeminiLiveSetup(model: string, config: GeminiLiveVoiceConfig, tools: readonly VoiceToolDeclaration[]) {
  const { resumptionHandle, systemInstruction, thinkingLevel, voiceName } = config
  return {
    setup: {
      model: model.startsWith('models/') ? model : `models/${model}`,
      generationConfig: {
        responseModalities: ['AUDIO'],
        speechConfig: { voiceConfig: { prebuiltVoiceConfig: { voiceName } }, languageCode: 'en-US' },
        ...(thinkingLevel !== 'MINIMAL' && { thinkingConfig: { thinkingLevel } }),
      },
      systemInstruction: { parts: [{ text: systemInstruction }] },
      tools: [
        { googleSearch: {} },
        { functionDeclarations: tools.map((tool) => ({ behavior: 'NON_BLOCKING', ...tool })) },
      ],
      sessionResumption: resumptionHandle ? { handle: resumptionHandle } : {},
      inputAudioTranscription: {},
      outputAudioTranscription: {},
      contextWindowCompression: { slidingWindow: {} },
    },
  }
}

/**
 * Text that isn't a record gives no events. The checks aren't exclusive: a message with both a
 * handle and content yields events for both.
 */
function parseGeminiLiveServerMessage(json: string): readonly LiveServerEvent[] {
  const message = parseRecord(json)
  if (!message) return []
  const events: LiveServerEvent[] = []
  if ('setupComplete' in message) events.push({ kind: 'setup_complete' })
  const resumption = recordOf(message.sessionResumptionUpdate)
  if (resumption) {
    // An update may come without a handle; null then tells the session that there is no new one.
    const newHandle = trimmedTextOf(resumption.newHandle) ?? null
    events.push({ kind: 'session_resumption', newHandle, resumable: resumption.resumable === true })
  }
  const goAway = recordOf(message.goAway)
  if (goAway) events.push({ kind: 'go_away', timeLeft: textOf(goAway.timeLeft) ?? null })
  const calls = listOf(recordOf(message.toolCall)?.functionCalls, readToolCall)
  if (calls.length > 0) events.push({ kind: 'tool_call', calls })
  const ids = listOf(recordOf(message.toolCallCancellation)?.ids, (id) => textOf(id) || null)
  if (ids.length > 0) events.push({ kind: 'tool_call_cancellation', ids })
  const content = recordOf(message.serverContent)
  return content ? [...events, ...readContent(content)] : events
}

/**
 * The order matters to whoever folds these events. An interruption comes first, so that it closes
 * the old line before new text arrives, and the turn's end comes last, so that text in the same
 * message still belongs to that turn.
 */
function* readContent(content: JsonRecord): Generator<LiveServerEvent> {
  if (content.interrupted === true) yield { kind: 'interrupted' }
  const interim = textOf(recordOf(content.interimInputTranscription)?.text)
  if (interim) yield { kind: 'input_transcription', text: interim, replaces: true }
  const heard = textOf(recordOf(content.inputTranscription)?.text)
  if (heard) yield { kind: 'input_transcription', text: heard, replaces: false }
  const said = textOf(recordOf(content.outputTranscription)?.text)
  if (said) yield { kind: 'output_transcription', text: said }
  for (const part of listOf(recordOf(content.modelTurn)?.parts, recordOf)) {
    const sound = recordOf(part.inlineData)
    const base64 = textOf(sound?.data)
    // Sound without a type counts as PCM and so gets the default rate.
    const type = textOf(sound?.mimeType) ?? 'audio/pcm'
    if (base64 && /^audio\//i.test(type)) yield { kind: 'audio_chunk', base64, sampleRate: parsePcmRate(type) }
    const text = textOf(part.text)
    if (text && part.thought !== true) yield { kind: 'output_transcription', text }
  }
  const status = textOf(content.interactionStatus)
  if (status) yield { kind: 'interaction_status', status }
  if (content.turnComplete === true) yield { kind: 'turn_complete' }
}

function readToolCall(value: unknown): VoiceToolCall | null {
  const call = recordOf(value)
  const id = trimmedTextOf(call?.id)
  const name = trimmedTextOf(call?.name)
  // A call without an id couldn't be answered and one without a name couldn't be run, so both are
  // dropped; missing arguments become an empty record.
  return id && name ? { id, name, args: recordOf(call?.args) ?? {} } : null
}

/**
 * "audio/pcm;rate=16000" gives 16000. Without a rate, Number(undefined) is NaN, which is falsy, so
 * the default applies.
 */
const parsePcmRate = (mimeType: string) => Number(/rate=(\d+)/i.exec(mimeType)?.[1]) || HEARD_RATE
