/*
 * Puts up to six tasks to a running model and judges each answer. probeModel runs them in order,
 * because later ones use what earlier ones leave behind: P3 replays the call found in P2, and P6
 * fills in a cold start time that P1 couldn't measure. Each judge turns an answer into an Outcome;
 * attempt adds the time taken and turns a thrown error into a failed probe. One failure therefore
 * doesn't keep the remaining probes from running.
 */
import { parseRecord } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { extractQwen4ToolCalls } from '../protocol/tool-call-text.ts'
import { indexToolParameterTypes } from '../protocol/tool-parameters.ts'
import {
  type ModelAnswer,
  type ModelToolCall,
  rounded,
  runChatProbe,
  runThroughputBenchmark,
  type TestedServer,
} from './ask-model.ts'
import { buildSolidPngProbeImage } from './probe-image.ts'
import { isMandatory, type ProbeId, type QualificationMetrics, type QualificationProbeResult } from './receipt.ts'
import { redactQualificationDetail } from './redact-detail.ts'
import { stripThinkTags } from './think-tags.ts'

export interface LiveProbeOptions {
  readonly modelId: string
  /** The model thinks whether or not it's asked to. */
  readonly alwaysThinks: boolean
  /**
   * When false, P5 is skipped without a request.
   */
  readonly visionReady: boolean
}

/**
 * Holds all six probes in the order P1 to P6, whether they passed, failed or were skipped. Figures
 * that couldn't be measured are 0.
 */
export interface LiveFindings {
  readonly probes: readonly QualificationProbeResult[]
  readonly metrics: QualificationMetrics
}

/** Asks the model of a server, one after the other, for the things that agents need. */
export async function probeModel(server: TestedServer, options: LiveProbeOptions): Promise<LiveFindings> {
  const { modelId, alwaysThinks, visionReady } = options
  /** Room for the thinking, too. */
  const tokens = (usual: number) => (alwaysThinks ? thinkingRoom : usual)
  // `rest` replaces its default as a whole. Callers that add tools must therefore repeat
  // `withoutThinking`, or the request would no longer turn thinking off.
  const ask = (messages: readonly object[], max_tokens: number, rest: object = withoutThinking) =>
    runChatProbe(server, { model: modelId, messages, max_tokens, ...rest })

  // Set before the answer is judged, so a wrong answer still leaves its time. It stays 0 when the
  // request itself throws.
  let coldTtftMs = 0
  const ready = await attempt('P1', async () => {
    const answer = await ask([user('Reply with the exact token READY_OK and nothing else.')], tokens(128))
    coldTtftMs = rounded(answer.ttftMs)
    return judgeReadiness(answer, `max_tokens=${tokens(128)}, coldTtft=${coldTtftMs}ms`)
  })

  // Filled only when P2 passes, since judgeToolCall returns a call with no other outcome.
  let call: ModelToolCall | undefined
  const toolCall = await attempt('P2', async () => {
    const answer = await ask([toolQuestion], tokens(512), { ...withoutThinking, tools: [tool], tool_choice: 'auto' })
    // The call is split off here because `result` spreads whatever an outcome holds into the
    // probe, and the call has no place in the receipt.
    const { call: found, ...judged } = judgeToolCall(answer)
    call = found
    return judged
  })
  const toolResult = await attempt('P3', async () => {
    // Without a call there is nothing to answer, so P3 fails without a request and under a code
    // that points back to P2.
    if (!call) return failed('p3_blocked_by_p2', 'Blocked because P2 did not produce a valid tool call.')
    const messages = [toolQuestion, ...answeredCall(call)]
    return judgeToolResult(await ask(messages, tokens(256), { ...withoutThinking, tools: [tool] }))
  })

  const thinking = await attempt('P4', async () => {
    // The one task with thinking turned on. It gets the large token limit even for models that
    // don't always think, as the thinking and the answer share it.
    const question = user('Compute 17 * 23. Think briefly, then state 391.')
    return judgeThinking(await ask([question], thinkingRoom, { chat_template_kwargs: { enable_thinking: true } }))
  })
  const vision = visionReady
    ? await attempt('P5', async () => judgeVision(await ask([imageQuestion()], tokens(128))))
    : result('P5', { status: 'skipped', detail: 'Vision projector (mmproj) not enabled; skipped P5.' }, 0)

  // These zeros stay when the benchmark throws, so the metrics are complete in either case.
  let speed = { warmTtftMs: 0, prefillTokPerSec: 0, decodeTokPerSec: 0 }
  const throughput = await attempt('P6', async () => {
    speed = await runThroughputBenchmark(server, modelId)
    // If P1 left no time, the warm one stands in for it. This must come before the detail text,
    // which quotes it.
    coldTtftMs ||= speed.warmTtftMs
    const { warmTtftMs: warm, prefillTokPerSec: prefill, decodeTokPerSec: decode } = speed
    // Written as a negation so that NaN fails too; `decode <= 0` would let it through.
    if (!(decode > 0)) return failed('p6_zero_throughput', 'P6 benchmark produced zero decode throughput.')
    return passed(`coldTtft=${coldTtftMs}ms, warmTtft=${warm}ms, prefill=${prefill} tok/s, decode=${decode} tok/s.`)
  })
  return {
    probes: [ready, toolCall, toolResult, thinking, vision, throughput],
    metrics: { coldTtftMs, ...speed },
  }
}

