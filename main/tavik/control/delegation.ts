/*
 * Runs a task with an outside coding agent and gives back an outcome with a receipt. `delegate`
 * lets an optional escalation check and then the gate decide, and a refusal from either ends in a
 * receipt without an agent turn. What passes works straight in the project folder, or in a
 * worktree whose diff is exported, checked, perhaps proven by a command, repaired at most once and
 * landed as a patch. Each task has its own Delegation, which gathers `facts` and cost until `#end`
 * lays them over the receipt's defaults; the handles are shared between tasks. Work that can't
 * land stays in the worktree, and the receipt or the error says where.
 */
import path from 'node:path'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { redactBriefSecrets } from '../../base/brief-redaction.ts'
import { type Environment, resolveLoginShellEnv } from '../../base/processes/login-shell-env.ts'
import type { FileOperationLockManager } from '../../exec/workspace/file-locks.ts'
import { harnessFolders } from '../../harness/folders.ts'
import { type DelegateMode, normalizeDelegateMode } from '../core/delegate-calls.ts'
import { type CascadeContext, evaluateTwoGateEscalation, type TaintState } from '../core/escalation.ts'
import { type AuthorityDecision, evaluateDelegateGate } from '../core/gates.ts'
import type { TavikSymbolicStateLedger } from '../core/ledger.ts'
import { runDelegateVerifyCommand } from '../core/quarantine.ts'
import { buildDelegationBrief } from './delegation-brief.ts'
import { type DiffVerdict, type ParsedDiff, parseUnifiedDiffHunks, verifyDelegateDiff } from './delegation-diff.ts'
import { buildDelegateEnvironment } from './delegation-environment.ts'
import { type DelegateHandle, DelegateHandles } from './delegation-handles.ts'
import { landPatch } from './delegation-landing.ts'
import { agentNames, type DelegateTarget, type OutsideAgents, runDelegateTurn } from './delegation-turn.ts'
import { createQuarantinedWorktree, type QuarantinedWorktree } from './quarantined-worktree.ts'

export interface DelegateRequest {
  readonly parentSessionId: string
  readonly target: DelegateTarget
  readonly prompt: string
  readonly description?: string
  /** Default: in a copy of the project, whose changes land when they pass. */
  readonly mode?: string
  /** Proves the work. The person must have allowed it before. */
  readonly verifyCommand?: string
  /** Whom to go on with: a handle, or the id of a run. */
  readonly sessionHandleOrId?: string
  readonly model?: string
  readonly effort?: string
  /**
   * Handed to each turn as it stands, so a repair turn is given the same figure again, not what
   * the first turn left over.
   */
  readonly maxBudgetUsd?: number
  readonly repoRootCwd: string
  /**
   * Counts as 'clean' when left out, both for the gates and in the receipt.
   */
  readonly taintState?: TaintState
  /** The person has said yes to what the gate asks. */
  readonly userApprovedAsk?: boolean
  readonly ledger?: TavikSymbolicStateLedger
  /** With it the task may be left to the model here. */
  readonly cascadeContext?: CascadeContext
  readonly signal?: AbortSignal
  /** Hears of the copy of the project as soon as there is one. */
  readonly onCopy?: (folder: string) => void
  /** Called before the work lands in these files. Gives what is to be called after it. */
  readonly keepFiles?: (paths: readonly string[]) => Promise<() => Promise<void>>
}

export interface DelegationOutcome {
  /**
   * False when the task was refused, failed its checks or met a conflict; these come back as
   * outcomes and aren't thrown. A run that changed nothing is still true.
   */
  readonly ok: boolean
  readonly summaryText: string
  readonly unifiedDiffPreview: string
  readonly verifyOutput: string
  readonly receipt: DelegationReceipt
}

