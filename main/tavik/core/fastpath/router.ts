/*
 * Takes a prompt through vetoes, rule matching, admission, an optional lookup and rendering, and
 * ends with a verdict that either carries a finished reply or hands the prompt on to the model.
 * `evaluate` runs the whole path, and `testPrompt` runs the same path without counting. The
 * registry holds the rules and their modes, the telemetry holds the counts, and a rule that the
 * telemetry finds failing too often is switched to `shadow` here. A correction has to be looked
 * for before the new prompt is answered, because the telemetry remembers just one answer per
 * conversation.
 */
import path from 'node:path'
import type { FastPathInfo } from '#shared/contracts/turn-stats.ts'
import { decideFastPathAction, type FastPathAction, leastConfidenceBps } from './admission.ts'
import { promptBehindFullCommand } from './full-command.ts'
import {
  type FastPathLookupContext,
  type FastPathLookupProvider,
  type FastPathLookupResult,
  runLookupWithTimeout,
} from './lookup.ts'
import { detectActionVerbVeto, matchFastPathMatcher } from './match-rule.ts'
import { type FastPathMiningOptions, type FastPathMiningTurn, mineFastPathCandidates } from './mine-rules.ts'
import { type NormalizedFastPathPrompt, normalizeFastPathPrompt } from './normalize-prompt.ts'
import { type ClassifiedRule, canClassify, classifyPrompt, type FastPathR2Classifier } from './r2-classifier.ts'
import { TavikFastPathRegistry } from './registry.ts'
import { renderFastPathTemplate } from './render-template.ts'
import type { FastPathRule } from './rule.ts'
import { FastPathTelemetry } from './telemetry.ts'

export interface RouterOptions {
  /** Holds rules and counts. Without it everything stays in memory. */
  readonly folder?: string
  readonly workspaceCwd?: string
  readonly enabled?: boolean
  /**
   * Decides only whether receipts may report `prewarmTriggered`; the router starts no prewarm
   * itself.
   */
  readonly backgroundPrewarmEnabled?: boolean
}

/** In what situation a prompt comes. */
export interface FastPathSituation {
  /** How many prompts of the conversation came here before. */
  readonly turnIndex?: number
  readonly hasAttachments?: boolean
  /**
   * This and `sessionTainted` are weighed per rule, against what its preconditions allow.
   * Attachments and the eval profile end the evaluation before any rule is looked at.
   */
  readonly hasActiveSubgoals?: boolean
  readonly evalOrTbenchProfile?: boolean
  readonly sessionTainted?: boolean
}

export interface FastPathEvaluateRequest extends FastPathSituation {
  readonly prompt: string
  /**
   * The telemetry files the last answer under this id, so without it a later correction can't be
   * tied to the rule.
   */
  readonly conversationId?: string
  readonly userBypassRequested?: boolean
  /** The agent waits for an answer, and this may be it. */
  readonly hasPendingQuestionOrApproval?: boolean
  readonly lookupContext: FastPathLookupContext
  /** Nothing is counted. */
  readonly dryRun?: boolean
}

export interface FastPathReceipt extends FastPathInfo {
  /**
   * In ten thousandths, so 8500 is 85 %. Set for `micro_classified` rules only.
   */
  readonly confidenceBps?: number
  /** The model never has to hear of the exchange. */
  readonly elideFromEpochZero: boolean
}

export interface FastPathVerdict {
  readonly verdict: 'fallthrough' | 'shadow_log' | 'intercept'
  /** Only with `intercept`. */
  readonly answer?: { readonly text: string; readonly receipt: FastPathReceipt }
  /** The first rule on trial that would have answered. */
  readonly shadow?: { readonly ruleId: string; readonly reply: string }
  /**
   * Empty with `intercept`, and also for a prompt without words that nothing else stands against.
   */
  readonly vetoReasons: readonly string[]
  readonly normalizedPrompt: string
  readonly normalizedTokens: readonly string[]
  /**
   * Read when the verdict is built, so the time for lookups and the classifier is in it.
   */
  readonly elapsedMs: number
  /** The prompt without a command that was meant for the router. */
  readonly effectivePromptForLlm: string
}

/** In characters. No rule takes a prompt as long as that, and somebody may paste a whole log. */
const longestRead = 2000

/** Decides within milliseconds whether a rule may answer a prompt, and answers it. */
export class TavikFastPathRouter {
  readonly registry: TavikFastPathRegistry
  readonly telemetry: FastPathTelemetry
  readonly #enabled: boolean
  readonly #prewarms: boolean
  /** By rule; chooses among its replies. */
  readonly #answers = new Map<string, number>()
  /**
   * While this is undefined, `micro_classified` rules can't answer, since `#fitting` leaves them
   * out.
   */
  #r2Classifier: FastPathR2Classifier | undefined

