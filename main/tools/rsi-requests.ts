/*
 * Holds the `rsi` tools as a table and turns a model's call of one into a request for the cloud,
 * without sending it. An entry joins the description and arguments with the cloud's action and an
 * `input` function, which picks its values from `RsiArguments`. `buildRsiInvokeArgs` wraps the raw
 * arguments, checks the loop id first, then calls `input` and drops what is undefined.
 */
import type { JsonRecord } from '#shared/json/fields.ts'
import { RsiArguments } from './rsi-arguments.ts'

/** What the cloud is asked to do. */
export interface RsiRequest {
  readonly action: string
  /**
   * Read from whatever the model gave; the `arguments` of the tools don't list it.
   */
  readonly scope?: string
  readonly scope_id?: string
  readonly input: JsonRecord
}

/**
 * `arguments` lists one spelling of each value, while `input` may accept more, such as `goal` for
 * `goal_statement`.
 */
export interface RsiTool {
  readonly description: string
  /** The type of each. */
  readonly arguments: Readonly<Record<string, 'string' | 'number' | 'boolean'>>
  /** It can't do without `loop_id`. */
  readonly needsLoop?: true
  readonly readOnly?: true
  readonly action: string
  /** Whatever else the model has given goes to the cloud, too. */
  readonly passesAll?: true
  /**
   * May leave values undefined, as they are dropped later, and may throw when something besides
   * the loop id is missing.
   */
  readonly input: (args: RsiArguments) => JsonRecord
}

/**
 * Two ways to give one value: both end up in `monthlyCapUsdMicros`, where micros go first.
 */
const cap = { monthly_cap_usd: 'number', monthly_cap_usd_micros: 'number' } as const
const loop = { loop_id: 'string' } as const

export const rsiTools: Readonly<Record<string, RsiTool>> = {
  rsi_onboard: {
    description:
      'Synthesize a sealed Dev/Confirm/Vault RSI benchmark (T1-T6), verify 403 holdout isolation, run Day-Zero Null/CV calibration, and configure a monthly Cloud USD Credit cap.',
    arguments: {
      goal_statement: 'string',
      slug: 'string',
      title: 'string',
      template: 'string',
      ...cap,
      workspace_dir: 'string',
      conversation_id: 'string',
      project_id: 'string',
    },
    action: 'vantrel.rsi_chat.onboard',
    passesAll: true,
    // These are laid over the raw arguments, so a given `goal` is sent twice, as `goal` and as
    // `goalStatement`.
    input: (args) => ({
      goalStatement: args.text('goal_statement', 'goalStatement', 'goal'),
      slug: args.text('slug'),
      title: args.text('title', 'targetTitle', 'target_title'),
      template: args.template,
      monthlyCapUsdMicros: args.monthlyCapMicros,
      workspaceDir: args.workspaceDir,
      conversationId: args.conversationId,
      projectId: args.text('project_id', 'projectId'),
      benchmarkId: args.text('benchmark_id', 'benchmarkId'),
    }),
  },
  rsi_start: {
    description:
      "Apply an optional monthly Cloud USD Credit cap and start a calibrated RSI loop's autonomous RRULE shift schedule.",
    needsLoop: true,
    arguments: { ...loop, ...cap, rrule: 'string', conversation_id: 'string' },
    action: 'vantrel.rsi_chat.start',
    // `rsi_start` doesn't pass everything on, so only these four can reach the cloud as input. A
    // cap that wasn't given is absent, not 0.
    input: (args) => ({
      loopId: args.loopId,
      monthlyCapUsdMicros: args.monthlyCapMicros,
      rrule: args.text('rrule'),
      conversationId: args.conversationId,
    }),
  },
  rsi_run_shift: {
    description:
      'Execute one bounded 5-stage autonomous RSI shift (Budget Gate -> Explorer Autopsy -> Proposer Single-Causal Mutation -> Rung 0..3 Scorer/Judge -> Refinery Promote or Rollback).',
    needsLoop: true,
    arguments: { ...loop, workspace_dir: 'string', conversation_id: 'string', timeout_ms: 'number' },
    action: 'vantrel.rsi.run_shift',
    passesAll: true,
    // The keys are in snake case here, unlike in the other tools, and so replace raw values of the
    // same name: a `timeout_ms` of 90000.7 is sent as 90000.
    input: (args) => ({
      loop_id: args.loopId,
      workspace_dir: args.workspaceDir,
      conversation_id: args.conversationId,
      timeout_ms: args.timeoutMs,
    }),
  },
  rsi_status: {
    description:
      'Query live RSI loop Baseline -> Champion trajectory, Cloud USD Credit spend vs monthly cap, cutoff state, and verified promotion receipts.',
    arguments: loop,
    readOnly: true,
    action: 'vantrel.rsi_chat.status',
    // The one tool that doesn't need a loop id; without it the input is empty.
    input: (args) => ({ loopId: args.loopId }),
  },
  rsi_pause: {
    description: "Pause an active RSI loop's autonomous shift schedule.",
    needsLoop: true,
    arguments: loop,
    action: 'vantrel.rsi_chat.pause',
    input: (args) => ({ loopId: args.loopId }),
  },
  rsi_resume: {
    description: 'Resume a paused RSI loop and return updated Cloud USD Credit telemetry.',
    needsLoop: true,
    arguments: { ...loop, conversation_id: 'string' },
    action: 'vantrel.rsi_chat.resume',
    input: (args) => ({ loopId: args.loopId, conversationId: args.conversationId }),
  },
  rsi_set_cap: {
    description:
      "Update an RSI loop's monthly Cloud USD Credit cap ($XX.XX) and optional reserve floor, auto-resuming if paused on monthly cutoff.",
    needsLoop: true,
    arguments: { ...loop, ...cap, reserve_floor_usd_micros: 'number', auto_resume: 'boolean' },
    action: 'vantrel.rsi_chat.set_cap',
    // Unlike in `rsi_start`, the cap is required, and 0 or less counts as missing. When the loop
    // id is missing as well, that error comes first, since it is checked before this runs.
    input(args) {
      if (!args.monthlyCapMicros) {
        throw new Error('rsi_set_cap: monthly_cap_usd or monthly_cap_usd_micros is required')
      }
      return {
        loopId: args.loopId,
        monthlyCapUsdMicros: args.monthlyCapMicros,
        reserveFloorUsdMicros: args.reserveFloorMicros,
        autoResume: args.autoResume,
      }
    },
  },
}

/** Throws when something is missing that the tool can't do without. */
export function buildRsiInvokeArgs(
  name: string,
  tool: RsiTool,
  given: JsonRecord,
  conversationId?: string,
): RsiRequest {
  const args = new RsiArguments(given, conversationId)
  // Checks the id as it was resolved, so `loopId` or `slug` will do, although the message names
  // only `loop_id`.
  if (tool.needsLoop && !args.loopId) throw new Error(`${name}: loop_id is required`)
  // In `input` the order of the spreads matters: converted values replace raw ones of the same
  // name. Unset ones have to be gone by then, or their undefined would wipe out a raw value.
  // Without `passesAll`, the first spread adds nothing.
  return {
    action: tool.action,
    scope: args.text('scope'),
    scope_id: args.text('scope_id', 'scopeId'),
    input: { ...(tool.passesAll && given), ...withoutUnset(tool.input(args)) },
  }
}

/**
 * Only undefined is dropped. A false or 0 was given on purpose and stays, such as `autoResume:
 * false`.
 */
const withoutUnset = (input: JsonRecord) =>
  Object.fromEntries(Object.entries(input).filter(([, value]) => value !== undefined))
