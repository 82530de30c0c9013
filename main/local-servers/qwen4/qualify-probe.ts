/*
 * Measures whether a running server can chat, call tools and see pictures, and how fast it
 * answers. The probe first asks the server to test itself, and `readReport` turns that report into
 * a result. Where neither path for this exists, a chat completion is sent and timed instead, and
 * `readCompletion` judges the answer. `known` goes along the whole way and fills in what the
 * server leaves out. HTTP errors become a result with `ok: false`, while a failed connection, a
 * timeout or a body that isn't JSON rejects the promise.
 */
import { booleanOf, type JsonRecord, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import type { KnownOfServer } from './server-props.ts'

export interface Qwen4QualifyResult {
  readonly ok: boolean
  readonly measuredTokPerSec: number
  readonly prefillTokPerSec?: number
  /** To the first token. */
  readonly ttftMs?: number
  readonly verifiedChat: boolean
  readonly verifiedTools: boolean
  readonly verifiedVision: boolean
  readonly contextTokens: number | null
  readonly activeLoraPath: string | null
  readonly error: string | null
  /** What the server answered. */
  readonly raw?: JsonRecord
}

export interface Qwen4QualifyOptions {
  readonly timeoutMs?: number
  readonly verifyTools?: boolean
  readonly verifyVision?: boolean
  readonly maxTokens?: number
  /** Further members of the request. */
  readonly payload?: JsonRecord
  /** Asks the model a question when the server can't test itself; so does everyone who doesn't say false. */
  readonly allowChatFallback?: boolean
}

/** Lets a server test itself. Fails when it can't be reached. */
export async function runQwen4QualifyProbe(
  root: string,
  known: KnownOfServer,
  options: Qwen4QualifyOptions = {},
): Promise<Qwen4QualifyResult> {
  const { timeoutMs = 30_000, verifyTools = true, verifyVision = false, maxTokens = 32, payload } = options
  // The time limit is made anew for each request, so a run that goes through both paths and the
  // chat can take up to three times `timeoutMs`.
  const post = (path: string, body: object) =>
    fetch(root + path, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(timeoutMs),
    })

  // `payload` comes last and so overrides the three members before it. The chat question further
  // down doesn't receive it.
  const request = { verify_tools: verifyTools, verify_vision: verifyVision, max_tokens: maxTokens, ...payload }
  let response = await post('/qualify', request)
  if (response.status === 404) response = await post('/v1/qualify', request)
  if (response.ok) return readReport(recordOf(await response.json()) ?? {}, known)
  // A 404 from both paths means that the server has no self-test, and that alone leads on to the
  // chat. Any other error status is the result of the test itself.
  if (response.status !== 404 || options.allowChatFallback === false) {
    return failedQualification(await httpError('quorlix-qwen4-serve /qualify returned HTTP', response), known)
  }

  // The clock runs until the whole answer is read and parsed. At least 1 ms is counted, so that
  // the division in `readCompletion` can't be by zero.
  const askedAt = performance.now()
  const answer = await post('/v1/chat/completions', question(verifyTools, maxTokens, known.modelName))
  if (!answer.ok)
    return failedQualification(await httpError('Qualification chat completion failed with HTTP', answer), known)
  const completion = recordOf(await answer.json()) ?? {}
  return readCompletion(completion, Math.max(1, performance.now() - askedAt), verifyTools, known)
}

/**
 * The context is only what the server itself told at its start, or null. The size it was started
 * with isn't used here, unlike in the two readers.
 */
export const failedQualification = (error: string, known: KnownOfServer): Qwen4QualifyResult => ({
  ok: false,
  measuredTokPerSec: 0,
  verifiedChat: false,
  verifiedTools: false,
  verifiedVision: false,
  contextTokens: known.ctx,
  activeLoraPath: known.loraPath,
  error,
})

/**
 * An empty body leaves out the colon too: a 500 without text ends in "HTTP 500", one with "busy"
 * in "HTTP 500: busy".
 */
async function httpError(failure: string, response: Response): Promise<string> {
  const body = (await response.text()).slice(0, 200)
  return `${failure} ${response.status}${body && `: ${body}`}`
}