  constructor(options: RouterOptions = {}) {
    const { backgroundPrewarmEnabled = true, enabled = true, folder, workspaceCwd } = options
    this.registry = new TavikFastPathRegistry({ packsDir: folder && path.join(folder, 'fastpath.d'), workspaceCwd })
    this.telemetry = new FastPathTelemetry(folder && path.join(folder, 'fastpath-telemetry.json'))
    this.#enabled = enabled
    this.#prewarms = backgroundPrewarmEnabled
  }

  /**
   * While this is false, `evaluate` falls through with `fastpath_disabled`. `mayAnswer` takes no
   * account of it.
   */
  isEnabled(): boolean {
    return this.#enabled
  }

  isBackgroundPrewarmEnabled(): boolean {
    return this.#prewarms
  }

  /** Lets a small model look at prompts that no matcher takes. */
  setR2Classifier(classifier: FastPathR2Classifier | undefined): void {
    this.#r2Classifier = classifier
  }

  /** Whether the prompt looks like one for a rule. Most don't, and nothing more needs to be found out for them. */
  mayAnswer(text: string): boolean {
    // A long text is refused outright here, whereas `evaluate` cuts it to its first 2000
    // characters and goes on.
    if (text.length > longestRead) return false
    const prompt = normalizeFastPathPrompt(text)
    if (prompt.hasCodeOrPathSignal) return false
    // Assumes the first turn, so `first_turn_only` rules count too. True is no promise: admission,
    // lookup and rendering can still turn the prompt away in `evaluate`.
    return this.#fitting(prompt, 0).length > 0 || (this.#r2Classifier !== undefined && canClassify(prompt))
  }

  async evaluate(request: FastPathEvaluateRequest): Promise<FastPathVerdict> {
    const startedAt = performance.now()
    const { conversationId, dryRun = false, turnIndex = 0 } = request
    const afterCommand = promptBehindFullCommand(request.prompt)
    const text = afterCommand ?? request.prompt
    // Only this part is normalized and searched for a correction. The classifier and
    // `effectivePromptForLlm` get the whole text, so nothing is lost for the model.
    const beginning = text.slice(0, longestRead)
    // Stands before the vetoes, so a correction counts even when the prompt itself goes to the
    // model. It must also precede a new answer, which would overwrite the one being corrected.
    if (!dryRun && conversationId) this.#noticeCorrection(conversationId, beginning)

    const prompt = normalizeFastPathPrompt(beginning)
    // A function, so that `elapsedMs` is measured when the verdict is reached and not up here.
    const verdict = (found: Pick<FastPathVerdict, 'verdict' | 'vetoReasons'> & Partial<FastPathVerdict>) => ({
      normalizedPrompt: prompt.normalizedText,
      normalizedTokens: prompt.canonicalTokens,
      elapsedMs: elapsedSince(startedAt),
      effectivePromptForLlm: text,
      ...found,
    })
    // The reasons keep the order of these keys, and all that hold are reported, not just the
    // first. A command in front of the prompt counts as a bypass, even though the command itself
    // has been cut off by now.
    const vetoReasons = Object.entries({
      fastpath_disabled: !this.#enabled,
      eval_or_tbench_profile: request.evalOrTbenchProfile,
      user_bypass_requested: request.userBypassRequested || afterCommand !== undefined,
      has_attachments: request.hasAttachments,
      has_code_or_path_signal: prompt.hasCodeOrPathSignal,
      pending_question_or_approval: request.hasPendingQuestionOrApproval,
    }).flatMap(([reason, holds]) => (holds ? [reason] : []))
    if (vetoReasons.length > 0 || prompt.wordCount === 0) return verdict({ verdict: 'fallthrough', vetoReasons })

    let shadow: FastPathVerdict['shadow']
    // Candidates are drawn one at a time. Returning from the loop closes the generator, so the
    // classifier isn't asked once a matched rule has answered.
    for await (const candidate of this.#candidates(text, prompt, turnIndex)) {
      const admitted = await this.#admit(candidate, request, prompt, startedAt)
      if (admitted?.receipt) {
        const { receipt, text } = admitted
        return verdict({ verdict: 'intercept', vetoReasons: [], answer: { text, receipt } })
      }
      // A rule on trial doesn't end the search. If rules A and B are on trial and C is active, A
      // and B each get a shadow hit, C answers, and the verdict is `intercept` without `shadow`.
      // If C were absent, the verdict would name A.
      if (admitted) shadow ??= { ruleId: candidate.rule.id, reply: admitted.text }
    }
    return shadow
      ? verdict({ verdict: 'shadow_log', vetoReasons: ['shadow_mode_only'], shadow })
      : verdict({ verdict: 'fallthrough', vetoReasons: ['no_rule_matched'] })
  }