export interface DelegationReceipt {
  readonly schema: 'vantrel.agent-tavik.delegation.v1'
  readonly version: 1
  readonly parentSessionId: string
  readonly handle: string
  /** Of the run; `denied_` or `stay_local_` and the handle when there was none. */
  readonly subagentId: string
  /** The other agent's own name for its conversation. */
  readonly providerSessionId: string | null
  readonly target: DelegateTarget
  readonly model: string | null
  readonly mode: DelegateMode
  readonly policyDecision: AuthorityDecision['decision']
  readonly taintState: TaintState
  readonly secretScrubbed: true
  /**
   * Of the brief built last. Each building sets the number anew, so a task that builds its brief
   * several times doesn't count a secret twice.
   */
  readonly secretsRedactedCount: number
  /** Where the work lies that hasn't landed. Nobody removes it. */
  readonly worktreePath: string | null
  /**
   * Stays empty when the patch is empty, and for work done straight in the project, where no diff
   * is taken.
   */
  readonly changedFiles: readonly string[]
  readonly diffLineCount: number
  readonly classEDiffReceiptSha256: string | null
  readonly localVerifyCommand: string | null
  /**
   * Null when no command ran, even if `localVerifyCommand` names one.
   */
  readonly localVerifyExitCode: number | null
  readonly repairAttempted: boolean
  readonly patchLandingStatus: PatchLanding
  /**
   * The sum of the turns that came to an end, a repair included.
   */
  readonly costUsd: number
  readonly durationMs: number
  readonly completedAtMs: number
}

/**
 * Where the work ended up. `denied` and the two `kept_worktree_` values go with `ok: false`, the
 * others with `ok: true`.
 */
export type PatchLanding =
  | 'denied'
  | 'read_only'
  | 'in_place_completed'
  | 'no_changes'
  | 'kept_worktree_verify_failed'
  | 'kept_worktree_apply_conflict'
  | 'applied_cleanly'

export interface DelegationOptions {
  readonly agents: OutsideAgents
  /** The same that all tools use. */
  readonly fileLocks: Pick<FileOperationLockManager, 'acquireExclusiveLock'>
  /** Default: that of the person's login shell. */
  readonly resolveEnv?: () => Promise<Environment>
}

/**
 * In characters. Cuts the diff preview of the outcome and the command output shown to the agent
 * for a repair; the hash and the list of files come from the whole diff.
 */
const longestPreview = 4000
/**
 * For the excerpt within the summary; `verifyOutput` carries the output at full length.
 */
const longestCounterexample = 280

/** Hands tasks to other coding agents, and keeps hold of the project while they work. */
export class TavikSovereignDelegateOrchestrator {
  readonly #options: DelegationOptions
  /**
   * Lives as long as the orchestrator, because a later request may name a handle from an earlier
   * one. `#ask` writes the id of the run onto the handle it was given.
   */
  readonly #handles = new DelegateHandles()

  constructor(options: DelegationOptions) {
    this.#options = options
  }

