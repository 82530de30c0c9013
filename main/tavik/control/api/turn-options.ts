/*
 * Turns the untyped JSON body of a request into typed turn options; members of the body that
 * aren't named here are dropped.
 */
import { booleanOf, type JsonRecord, numberOf, textOf } from '#shared/json/fields.ts'
import type { AgentTavikTurnOptions, AgentTavikTurnRequest } from '../records.ts'

export const turnOptions = (body: JsonRecord): AgentTavikTurnOptions => ({
  model: textOf(body.model),
  cwd: textOf(body.cwd),
  title: textOf(body.title),
  syncUi: booleanOf(body.syncUi),
  timeoutMs: numberOf(body.timeoutMs),
})

/**
 * A missing prompt becomes the empty string, and `bypassFastPath` counts only when it is literally
 * `true`.
 */
export const turnRequest = (body: JsonRecord): AgentTavikTurnRequest => ({
  ...turnOptions(body),
  prompt: textOf(body.prompt) ?? '',
  inferenceHost: textOf(body.inferenceHost),
  executionHost: textOf(body.executionHost),
  executionCwd: textOf(body.executionCwd),
  bypassFastPath: body.bypassFastPath === true,
})