  /** Tells how a prompt would be answered. */
  async testPrompt(prompt: string, lookupContext: FastPathLookupContext, situation: FastPathSituation = {}) {
    // `dryRun` comes after the spread, so the situation can't switch counting on.
    const { answer, elapsedMs, normalizedPrompt, normalizedTokens, shadow, verdict, vetoReasons } = await this.evaluate(
      { ...situation, prompt, lookupContext, dryRun: true },
    )
    // A rule on trial has no receipt. It is therefore reported with `ruleId` and the predicted
    // reply, but without `tier`.
    const { lookupProvider, prewarmTriggered = false, ruleId = shadow?.ruleId, tier } = answer?.receipt ?? {}
    const predictedReply = answer?.text ?? shadow?.reply
    return {
      matched: verdict !== 'fallthrough',
      verdict,
      normalizedPrompt,
      normalizedTokens,
      vetoReasons,
      ...(tier && { tier }),
      ...(ruleId && { ruleId }),
      ...(lookupProvider && { lookupProvider }),
      ...(predictedReply && { predictedReply }),
      elapsedMs: hundredths(elapsedMs),
      wouldPrewarmSnapshotA: prewarmTriggered,
    }
  }

  /** The person wants a model's answer instead. A rule that often disappoints is put on trial. */
  recordExplicitEscalation(ruleId: string): { readonly demoted: boolean } {
    const rule = this.registry.getRule(ruleId)
    // A rule that the registry doesn't know counts as not pinned, and its escalation is recorded
    // all the same.
    const demoted = this.telemetry.recordExplicitEscalation(ruleId, rule?.pinned === true)
    // The check for `active` keeps a disabled rule from being brought back as one on trial.
    if (demoted && rule?.mode === 'active') this.registry.setRuleMode(ruleId, 'shadow')
    return { demoted }
  }

  mineCandidates(turns: readonly FastPathMiningTurn[], options: FastPathMiningOptions = {}) {
    // `existingRules` comes last, so the registry's rules win over any that the options bring
    // along.
    return mineFastPathCandidates(turns, { ...options, existingRules: this.registry.listRules() })
  }

