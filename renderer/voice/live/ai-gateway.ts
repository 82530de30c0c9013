/*
 * Translates between the app's live voice protocol and the JSON messages of a realtime gateway.
 * The functions that build messages return plain objects, and the parser turns one incoming
 * message into a list of events, which is empty for what the app has no use for. Nothing is
 * remembered between messages. Adding an item to the conversation and asking for an answer are
 * separate messages here, so text and tool results must send both in that order.
 */
import { parseRecord, textOf } from '#shared/json/fields.ts'
import {
  type GeminiLiveVoiceConfig,
  HEARD_RATE,
  type LiveProtocol,
  type LiveServerEvent,
  SPOKEN_RATE,
  type VoiceConnectOptions,
  type VoiceToolDeclaration,
} from './protocol.ts'

const answerNow = { type: 'response-create' }

/** Through a gateway to models of several makers. */
export const aiGateway: LiveProtocol = {
  address: buildGatewayRealtimeUrl,
  // A browser can't set headers on a WebSocket, so the token travels as a subprotocol.
  subprotocols: ({ authToken }) => ['ai-gateway-realtime.v1', `ai-gateway-auth.${authToken}`],
  opening: buildGatewaySessionUpdate,
  sound: (audio) => ({ type: 'input-audio-append', audio }),
  text: (text) => [{ type: 'conversation-item-create', item: { type: 'text-message', role: 'user', text } }, answerNow],
  muted: [],
  // With three results, three items go out but just one request for an answer, behind the third.
  // An earlier request would let the model answer before it knows the rest.
  toolResult({ id, name }, result, { isLast }) {
    // `callId` repeats the id that the parser read from the call, which is how the result finds
    // its question.
    const item = { type: 'function-call-output', callId: id, name, output: JSON.stringify(result) }
    return [{ type: 'conversation-item-create', item }, ...(isLast ? [answerNow] : [])]
  },
  note: () => [], // it knows of none that need no answer
  interrupt: [{ type: 'response-cancel' }],
  read: parseGatewayRealtimeMessage,
}

function buildGatewayRealtimeUrl({ model, serviceOrigin }: VoiceConnectOptions): string {
  const query = new URLSearchParams({ 'ai-model-id': model })
  // Replacing the leading "http" serves both schemes: http becomes ws, and https becomes wss
  // because its "s" stays.
  return `${serviceOrigin.replace(/^http/, 'ws')}/v4/ai/realtime-model?${query}`
}

/**
 * The first argument is ignored, since the model is already named in the address. A tool without
 * parameters gets an empty object schema, and a thinking level of MINIMAL leaves the provider
 * options out altogether.
 */
function buildGatewaySessionUpdate(_: string, config: GeminiLiveVoiceConfig, tools: readonly VoiceToolDeclaration[]) {
  const { systemInstruction, thinkingLevel, voiceName } = config
  return {
    type: 'session-update',
    config: {
      instructions: systemInstruction,
      voice: voiceName,
      outputModalities: ['audio'],
      inputAudioFormat: { type: 'audio/pcm', rate: SPOKEN_RATE },
      outputAudioFormat: { type: 'audio/pcm', rate: HEARD_RATE },
      inputAudioTranscription: {},
      turnDetection: { type: 'server-vad' },
      tools: tools.map(({ name, description, parameters = { type: 'object', properties: {} } }) => ({
        type: 'function',
        name,
        description,
        parameters,
      })),
      ...(thinkingLevel !== 'MINIMAL' && { providerOptions: { google: { thinkingConfig: { thinkingLevel } } } }),
    },
  }
}

function parseGatewayRealtimeMessage(json: string): readonly LiveServerEvent[] {
  const message = parseRecord(json)
  const delta = textOf(message?.delta)
  switch (message?.type) {
    case 'session-created':
    case 'session-updated':
    case 'session-started':
      return [{ kind: 'setup_complete' }]
    // The person has begun to talk, so the answer being played counts as interrupted.
    case 'speech-started':
      return [{ kind: 'interrupted' }]
    case 'speech-stopped':
    case 'audio-committed':
      return [{ kind: 'interaction_status', status: 'THINKING' }]
    // The whole text takes the place of its pieces.
    case 'input-transcription-completed': {
      const text = textOf(message.transcript)
      return text ? [{ kind: 'input_transcription', text, replaces: true }] : []
    }
    case 'transcript-fragment':
      if (!delta) return []
      // Pieces are added to what stands, unlike the completed transcript above. A fragment from
      // any speaker but the user counts as the model's.
      return message.speaker === 'user'
        ? [{ kind: 'input_transcription', text: delta, replaces: false }]
        : [{ kind: 'output_transcription', text: delta }]
    case 'audio-delta':
    case 'audio-chunk':
      // The message's own rate isn't consulted: the session update has asked for this one.
      return delta ? [{ kind: 'audio_chunk', base64: delta, sampleRate: HEARD_RATE }] : []
    case 'audio-transcript-delta':
    case 'text-delta':
      return delta ? [{ kind: 'output_transcription', text: delta }] : []
    case 'function-call-arguments-done': {
      const name = textOf(message.name)
      // A call without an id gets one from the clock, so that its result has something to refer
      // to.
      const id = textOf(message.callId) ?? `call_${Date.now()}`
      // Arguments that can't be parsed become an empty object, and the tool itself decides what it
      // lacks. A call without a name is dropped.
      return name
        ? [{ kind: 'tool_call', calls: [{ id, name, args: parseRecord(textOf(message.arguments) ?? '') ?? {} }] }]
        : []
    }
    case 'response-done':
      return [{ kind: 'turn_complete' }]
    case 'error':
      // An error is told as the service leaving, with no time left to name. An empty message gets
      // the standard sentence too.
      return [
        { kind: 'go_away', timeLeft: null, reason: textOf(message.message) || 'AI Gateway realtime session error.' },
      ]
    default:
      return []
  }
}
