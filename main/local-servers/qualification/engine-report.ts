/*
 * Turns an engine's own test report, whose shape varies, into the receipt that live probing also
 * ends in. Probes are read first, from a list or a record. Entries of a record are given the field
 * names of the list form, so that readProbe handles both. The verdict comes from those probes, or
 * from the report's top level when it has none. Absent fields fall back to other names or
 * defaults, while text that is no JSON throws.
 */
import { booleanOf, type JsonRecord, listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import {
  isMandatory,
  type ProbeId,
  probeIds,
  type QualificationProbeResult,
  type QualificationReceipt,
  type QualifiedSystem,
  writeReceipt,
} from './receipt.ts'
import { redactQualificationDetail } from './redact-detail.ts'

/** What engines that test a model by themselves call the tests. */
const engineProbes: Readonly<Record<ProbeId, { readonly key: string; readonly name: string }>> = {
  P1: { key: 'P1_ready_plain', name: 'Readiness & thinking-off control' },
  P2: { key: 'P2_tool_call_emit', name: 'Tool-call invocation' },
  P3: { key: 'P3_tool_roundtrip', name: 'Multi-turn tool-result round-trip' },
  P4: { key: 'P4_thinking_hygiene', name: 'Thinking tag closure & separation hygiene' },
  P5: { key: 'P5_vision_mmproj', name: 'Multimodal 64x64 red PNG check' },
  P6: { key: 'P6_throughput_receipt', name: 'Measured TTFT & tok/s receipt' },
}

/** Reads the report of an engine. Fails when it is no JSON. */
export function parseQualifyJsonReceipt(report: unknown, system: QualifiedSystem): QualificationReceipt {
  // A report that is no record counts as an empty one, which ends as not passed with
  // 'qualify_failed'.
  const told = recordOf(typeof report === 'string' ? JSON.parse(report.trim()) : report) ?? {}
  const probes = readProbes(told.probes)
  // The first record found supplies all figures; they aren't merged. A `metrics` record without a
  // decode speed therefore gives 0, even if the P6 entry holds one.
  const figures = recordOf(told.metrics) ?? recordOf(recordOf(told.probes)?.[engineProbes.P6.key]) ?? told
  // For build and GPU the engine's word beats the caller's, for the model the caller's beats the
  // engine's. With `||` an empty text falls through as well.
  const tested: QualifiedSystem = {
    ...system,
    engineBuild: textOf(told.engine_build) || system.engineBuild,
    gpuId: textOf(told.gpu_id) || system.gpuId,
    modelId: system.modelId || textOf(told.model_id) || 'qwen4-35b-a3b',
  }
  return writeReceipt(tested, {
    durationMs: positive(told, 'duration_ms', 'durationMs', 'elapsed_ms'),
    metrics: {
      coldTtftMs: positive(figures, 'cold_ttft_ms', 'coldTtftMs'),
      warmTtftMs: positive(figures, 'warm_ttft_ms', 'warmTtftMs'),
      prefillTokPerSec: positive(figures, 'prefill_tok_per_sec', 'prefillTokPerSec', 'prefill_tok_s'),
      decodeTokPerSec: positive(figures, 'decode_tok_per_sec', 'decodeTokPerSec', 'decode_tok_s'),
    },
    probes,
    judged: judgementOf(told, probes),
  })
}

/** Without single tests the engine's word counts for all of them. */
function judgementOf(told: JsonRecord, probes: readonly QualificationProbeResult[]) {
  // The first failure in the order of the probes names the code for the whole report. Skipped
  // probes don't count as failures.
  const failed = probes.find(({ status }) => status === 'fail')
  const passed = probes.length > 0 ? !failed : Boolean(told.passed ?? told.ok)
  const failureCode = failed?.failureCode ?? textOf(told.failure_code) ?? (passed ? null : 'qualify_failed')
  // With probes at hand the engine's overall verdict is left out, so a `passed: true` beside a
  // failed probe has no effect.
  if (probes.length > 0) return { failureCode }
  const capabilities = {
    chatReady: passed,
    toolsVerified: passed,
    thinkingVerified: passed,
    visionVerified: Boolean(told.vision_verified),
  }
  // Here { ok: true } gives chat, tools and thinking, but vision needs its own `vision_verified`.
  return { passed, mandatoryPassed: passed, capabilities, failureCode }
}

/** They stand in a list, or in a record by either of their names. */
function readProbes(told: unknown): QualificationProbeResult[] {
  if (Array.isArray(told)) {
    return listOf(told, (entry) => {
      const probe = recordOf(entry)
      const id = probeIds.find((known) => known === probe?.id)
      return probe && id && readProbe(id, probe)
    })
  }
  const byName = recordOf(told) ?? {}
  // Results follow the order of `probeIds`, not that of the report, and a probe that the record
  // doesn't hold gets no entry.
  return probeIds.flatMap((id) => {
    const { key, name } = engineProbes[id]
    const probe = recordOf(byName[key]) ?? recordOf(byName[id])
    return probe ? [readProbe(id, { ...probe, ...namedFields(probe, name) })] : []
  })
}

/** Such an entry tells less, and its failure under another name. */
function namedFields(probe: JsonRecord, usualName: string): JsonRecord {
  // With { status: 'fail', reason: 'no_call' } both detail and failure code become 'no_call'. A
  // reason of 'ok' is no problem, so the detail then falls back to the status.
  const reason = textOf(probe.reason)
  const problem = reason && reason !== 'ok' ? reason : undefined
  return {
    name: textOf(probe.name) ?? usualName,
    duration_ms: probe.duration_ms ?? probe.elapsed_ms,
    detail: textOf(probe.detail) ?? problem ?? textOf(probe.status) ?? 'pass',
    failure_code: probe.failure_code ?? (probe.status === 'fail' ? problem : undefined),
  }
}

function readProbe(id: ProbeId, probe: JsonRecord): QualificationProbeResult {
  // An absent or unknown status counts as 'fail', so a new word from an engine can't pass a probe
  // by accident.
  const status = (['pass', 'skipped'] as const).find((known) => known === probe.status) ?? 'fail'
  const failureCode = textOf(probe.failure_code)
  const excerpt = textOf(probe.error_excerpt) ?? textOf(probe.error)
  return {
    id,
    name: textOf(probe.name) ?? id,
    mandatory: booleanOf(probe.mandatory) ?? isMandatory(id),
    status,
    durationMs: numberOf(probe.duration_ms) ?? 0,
    detail: redactQualificationDetail(textOf(probe.detail) ?? status),
    ...(failureCode && { failureCode }),
    ...(excerpt && { errorExcerpt: redactQualificationDetail(excerpt) }),
  }
}

/** The first of these members that is a number of at least 0. */
const positive = (told: JsonRecord, ...names: readonly string[]): number =>
  names.map((name) => numberOf(told[name])).find((value) => value !== undefined && value >= 0) ?? 0