  #noticeCorrection(conversationId: string, text: string): void {
    // Yields a rule only when the prompt corrects a recent fast answer in this conversation.
    // `demoted` stays false for a rule that was pinned when it answered.
    const corrected = this.telemetry.checkImplicitCorrection(conversationId, text)
    if (corrected?.demoted) this.registry.setRuleMode(corrected.ruleId, 'shadow')
  }

  /** In the order in which they may answer. Only what no matcher answers is worth a classifier's time. */
  async *#candidates(
    text: string,
    prompt: NormalizedFastPathPrompt,
    turnIndex: number,
  ): AsyncGenerator<ClassifiedRule> {
    // A matcher either takes a prompt or doesn't, hence the full 10,000 of 10,000.
    for (const rule of this.#fitting(prompt, turnIndex)) yield { rule, confidenceBps: 10_000 }
    if (!this.#r2Classifier || !canClassify(prompt)) return
    // Gets the usable rules rather than the fitting ones, because no matcher has taken part in the
    // choice. What it names still has to pass `#admit`.
    const named = await classifyPrompt(this.#r2Classifier, text, this.#usable(turnIndex))
    if (named) yield named
  }

  #usable(turnIndex: number): readonly FastPathRule[] {
    // Rules in `shadow` mode stay in, otherwise they could gather no shadow hits. A
    // `first_turn_only` rule passes with `turnIndex` 0 and is dropped from 1 on.
    return this.registry
      .listRules()
      .filter(
        ({ mode, preconditions: { turnScope } }) =>
          mode !== 'disabled' && !(turnScope === 'first_turn_only' && turnIndex > 0),
      )
  }

  /** The rules whose matcher takes the prompt. */
  #fitting(prompt: NormalizedFastPathPrompt, turnIndex: number): readonly FastPathRule[] {
    return this.#usable(turnIndex).filter(
      ({ matcher, preconditions: { maxWords }, tier }) =>
        tier !== 'micro_classified' && prompt.wordCount <= maxWords && matchFastPathMatcher(matcher, prompt),
    )
  }

  /** Undefined when the rule doesn't answer after all. Only a real answer has a receipt. */
  async #admit(
    { confidenceBps, rule }: ClassifiedRule,
    request: FastPathEvaluateRequest,
    prompt: NormalizedFastPathPrompt,
    startedAt: number,
  ): Promise<{ readonly text: string; readonly receipt?: FastPathReceipt } | undefined> {
    const { id, lookup, tier } = rule
    const needsLookup = lookup.providerId !== 'none'
    const provider = this.registry.getLookupProvider(lookup.providerId)
    // Without its provider the rule gives way even if its fallback is `render_without_lookup`;
    // that fallback covers a lookup that fails, not one that can't be started.
    if (needsLookup && !provider) return undefined
    // Decided before the lookup, so a rule that isn't admitted never sets its provider to work.
    const action = actionFor({ confidenceBps, rule }, request, prompt, provider)
    if (action !== 'intercept' && action !== 'shadow_log') return undefined

    const needsModel = lookup.fallbackBehavior === 'fallthrough_llm'
    let variables: FastPathLookupResult['variables'] = {}
    if (provider) {
      const found = await runLookupWithTimeout(provider, request.lookupContext, lookup.timeoutMs)
      // With `render_without_lookup` a failed lookup goes on with the variables that came back,
      // and the gaps are tolerated below.
      if (!found.ok && needsModel) return undefined
      variables = found.variables
    }
    const isCounted = !request.dryRun
    // Dry runs render with 0, whatever was answered before. A rule on trial reads the number but
    // doesn't advance it, so only active rules move on to their next reply.
    const invocation = isCounted ? (this.#answers.get(id) ?? 0) : 0
    // No `await` lies between reading and writing the number, so two prompts evaluated at the same
    // time can't get the same one.
    if (isCounted && action === 'intercept') this.#answers.set(id, invocation + 1)
    const { missingVariables, text } = renderFastPathTemplate(rule.render, variables, invocation)
    // An empty reply is no answer under either fallback. Missing variables stop only a rule that
    // falls back to the model.
    if (!text || (missingVariables.length > 0 && needsModel)) return undefined

    if (action === 'shadow_log') {
      if (isCounted) this.telemetry.recordShadowHit(id)
      return { text }
    }
    const elapsedMs = elapsedSince(startedAt)
    if (isCounted) {
      const { conversationId } = request
      // Also makes this the answer that the conversation's next prompts may correct. `isPinned` is
      // passed along because the telemetry doesn't know the rules.
      this.telemetry.recordHit({ ruleId: id, isPinned: rule.pinned === true, conversationId, elapsedMs })
    }
    return {
      text,
      receipt: {
        ruleId: id,
        tier,
        ...(needsLookup && { lookupProvider: lookup.providerId }),
        elapsedMs: hundredths(elapsedMs),
        ...(tier === 'micro_classified' && { confidenceBps }),
        prewarmTriggered: this.#prewarms && rule.postReplyHint === 'prewarm_snapshot_a',
        elideFromEpochZero: tier === 'reflex_canned',
      },
    }
  }
}

/** What the rule may do with the prompt. */
function actionFor(
  { confidenceBps, rule: { mode, preconditions, tier } }: ClassifiedRule,
  request: FastPathEvaluateRequest,
  prompt: NormalizedFastPathPrompt,
  provider: FastPathLookupProvider | undefined,
): FastPathAction {
  // Gathers facts about rule, request, prompt and provider, and leaves the weighing to the
  // admission. Without a provider the three lookup flags are false. A provider counts as outside
  // the workspace only if `workspaceConfined` is exactly false, not if it is left undefined.
  return decideFastPathAction({
    tier,
    ruleMode: mode,
    lookupMutates: provider?.mutates ?? false,
    executesArbitraryShell: provider?.executesArbitraryShell ?? false,
    lookupOutsideWorkspace: provider?.workspaceConfined === false,
    evalOrTbenchProfile: request.evalOrTbenchProfile === true,
    userBypassRequested: request.userBypassRequested === true,
    hasAttachments: request.hasAttachments === true,
    hasCodeOrPathSignal: prompt.hasCodeOrPathSignal,
    hasActionVerbVeto: detectActionVerbVeto(prompt, preconditions.whitelistedActionVerbs),
    hasActiveSubgoalContinuationRisk: request.hasActiveSubgoals === true && !preconditions.allowWhenActiveSubgoals,
    promptChars: prompt.rawCharCount,
    ruleMaxChars: preconditions.maxChars,
    confidenceBps,
    ruleMinConfidenceBps: preconditions.minConfidenceBps ?? leastConfidenceBps,
    sessionTainted: request.sessionTainted === true,
    ruleAllowsTainted: preconditions.allowWhenTainted,
  })
}

/**
 * In milliseconds and at least 0.05, so that even an instant answer shows a time above zero after
 * rounding.
 */
const elapsedSince = (startedAt: number) => Math.max(0.05, performance.now() - startedAt)

/**
 * Rounds to two decimals: 3.14159 becomes 314 and then 3.14.
 */
const hundredths = (value: number) => Math.round(value * 100) / 100
