import type { VoiceThinkingLevel } from '#shared/contracts/voice.ts'
import { VOICE_API_VERSION, type VoiceSessionToken } from '#shared/ipc/calls/voice.ts'
import { type JsonRecord, listOf, parseRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'

/** What is said over the socket of a live conversation. Every message is one JSON object. */

/** Samples a second. */
export const SPOKEN_RATE = 16_000
const HEARD_RATE = 24_000

export interface CallSettings {
  readonly voiceName: string
  readonly thinkingLevel: VoiceThinkingLevel
  readonly instruction: string
}

export interface ToolDeclaration {
  readonly name: string
  readonly description: string
  /** A JSON schema in the dialect of the service. */
  readonly parameters?: object
}

export interface ToolCall {
  readonly id: string
  readonly name: string
  readonly args: JsonRecord
}

/** What the service says. */
export type ServerEvent =
  /** The conversation begins. */
  | { readonly kind: 'ready' }
  /** The service will end the conversation. */
  | { readonly kind: 'ends_soon'; readonly timeLeft: string | null }
  | { readonly kind: 'tools_called'; readonly calls: readonly ToolCall[] }
  | { readonly kind: 'tools_cancelled'; readonly ids: readonly string[] }
  /** The person has spoken over the answer. */
  | { readonly kind: 'interrupted' }
  /** What the person says. An interim text replaces the one before it. */
  | { readonly kind: 'heard'; readonly text: string; readonly interim: boolean }
  | { readonly kind: 'said'; readonly text: string }
  /** Samples of 16 bits, as Base64. */
  | { readonly kind: 'sound'; readonly data: string; readonly sampleRate: number }
  | { readonly kind: 'thinking' }
  | { readonly kind: 'turn_ended' }

export function callAddress({ authToken, serviceOrigin }: Pick<VoiceSessionToken, 'authToken' | 'serviceOrigin'>) {
  const method = `google.ai.generativelanguage.${VOICE_API_VERSION}.GenerativeService.BidiGenerateContentConstrained`
  return `${serviceOrigin.replace(/^http/, 'ws')}/ws/${method}?access_token=${encodeURIComponent(authToken)}`
}

/** The first message. The conversation begins once the service has accepted it. */
export function setupMessage(model: string, settings: CallSettings, tools: readonly ToolDeclaration[]) {
  const { instruction, thinkingLevel, voiceName } = settings
  return {
    setup: {
      model: model.startsWith('models/') ? model : `models/${model}`,
      generationConfig: {
        responseModalities: ['AUDIO'],
        speechConfig: { voiceConfig: { prebuiltVoiceConfig: { voiceName } }, languageCode: 'en-US' },
        ...(thinkingLevel !== 'MINIMAL' && { thinkingConfig: { thinkingLevel } }),
      },
      systemInstruction: { parts: [{ text: instruction }] },
      tools: [
        { googleSearch: {} },
        { functionDeclarations: tools.map((tool) => ({ behavior: 'NON_BLOCKING', ...tool })) },
      ],
      inputAudioTranscription: {},
      outputAudioTranscription: {},
      contextWindowCompression: { slidingWindow: {} },
    },
  }
}

export const soundMessage = (data: string) => ({
  realtimeInput: { audio: { data, mimeType: `audio/pcm;rate=${SPOKEN_RATE}` } },
})
export const textMessage = (text: string) => ({ realtimeInput: { text } })
export const mutedMessage = { realtimeInput: { audioStreamEnd: true } }
/** Tells the model something that it need not answer. */
export const noteMessage = (text: string) => ({
  clientContent: { turns: [{ role: 'user', parts: [{ text }] }], turnComplete: false },
})
/** A model that doesn't think first may wait with what it says about the result. */
export const toolMessage = (
  { id, name }: Pick<ToolCall, 'id' | 'name'>,
  response: object,
  thinkingLevel: VoiceThinkingLevel,
) => ({
  toolResponse: {
    functionResponses: [{ id, name, response, ...(thinkingLevel === 'MINIMAL' && { scheduling: 'WHEN_IDLE' }) }],
  },
})

/** What a message of the service tells, in the order in which it counts. */
export function readServerMessage(json: string): readonly ServerEvent[] {
  const message = parseRecord(json)
  if (!message) return []
  const events: ServerEvent[] = []
  if ('setupComplete' in message) events.push({ kind: 'ready' })
  const goAway = recordOf(message.goAway)
  if (goAway) events.push({ kind: 'ends_soon', timeLeft: textOf(goAway.timeLeft) ?? null })
  const calls = listOf(recordOf(message.toolCall)?.functionCalls, readToolCall)
  if (calls.length > 0) events.push({ kind: 'tools_called', calls })
  const ids = listOf(recordOf(message.toolCallCancellation)?.ids, (id) => textOf(id) || null)
  if (ids.length > 0) events.push({ kind: 'tools_cancelled', ids })
  const content = recordOf(message.serverContent)
  return content ? [...events, ...readContent(content)] : events
}

function* readContent(content: JsonRecord): Generator<ServerEvent> {
  if (content.interrupted === true) yield { kind: 'interrupted' }
  const interim = textOf(recordOf(content.interimInputTranscription)?.text)
  if (interim) yield { kind: 'heard', text: interim, interim: true }
  const heard = textOf(recordOf(content.inputTranscription)?.text)
  if (heard) yield { kind: 'heard', text: heard, interim: false }
  const said = textOf(recordOf(content.outputTranscription)?.text)
  if (said) yield { kind: 'said', text: said }
  for (const part of listOf(recordOf(content.modelTurn)?.parts, recordOf)) {
    const sound = recordOf(part.inlineData)
    const data = textOf(sound?.data)
    const type = textOf(sound?.mimeType) ?? 'audio/pcm'
    if (data && /^audio\//i.test(type)) yield { kind: 'sound', data, sampleRate: rateOf(type) }
    const text = textOf(part.text)
    if (text && part.thought !== true) yield { kind: 'said', text }
  }
  if (/think|work|run/i.test(textOf(content.interactionStatus) ?? '')) yield { kind: 'thinking' }
  if (content.turnComplete === true) yield { kind: 'turn_ended' }
}

function readToolCall(value: unknown): ToolCall | null {
  const call = recordOf(value)
  const id = trimmedTextOf(call?.id)
  const name = trimmedTextOf(call?.name)
  return id && name ? { id, name, args: recordOf(call?.args) ?? {} } : null
}

const rateOf = (mimeType: string) => Number(/rate=(\d+)/i.exec(mimeType)?.[1]) || HEARD_RATE