const names: Readonly<Record<ProbeId, string>> = {
  P1: 'Readiness & thinking-off control',
  P2: 'Tool-call XML / JSON emission',
  P3: 'Tool-response multi-turn round-trip',
  P4: 'Thinking tag closure & separation hygiene',
  P5: 'Multimodal 64x64 red PNG check',
  P6: 'Measured TTFT & tok/s receipt',
}

/** When there was no answer to judge. */
const requestFailed: Readonly<Record<ProbeId, string>> = {
  P1: 'P1 readiness request failed.',
  P2: 'P2 tool-call probe failed.',
  P3: 'P3 tool round-trip probe failed.',
  P4: 'P4 thinking probe failed.',
  P5: 'P5 vision probe failed.',
  P6: 'P6 benchmark probe failed.',
}

/**
 * What a judge decides, before id, name and duration are added. `excerpt` is raw text from the
 * model or an error, and `result` redacts it.
 */
interface Outcome {
  readonly status: QualificationProbeResult['status']
  readonly detail: string
  readonly failureCode?: string
  readonly excerpt?: string
}

const passed = (detail: string): Outcome => ({ status: 'pass', detail })
const failed = (failureCode: string, detail: string, excerpt?: string): Outcome => ({
  status: 'fail',
  failureCode,
  detail,
  excerpt,
})

/**
 * An error of the probe doesn't reach the caller. If its message speaks of a deadline or an abort,
 * the code is 'qualification_timeout_exceeded'; otherwise it is built from the id, as in
 * 'p1_http_error'. The message itself becomes the excerpt.
 */
async function attempt(id: ProbeId, probe: () => Promise<Outcome>): Promise<QualificationProbeResult> {
  const start = performance.now()
  const outcome = await probe().catch((error) => {
    const reason = messageOf(error)
    const code = /deadline|abort/i.test(reason) ? 'qualification_timeout_exceeded' : `${id.toLowerCase()}_http_error`
    return failed(code, requestFailed[id], reason)
  })
  return result(id, outcome, performance.now() - start)
}

/**
 * `excerpt` is taken out before the spread, so the raw text can't slip into the result beside its
 * redacted form.
 */
function result(id: ProbeId, { excerpt, ...outcome }: Outcome, durationMs: number): QualificationProbeResult {
  return {
    id,
    name: names[id],
    mandatory: isMandatory(id),
    durationMs: Math.round(durationMs),
    ...outcome,
    ...(excerpt !== undefined && { errorExcerpt: redactQualificationDetail(excerpt) }),
  }
}

/**
 * Token limit for P4, and for each chat question when the model always thinks.
 */
const thinkingRoom = 1024
const withoutThinking = { chat_template_kwargs: { enable_thinking: false } }
const user = (content: unknown) => ({ role: 'user', content })

// Each judge looks at one answer.

function judgeReadiness({ content }: ModelAnswer, figures: string): Outcome {
  // A closed thinking block is accepted even though thinking was turned off:
  // '<think>Easy.</think>READY_OK' passes. An unclosed one fails before the token is looked for,
  // and its excerpt keeps the tags to show what went wrong.
  const { balanced, visibleContent } = stripThinkTags(content)
  if (!balanced) {
    return failed('p1_unclosed_think_tag', 'Unclosed or stray <think> tag in P1 readiness response.', content)
  }
  return visibleContent.includes('READY_OK')
    ? passed(`READY_OK verified (${figures}).`)
    : failed('p1_unexpected_output', 'Assistant response did not contain READY_OK.', visibleContent)
}

/**
 * Serves twice: it is sent to the model, and its types guide the reading of calls written as text.
 * The integer `limit` lets P2 check that types survive, not just words.
 */
const tool = {
  type: 'function',
  function: {
    name: 'lookup_repo_status',
    description: 'Look up repository build status and issue count.',
    parameters: {
      type: 'object',
      properties: { repo: { type: 'string' }, limit: { type: 'integer' } },
      required: ['repo', 'limit'],
    },
  },
}
const toolQuestion = user("Call lookup_repo_status for repo 'vantrel' with limit 3.")

