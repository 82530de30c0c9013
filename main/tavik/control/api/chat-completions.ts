/*
 * Turns a chat-completions request into one agent turn and the turn's result back into the
 * protocol's answer. The prompt is taken from the messages, the turn's options from body and
 * headers. Without streaming, the result becomes one JSON object; with it, the turn's events are
 * sent as chunks while it runs, and a last chunk carries the finish reason, the usage and the
 * program's own fields. Both ways share the same id, time and usage calculation.
 */
import type { ServerResponse } from 'node:http'
import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { ControlOperations } from '../operations.ts'
import type { AgentTavikStreamEvent, AgentTavikTurnResult } from '../records.ts'
import { answerJson, type ControlRequest, EventStream } from './exchange.ts'

/** Agent Tavik as a model, for programs that speak the chat-completions protocol. */
export async function completeChat(
  operations: ControlOperations,
  { body, headers }: ControlRequest,
  response: ServerResponse,
): Promise<void> {
  const header = (name: string) => trimmedTextOf(headers[name])
  const user = textOf(body.user)
  const prompt = lastPrompt(body)
  // Stops the turn when the client hangs up. The response also closes after a normal end, but by
  // then the turn has returned.
  const hungUp = new AbortController()
  response.once('close', () => hungUp.abort())
  // For both hosts a header wins over the body's field. `user` serves as the conversation's id
  // only when it begins with `tavikconv_` and `conversation_id` gives none, since other clients
  // may put any name there.
  const turn = {
    prompt,
    signal: hungUp.signal,
    viaApi: true,
    model: trimmedTextOf(body.model),
    cwd: textOf(body.cwd),
    syncUi: body.sync_ui === true,
    conversationId: trimmedTextOf(body.conversation_id) ?? (user?.startsWith('tavikconv_') ? user : undefined),
    inferenceHost: header('x-vx-inference-host') ?? textOf(body.inference_host),
    executionHost: header('x-vx-execution-host') ?? textOf(body.execution_host),
    bypassFastPath: ['1', 'true'].includes(header('x-vx-bypass-fastpath') ?? '') || body.bypass_fastpath === true,
  }
  const head = {
    id: `chatcmpl-agent-tavik-${crypto.randomUUID().replaceAll('-', '').slice(0, 12)}`,
    created: Math.floor(Date.now() / 1000),
    model: 'agent-tavik',
  }
  // Only the boolean `true` asks for a stream; the string "true" gets a single JSON answer.
  if (body.stream !== true) {
    const result = await operations.runTurn(turn)
    const answer = { ...head, ...completion(prompt, result) }
    if (result.ok) return answerJson(response, 200, answer)
    // Clients repeat what has failed so, but the agent's tools have already acted.
    response.setHeader('x-should-retry', 'false')
    return answerJson(response, 500, { ...answer, error: { message: result.errorText || 'The turn has failed.' } })
  }

  // Opening the stream sends status 200, so a turn that fails later can be told only by its last
  // chunk, with the error's text as content and `error` as finish reason.
  const stream = new EventStream(response)
  const send = (delta: object, finishReason: string | null = null, more: object = {}) => {
    const choices = [{ index: 0, delta, finish_reason: finishReason }]
    stream.send({ ...head, object: 'chat.completion.chunk', choices, ...more })
  }
  send({ role: 'assistant' })
  // The reply reaches the client through these events alone; the last chunk doesn't repeat
  // `result.reply`.
  const result = await operations.runTurn({ ...turn, onEvent: (event) => streamChatCompletionChunk(event, send) })
  const { activities, conversationId, diagnostics, durationMs, errorText, fastPath, ledger, ok, sessionId } = result
  send(ok || !errorText ? {} : { content: errorText }, ok ? 'stop' : 'error', {
    usage: usageOf(prompt, result),
    x_vantrel_tavik: {
      conversationId,
      sessionId,
      activities,
      ledgerEpochs: diagnostics.tavikEpochRecompiles,
      confirmedInvariantsCount: ledger?.confirmedInvariants.length ?? 0,
      durationMs,
      ...(fastPath && { fastPath }),
    },
  })
  stream.end()
}

/** What the agent says and thinks, as it comes. */
function streamChatCompletionChunk(event: AgentTavikStreamEvent, send: (delta: object) => void): void {
  if (event.type !== 'engine_event') return
  const told = event.event
  if (told.kind === 'reply' && told.text) send({ content: told.text })
  if (told.kind === 'thought' && told.text) send({ reasoning_content: told.text })
}

/** What the user said last; the agent knows its conversations itself. */
function lastPrompt({ messages }: JsonRecord): string {
  const said = listOf(messages, recordOf).filter(({ role }) => role === 'user')
  // Messages without text are passed over: after "Hi" and then a message with just an image, the
  // prompt is "Hi". With no text at all it's empty.
  return said.map(({ content }) => textIn(content)).findLast(Boolean) ?? ''
}

/**
 * Content is either a string or a list of parts. Text parts "a" and "b" with an image between them
 * give "a" and "b" on two lines.
 */
const textIn = (content: unknown): string =>
  (
    textOf(content) ??
    listOf(content, recordOf)
      .filter(({ type }) => type === 'text')
      .map(({ text }) => textOf(text) ?? '')
      .join('\n')
  ).trim()

function completion(prompt: string, result: AgentTavikTurnResult): object {
  const { activities, conversationId, diagnostics, durationMs, ending, fastPath, ledger, ok, sessionId } = result
  const message = {
    role: 'assistant',
    content: result.reply || result.errorText,
    ...(result.thought && { reasoning_content: result.thought }),
  }
  return {
    object: 'chat.completion',
    choices: [{ index: 0, message, finish_reason: ok ? 'stop' : 'error' }],
    usage: usageOf(prompt, result),
    x_vantrel_tavik: {
      conversationId,
      sessionId,
      ok,
      ending,
      activities,
      ledger,
      diagnostics,
      durationMs,
      ...(fastPath && { fastPath }),
    },
  }
}

function usageOf(prompt: string, { reply, stats }: AgentTavikTurnResult) {
  // Stands in when the engine reports no count or 0: four characters to a token, rounded up, so 10
  // characters give 3, and an empty text still counts as 1.
  const estimate = (text: string) => Math.max(1, Math.ceil(text.length / 4))
  const prompt_tokens = stats?.promptTokens || estimate(prompt)
  const completion_tokens = stats?.outputTokens || estimate(reply)
  return { prompt_tokens, completion_tokens, total_tokens: prompt_tokens + completion_tokens }
}
