/*
 * Puts single questions to a model over HTTP and returns the answer as text. Both exported
 * functions check their input, send a system and a user message through ask, and read the reply
 * with answerOf. A missing reply, a refused one and an empty answer each become ok false with
 * their own text, so callers need not catch these cases. Nothing is kept between calls.
 */
import { type JsonRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { cloudErrorMessage, type RequestJson, toldBy } from './cloud-call.ts'
import type { TranscriptMessage } from './transcript.ts'

/** Questions to a model beside the conversation, which stays as it is. */

const PATH = '/api/v1/inference'
const SIDE_QUESTION_PROMPT =
  'You are Vantrel Quick Side Question (/btw). Answer concisely and accurately without assuming edits were applied to the main conversation.'
const SUMMARY_PROMPT =
  'Produce a terse bullet summary (max 6 bullets) of the goals, decisions, files touched, and next step from this coding conversation.'

type Failed = { readonly ok: false; readonly error: string }
const failed = (error: string): Failed => ({ ok: false, error })

/**
 * With stream off, the answer comes as one JSON body, which answerOf can read whole.
 */
const ask = (request: RequestJson, system: string, user: string) =>
  request('POST', PATH, {
    model: AGENT_TAVIK_MODEL_OPTION_ID,
    stream: false,
    messages: [
      { role: 'system', content: system },
      { role: 'user', content: user },
    ],
  })

export async function requestSideQuestion(
  asked: string,
  request: RequestJson,
  prompt = SIDE_QUESTION_PROMPT,
): Promise<{ readonly ok: true; readonly answer: string } | Failed> {
  // Trimmed before the check, so a question of mere spaces is refused without a request.
  const question = asked.trim()
  if (!question) return failed('Question is required.')
  const reply = await ask(request, prompt, question)
  if (!reply) return failed(`Network error contacting ${PATH}.`)
  // Has to come before the general failure below, which would otherwise answer a 401 without the
  // hint to log in.
  if (reply.status === 401) {
    return failed(trimmedTextOf(reply.json?.error) ?? 'Log in to Vantrel to ask a quick side question.')
  }
  const told = toldBy(reply)
  if (!told) return failed(cloudErrorMessage(reply, 'Side question failed'))
  const answer = answerOf(told)
  return answer ? { ok: true, answer } : failed('Empty response from Gemini 4 Neon.')
}

/** How much of a conversation is summed up. */
export interface ExcerptBounds {
  readonly maxTurns?: number
  /** Of each message. */
  readonly maxChars?: number
}

export async function compactConversationSummary(
  messages: readonly TranscriptMessage[],
  request: RequestJson,
  { maxChars = 900, maxTurns = 14 }: ExcerptBounds = {},
): Promise<{ readonly ok: true; readonly summary: string } | Failed> {
  if (messages.length === 0) return failed('No messages in this conversation to compact yet.')
  // Takes the end of the conversation and the beginning of each message. With the defaults, 20
  // messages leave the last 14, each cut to 900 characters, so at most 12,600 characters of
  // message text are sent.
  const excerpt = messages.slice(-maxTurns).map(({ role, text }) => `${role.toUpperCase()}: ${text.slice(0, maxChars)}`)
  const reply = await ask(request, SUMMARY_PROMPT, excerpt.join('\n\n'))
  const told = toldBy(reply)
  if (!told) {
    // The status can be named only if there was a reply at all. An error text in the reply goes
    // before both of these.
    const fallback = reply
      ? `Compaction summary failed (HTTP ${reply.status})`
      : 'Network error while compacting session.'
    return failed(trimmedTextOf(reply?.json?.error) ?? fallback)
  }
  const summary = answerOf(told)
  return summary ? { ok: true, summary } : failed('Empty compaction response.')
}

/**
 * Reads the first choice's message content, or output_text if there is no such message. Once a
 * message is found, output_text is not looked at, even if the content is blank.
 */
function answerOf(told: JsonRecord): string | undefined {
  const [first] = Array.isArray(told.choices) ? told.choices : []
  const message = recordOf(recordOf(first)?.message)
  return trimmedTextOf(message ? message.content : told.output_text)
}