/** What is left of a call that was written as text. */
const containsToolCallMarkup = (text: string) =>
  /<\/?tool_(call|response)>|<\/(function|parameter)>|<(function|parameter)\s*=/i.test(text)

function judgeToolCall({ content, toolCalls }: ModelAnswer): Outcome & { readonly call?: ModelToolCall } {
  const { visibleContent } = stripThinkTags(content)
  const written = extractQwen4ToolCalls(visibleContent, indexToolParameterTypes([tool]))
  // Calls that the server has already parsed win, and the visible text is then checked as it
  // stands. Otherwise calls are read out of the text, and just the remainder is checked, so a
  // well-formed call in text isn't taken for a leak.
  const [text, calls] = toolCalls.length > 0 ? [visibleContent, toolCalls] : [written.cleanedContent, written.toolCalls]
  // Checked before the search for a call, so leftover markup is reported as a leak even when a
  // valid call was found. A stray `</function>` after a good call is enough.
  if (containsToolCallMarkup(text)) {
    const problem = 'Leaked raw <tool_call> or <function=> XML markup in visible assistant content.'
    return failed('p2_leaked_tool_xml_markup', problem, text)
  }
  // The first call decides; further ones aren't looked at.
  const [call] = calls
  if (!call) return failed('p2_missing_tool_call', 'Model did not emit a lookup_repo_status tool call.', text)
  // Arguments that give no record leave both values undefined and fail below. The comparison is
  // strict, so a `limit` of '3' as text fails where the number 3 passes.
  const { repo, limit } = parseRecord(call.argumentsJson) ?? {}
  if (call.name !== tool.function.name || repo !== 'vantrel' || limit !== 3) {
    const problem = 'Tool call name or typed arguments did not match schema.'
    return failed('p2_invalid_tool_arguments', problem, `${call.name}(${call.argumentsJson})`)
  }
  return { ...passed("Verified lookup_repo_status({repo:'vantrel', limit:3}) with zero leaked XML."), call }
}

/**
 * Replays the call as the assistant's turn, followed by the tool's answer. Both carry the same id,
 * which ties the answer to its call.
 */
const answeredCall = ({ id, name, argumentsJson }: ModelToolCall) => [
  {
    role: 'assistant',
    content: null,
    tool_calls: [{ id, type: 'function', function: { name, arguments: argumentsJson } }],
  },
  { role: 'tool', tool_call_id: id, content: JSON.stringify({ status: 'green', openIssues: 3 }) },
]

/**
 * Either value of the tool's answer will do: 'The build is green.' passes without the number of
 * issues.
 */
function judgeToolResult({ content }: ModelAnswer): Outcome {
  const { balanced, visibleContent } = stripThinkTags(content)
  if (!balanced || containsToolCallMarkup(visibleContent)) {
    return failed('p3_leaked_markup', 'Leaked XML/thinking markup in P3 post-tool response.', content)
  }
  return /green|3/i.test(visibleContent)
    ? passed('Multi-turn tool response synthesized cleanly.')
    : failed('p3_ignored_tool_result', 'Post-tool assistant answer did not incorporate tool output.', visibleContent)
}

/**
 * 391 must stand outside the thinking. A model that reaches it there but then answers 400 fails
 * with 'p4_wrong_answer'.
 */
function judgeThinking({ content }: ModelAnswer): Outcome {
  const { balanced, visibleContent } = stripThinkTags(content)
  if (!balanced) {
    const problem = 'Unclosed or stray <think> / </think> tag in assistant content.'
    return failed('p4_unclosed_or_leaked_think_tag', problem, content)
  }
  return visibleContent.includes('391')
    ? passed('Reasoning block cleanly separated and closed.')
    : failed('p4_wrong_answer', 'Visible answer after reasoning did not contain 391.', visibleContent)
}

/**
 * A function rather than a constant, so the picture is built only when P5 runs.
 */
const imageQuestion = () =>
  user([
    {
      type: 'image_url',
      image_url: { url: `data:image/png;base64,${buildSolidPngProbeImage().toString('base64')}` },
    },
    { type: 'text', text: 'What single primary color is this solid square image? Reply in one word.' },
  ])

/**
 * The word boundaries let 'Red.' pass but not 'rendered'. Unclosed thinking tags aren't a failure
 * of their own here.
 */
function judgeVision({ content }: ModelAnswer): Outcome {
  const { visibleContent } = stripThinkTags(content)
  return /\bred\b/i.test(visibleContent)
    ? passed('64x64 red PNG identified accurately.')
    : failed('p5_vision_color_mismatch', 'Vision response did not identify the 64x64 red square.', visibleContent)
}