  /** Fails when the copy can't be made, or when the other agent doesn't come to an end. */
  async delegate(request: DelegateRequest): Promise<DelegationOutcome> {
    const { cascadeContext, parentSessionId, sessionHandleOrId, target, taintState = 'clean' } = request
    const mode = normalizeDelegateMode(request.mode)
    const handle = this.#handles.resolve(parentSessionId, target, sessionHandleOrId)
    const work = new Delegation(this.#options, request, mode, handle)
    // An agent that isn't there gives undefined here, which counts as not connected just like one
    // that is switched off.
    const gateInput = { delegateConnected: this.#options.agents[target]?.getConfig().enabled === true, mode }

    // Comes before the gate, since a task that stays here needs no leave to go out. Any decision
    // but `stay_local` goes on to the gate, so escalating doesn't replace its answer.
    if (cascadeContext) {
      const { decision, reason } = evaluateTwoGateEscalation({ ...gateInput, taintState, ...cascadeContext })
      if (decision === 'stay_local') {
        const summary = `[Tavik Confidence Cascade: STAY_LOCAL] ${reason} — keeping task local on Qwen4 ($0.00).`
        return work.refuse('deny', summary, 'stay_local')
      }
    }
    const gate = evaluateDelegateGate({
      ...gateInput,
      tainted: taintState === 'tainted',
      configuredDecision: 'allow',
      secretScrubbed: true,
      insideWorkspace: true,
    })
    // A yes from the person lifts an 'ask' but not a 'deny': with `userApprovedAsk` set, 'ask'
    // goes on and 'deny' is still refused.
    if (gate.decision === 'deny' || (gate.decision === 'ask' && !request.userApprovedAsk)) {
      const summary = `[Tavik Authority Delegate Gate: ${gate.decision.toUpperCase()}] ${gate.reason}`
      return work.refuse(gate.decision, summary, 'denied')
    }
    // Either 'allow' or an 'ask' the person agreed to. Without this line the receipt would fall
    // back to 'allow' and hide that somebody had to be asked.
    work.facts.policyDecision = gate.decision
    // The other modes work on the project folder itself, so they have no diff to check and nothing
    // to land.
    return mode === 'worktree_patch' ? work.inCopy() : work.inProject()
  }
}

/**
 * The receipt with each field optional and writable, so that it can be filled in piece by piece.
 */
type Facts = { -readonly [Name in keyof DelegationReceipt]?: DelegationReceipt[Name] }

/** What has come of the work in the copy. */
interface Checked {
  readonly patch: Uint8Array
  readonly diff: string
  readonly parsed: ParsedDiff
  readonly verdict: DiffVerdict
  /** Null when there was nothing to run. */
  readonly proof: { readonly exitCode: number; readonly output: string } | null
}

/** One task on its way. */
class Delegation {
  readonly #options: DelegationOptions
  readonly #request: DelegateRequest
  readonly #mode: DelegateMode
  readonly #handle: DelegateHandle
  readonly #description: string
  readonly #startedAtMs = Date.now()
  /**
   * Kept apart from `facts` because it grows with each turn, while a fact is replaced by the newer
   * one.
   */
  #costUsd = 0
  /** Of the receipt, as they become known. */
  readonly facts: Facts = {}

  constructor(options: DelegationOptions, request: DelegateRequest, mode: DelegateMode, handle: DelegateHandle) {
    this.#options = options
    this.#request = request
    this.#mode = mode
    this.#handle = handle
    // A description of blanks counts as none, and the agent's name and the mode stand in for it.
    this.#description = request.description?.trim() || `${agentNames[request.target]} ${mode} delegation`
  }

  /**
   * Ends the task without a turn, so the cost stays 0. A handle that already belongs to a run
   * keeps that run's id; otherwise the id is made from `word`, so a handle `sub-01` that was
   * denied gives `denied_sub-01`.
   */
  refuse(policyDecision: AuthorityDecision['decision'], summary: string, word: string): DelegationOutcome {
    const subagentId = this.#handle.subagentId || `${word}_${this.#handle.name}`
    this.#briefFor(this.#request.repoRootCwd) // counts the secrets
    return this.#end(false, summary, 'denied', { policyDecision, subagentId })
  }

  /**
   * Once the turn returns, this counts as done: the verify command goes into the brief, but it
   * isn't run here. A turn that fails throws through to the caller.
   */
  async inProject(): Promise<DelegationOutcome> {
    const { prompt } = this.#briefFor(this.#request.repoRootCwd)
    const summary = await this.#ask(prompt, this.#request.repoRootCwd)
    return this.#end(true, summary, this.#mode === 'read_only' ? 'read_only' : 'in_place_completed')
  }

  async inCopy(): Promise<DelegationOutcome> {
    const { onCopy, parentSessionId, repoRootCwd, target } = this.#request
    // Stands before the `try`, because as long as this fails there is no copy to look into or to
    // remove.
    const copy = await createQuarantinedWorktree(repoRootCwd, target, harnessFolders().worktreesOf(parentSessionId))
    onCopy?.(copy.root)
    try {
      const outcome = await this.#workIn(copy)
      // The path in the receipt decides: null means that nothing is left in the copy that somebody
      // may still need. A kept path stays valid because the copy is then not removed.
      if (outcome.receipt.worktreePath === null) await copy.remove()
      return outcome
    } catch (error) {
      // Who dies or is stopped in the middle may have worked for an hour.
      if (await copy.holdsWork()) throw new Error(`${messageOf(error)}\nPreserved worktree at ${copy.root}.`)
      await copy.remove()
      throw error
    }
  }

  /**
   * Ask, check, and land at once if there was no proof or it exited with 0. A proof that exits
   * with 1 leads to one repair and a second check, and that result goes to `#land` whatever it is.
   * A diff refused by its verdict has no proof on the first check, so it gets no repair.
   */
  async #workIn(copy: QuarantinedWorktree): Promise<DelegationOutcome> {
    const summary = await this.#ask(this.#briefFor(copy.folder).prompt, copy.folder)
    const checked = await this.#check(copy)
    if (!checked.proof || checked.proof.exitCode === 0) return this.#land(copy, summary, checked)
    const repaired = await this.#repair(copy, checked.proof)
    // When the repair turn failed, the first summary stands. The old proof goes along so that a
    // second check which runs no command still carries the failure, not null.
    return this.#land(copy, repaired ?? summary, await this.#check(copy, checked.proof))
  }

  /**
   * Takes the state of the copy as a patch and judges it. `before` is the proof to fall back on
   * when the command isn't run.
   */
  async #check(copy: QuarantinedWorktree, before: Checked['proof'] = null): Promise<Checked> {
    const { signal, verifyCommand = '' } = this.#request
    // Exported before the command runs, so files which the command writes aren't part of this
    // patch.
    const { diff, lineCountOf, patch } = await copy.exportDelta()
    const parsed = parseUnifiedDiffHunks(diff)
    const verdict = await verifyDelegateDiff(parsed, lineCountOf)
    // The command runs for a diff that passed its verdict, has content and comes with a command
    // that isn't blank.
    const hasProof = verdict.ok && patch.length > 0 && verifyCommand.trim() !== ''
    const proof = hasProof ? await runDelegateVerifyCommand(verifyCommand, copy.folder, { signal }) : before
    return { patch, diff, parsed, verdict, proof }
  }