/** Servers call the same figures by different names. */
function readReport(report: JsonRecord, known: KnownOfServer): Qwen4QualifyResult {
  const probes = recordOf(report.probes)
  const figures = recordOf(probes?.P6_throughput_receipt)
  /** Undefined for a test that isn't in the report. */
  const passed = (name: string) => {
    // Undefined lets a `??` go on to the next source, whereas a test that is there without the
    // status "pass" gives false and ends the search.
    const probe = recordOf(probes?.[name])
    return probe && probe.status === 'pass'
  }
  // A report that doesn't mention `ok` counts as passed.
  const ok = report.ok !== false
  // The first name that is neither absent nor null decides, and `numberOf` sees that value alone.
  const speed = numberOf(
    report.measured_tok_per_sec ??
      report.measuredTokPerSec ??
      report.decode_tok_per_sec ??
      report.tok_per_sec ??
      figures?.decode_tok_s,
  )
  const prefill = numberOf(report.prefill_tok_per_sec ?? report.prefillTokPerSec ?? figures?.prefill_tok_s)
  const ttft = numberOf(report.ttft_ms ?? report.ttftMs ?? figures?.warm_ttft_ms ?? figures?.cold_ttft_ms)
  const context = numberOf(report.context_tokens ?? report.contextTokens ?? report.ctx)
  // Without a plain answer, chat falls back to its test and then to `ok`, and vision to what was
  // known. Tools need both of their tests passed, so a missing one means false.
  return {
    ok,
    measuredTokPerSec: Math.max(0, speed ?? 0),
    prefillTokPerSec: prefill && prefill > 0 ? prefill : undefined,
    ttftMs: ttft !== undefined && ttft >= 0 ? ttft : undefined,
    verifiedChat:
      booleanOf(report.verified_chat ?? report.verifiedChat ?? report.chat_ok) ?? passed('P1_ready_plain') ?? ok,
    verifiedTools:
      booleanOf(report.verified_tools ?? report.verifiedTools ?? report.tools_ok) ??
      Boolean(passed('P2_tool_call_emit') && passed('P3_tool_roundtrip')),
    verifiedVision:
      booleanOf(report.verified_vision ?? report.verifiedVision ?? report.vision_ok) ??
      passed('P5_vision_mmproj') ??
      known.visionReady,
    contextTokens: context && context > 0 ? Math.round(context) : (known.ctx ?? known.contextTokens),
    activeLoraPath: textOf(report.active_lora) ?? known.loraPath,
    error: textOf(report.error) || null,
    raw: report,
  }
}

/**
 * The name has to agree with the prompt in `question` and with the pattern `writtenCall`.
 */
const pingTool = {
  type: 'function',
  function: {
    name: 'ping_probe',
    description: 'Qualification probe tool',
    parameters: { type: 'object', properties: { nonce: { type: 'string' } }, required: ['nonce'] },
  },
}

const question = (withTool: boolean, maxTokens: number, model = 'qwen4-35b-a3b') => ({
  model,
  stream: false,
  temperature: 0,
  max_tokens: maxTokens,
  messages: [
    {
      role: 'user',
      content: withTool ? 'Call the `ping_probe` tool with `{"nonce":"ok"}`.' : 'Reply with the single word: ready',
    },
  ],
  ...(withTool && { tools: [pingTool] }),
})

/** The model may write the call as text. */
const writtenCall = /<tool_call>.*ping_probe.*<\/tool_call>/is

function readCompletion(
  answer: JsonRecord,
  elapsedMs: number,
  verifyTools: boolean,
  known: KnownOfServer,
): Qwen4QualifyResult {
  const [choice] = Array.isArray(answer.choices) ? answer.choices : []
  const message = recordOf(recordOf(choice)?.message)
  const content = textOf(message?.content) ?? ''
  const callsTool = Array.isArray(message?.tool_calls) && message.tool_calls.length > 0
  // Without a token count, or with zero, 16 is assumed.
  const tokens = numberOf(recordOf(answer.usage)?.completion_tokens) || 16
  // `||` also passes over a zero. Speeds told by the server go first; otherwise 32 tokens in 800
  // ms make 40 per second.
  const speed =
    numberOf(recordOf(answer.timings)?.predicted_per_second) ||
    numberOf(answer.decode_tok_per_sec) ||
    (tokens / elapsedMs) * 1000
  // `ok` tells that the server answered, even if the message is empty. Vision isn't tried here but
  // taken from `known`.
  return {
    ok: true,
    measuredTokPerSec: Math.round(speed * 10) / 10,
    verifiedChat: content !== '' || callsTool,
    verifiedTools: verifyTools && (callsTool || writtenCall.test(content)),
    verifiedVision: known.visionReady,
    contextTokens: known.ctx ?? known.contextTokens,
    activeLoraPath: known.loraPath,
    error: null,
    raw: answer,
  }
}