  /** Shows the other agent why its work doesn't pass. What it has done so far counts even when this fails. */
  async #repair(copy: QuarantinedWorktree, proof: NonNullable<Checked['proof']>): Promise<string | undefined> {
    const { verifyCommand } = this.#request
    // Set before the turn, so the receipt tells of the attempt even if the turn fails.
    this.facts.repairAttempted = true
    // Cut to its first 4000 characters and redacted before it goes to the other agent. Silent
    // commands get a placeholder, so the block in the prompt isn't empty.
    const output = redactBriefSecrets(proof.output.slice(0, longestPreview)).text || '(no stdout/stderr)'
    const prompt = [
      `[Tavik Judge Channel-Break — Objective Verification Failed (exit ${proof.exitCode})]`,
      `Command: ${verifyCommand}`,
      'Objective output:',
      ...['```', output, '```'],
      `Fix the root cause inside this worktree so \`${verifyCommand}\` exits 0.`,
    ].join('\n')
    try {
      // Goes through `#ask` in the same folder, with the run id which the first turn left on the
      // handle.
      return await this.#ask(prompt, copy.folder, ' (1-shot verify repair)')
    } catch (error) {
      // Swallowed, also when the task was stopped: the caller gets undefined and checks what lies
      // in the copy. A stop is noticed again before anything lands.
      logNonFatalError('tavik', error, 'repair-delegation')
    }
  }

  /**
   * Decides in a fixed order: nothing changed, failed checks, stopped, conflict, landed. The
   * project's files aren't touched before `landPatch`.
   */
  async #land(copy: QuarantinedWorktree, summary: string, checked: Checked): Promise<DelegationOutcome> {
    const { diff, parsed, patch, proof, verdict } = checked
    const within = await copy.repositoriesWithWork()
    // Work in repositories inside the copy isn't landed with the patch. Naming the path here keeps
    // `inCopy` from removing the copy, even when the rest lands cleanly or there is no patch at
    // all.
    const left = within.length > 0 ? { worktreePath: copy.root } : {}
    const all =
      within.length > 0
        ? `${summary}\n\n[Tavik Patch Quarantine] What was done in ${within.join(', ')} belongs to a repository of its own, and has not landed. Preserved worktree at ${copy.root}.`
        : summary
    const told = { unifiedDiffPreview: diff.slice(0, longestPreview), verifyOutput: proof?.output ?? '' }
    this.facts.classEDiffReceiptSha256 = verdict.sha256Receipt
    this.facts.localVerifyExitCode = proof?.exitCode ?? null
    if (patch.length === 0) return this.#end(true, all, 'no_changes', left, { ...told, unifiedDiffPreview: '' })

    this.facts.changedFiles = parsed.changedFiles
    this.facts.diffLineCount = parsed.lineCount
    // Ends with the path of the copy in the receipt, which is what makes `inCopy` leave it in
    // place.
    const keep = (landing: PatchLanding, reason: string) =>
      this.#end(false, `${summary}\n\n${reason}`, landing, { worktreePath: copy.root }, told)
    // The verdict counts on its own, with or without a command. With a good verdict and no proof
    // at all, the patch goes on to land.
    if (!verdict.ok || (proof && proof.exitCode !== 0)) {
      const counterexample = verdict.ok
        ? `Local verifyCommand (${this.#request.verifyCommand}) exited ${proof?.exitCode}: ${proof?.output.slice(0, longestCounterexample)}`
        : verdict.reason
      return keep(
        'kept_worktree_verify_failed',
        `[Tavik Patch Quarantine] Verification failed (${counterexample}). Preserved worktree at ${copy.root} without mutating ${copy.checkout}.`,
      )
    }
    const { keepFiles, signal } = this.#request
    // The last look at the signal before landing begins. The error goes to `inCopy`, which keeps
    // the copy if it holds work.
    signal?.throwIfAborted()
    // Diff paths are relative to the checkout: `src/a.ts` under `/project` becomes
    // `/project/src/a.ts`, which is what `keepFiles` gets.
    const paths = parsed.changedFiles.map((file) => path.join(copy.checkout, file))
    const conflict = await landPatch(copy.checkout, patch, this.#options.fileLocks, {
      signal,
      keep: keepFiles && (() => keepFiles(paths)),
    })
    // Undefined means that the patch has landed; otherwise it's the text of the conflict.
    if (conflict !== undefined) {
      return keep(
        'kept_worktree_apply_conflict',
        `[Tavik Patch Conflict] ${conflict}. Preserved worktree at ${copy.root}.`,
      )
    }
    return this.#end(true, all, 'applied_cleanly', left, told)
  }

  /**
   * One turn of the other agent, for the first task and for the repair alike. An empty run id is
   * passed as undefined, and the brief is built anew for the folder. What the turn reports goes
   * into the handle, the facts and the cost; if it throws, none of them change.
   */
  async #ask(prompt: string, cwd: string, note = ''): Promise<string> {
    const { agents, resolveEnv = resolveLoginShellEnv } = this.#options
    const { effort, maxBudgetUsd, model, parentSessionId, signal, target } = this.#request
    const usesApiKey = agents[target]?.getConfig().authMode === 'api_key'
    const turn = await runDelegateTurn(agents, {
      target,
      parentSessionId,
      prompt,
      cwd,
      mode: this.#mode,
      model,
      effort,
      maxBudgetUsd,
      signal,
      brief: this.#briefFor(cwd).text,
      description: `${this.#description}${note}`,
      subagentId: this.#handle.subagentId || undefined,
      environment: buildDelegateEnvironment(await resolveEnv(), { usesApiKey }),
    })
    // Must be set before a repair, which reads it from here to name the same run.
    this.#handle.subagentId = turn.subagentId
    this.facts.providerSessionId = turn.agentSessionId
    this.facts.model = turn.model
    // A negative cost counts as 0. A first turn of 0.30 and a repair of 0.12 make 0.42.
    this.#costUsd += Math.max(0, turn.costUsd)
    return turn.summaryText
  }

  /**
   * Has a side effect: it also records how many secrets were redacted. `refuse` calls it for that
   * alone.
   */
  #briefFor(folder: string) {
    const { ledger, prompt, verifyCommand } = this.#request
    const brief = buildDelegationBrief({
      prompt,
      description: this.#description,
      mode: this.#mode,
      verifyCommand,
      ledger,
      folder,
    })
    this.facts.secretsRedactedCount = brief.redactedSecrets
    return brief
  }

  /**
   * Builds the receipt in three layers, each over the one before: defaults from the request,
   * `this.facts` gathered on the way, then `facts` of this ending. A request for one model thus
   * shows the model the turn reported, and the made-up id of a refusal replaces the handle's empty
   * one.
   */
  #end(
    ok: boolean,
    summaryText: string,
    patchLandingStatus: PatchLanding,
    facts: Facts = {},
    told = { unifiedDiffPreview: '', verifyOutput: '' },
  ): DelegationOutcome {
    const { model, parentSessionId, taintState = 'clean', target, verifyCommand } = this.#request
    const completedAtMs = Date.now()
    const receipt: DelegationReceipt = {
      schema: 'vantrel.agent-tavik.delegation.v1',
      version: 1,
      parentSessionId,
      handle: this.#handle.name,
      subagentId: this.#handle.subagentId,
      providerSessionId: null,
      target,
      model: model ?? null,
      mode: this.#mode,
      policyDecision: 'allow',
      taintState,
      secretScrubbed: true,
      secretsRedactedCount: 0,
      worktreePath: null,
      changedFiles: [],
      diffLineCount: 0,
      classEDiffReceiptSha256: null,
      localVerifyCommand: verifyCommand?.trim() || null,
      localVerifyExitCode: null,
      repairAttempted: false,
      patchLandingStatus,
      costUsd: this.#costUsd,
      durationMs: Math.max(0, completedAtMs - this.#startedAtMs),
      completedAtMs,
      ...this.facts,
      ...facts,
    }
    return { ok, summaryText, ...told, receipt }
  }
}
