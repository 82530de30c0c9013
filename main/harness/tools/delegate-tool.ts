/*
 * Offers one tool that hands a bounded task to an outside coding agent and turns the outcome into
 * text for the model. A call loads the session's runtime, saves its ledger, and gives the
 * orchestrator that ledger together with the runtime's taint. If the patch fails its verification,
 * the approach is noted in the same runtime as a dead end and the ledger is saved a second time. A
 * delegation that fails still gives an ordinary answer, marked by `exit: 1`.
 */
import { Effect, Schema } from 'effect'
import { EngineToolError, type ToolContext, type ToolDefinition } from '#platform/engine/index.ts'
import type { HarnessPluginContext } from '../context.ts'
import type { DelegateOrchestrator } from '../neighbours.ts'
import { saveTavikLedger, tavikSession } from './tavik-session.ts'
import { toolWork } from './tool-work.ts'

const text = Schema.optional(Schema.String)

/**
 * Only the first three fields are required. A missing `mode` becomes `worktree_patch` when the
 * call is taken apart, and `Schema.Finite` keeps NaN and Infinity out of the budget.
 */
const Input = Schema.Struct({
  target: Schema.Literals(['antigravity', 'claude']),
  description: Schema.String,
  prompt: Schema.String,
  mode: Schema.optional(Schema.Literals(['read_only', 'worktree_patch', 'in_place'])),
  verifyCommand: text,
  sessionId: text,
  model: text,
  effort: Schema.optional(Schema.Literals(['low', 'medium', 'high', 'max'])),
  maxBudgetUsd: Schema.optional(Schema.Finite),
})

type Outcome = Awaited<ReturnType<DelegateOrchestrator['delegate']>>

/**
 * In characters, counted from the start of the verification output.
 */
const longestReason = 220

const placeOfWork = (folder: string) =>
  `It works in a copy of the project: ${folder}\nIf it is stopped, what it has done stays there.`

/** Hands a part of the work to another coding agent. */
export function delegateTool(harness: HarnessPluginContext): readonly ToolDefinition[] {
  // Without either neighbour the tool isn't offered at all. `delegates` itself is a function that
  // is asked again at each call, so the orchestrator can still be absent then.
  const { delegates, tavik } = harness.neighbours
  if (!delegates || !tavik) return []
  return [
    {
      name: 'delegate_agent',
      description:
        'Delegates a bounded coding or review subtask to Google Antigravity (`antigravity`) or the Claude Agent SDK (`claude`), inside an isolated git worktree (mode `worktree_patch`, the default) or as a read-only review (mode `read_only`), with Class-E diff verification and local `verifyCommand` gating before changes land.',
      options: { codemode: false },
      input: Input,
      execute: Effect.fnUntraced(function* (input: typeof Input.Type, { keepFiles, progress, sessionID }: ToolContext) {
        const orchestrator = delegates()
        if (!orchestrator) {
          const message =
            'External coding delegates are not configured on this runtime. Enable Antigravity (`agy`) or Claude (`claude`) first.'
          return yield* new EngineToolError({ message })
        }
        const runtime = yield* toolWork(() => tavik.runtimes.of(tavikSession(harness, sessionID)))
        const ledger = yield* toolWork(() => saveTavikLedger(harness, tavik, runtime, sessionID))
        // The `sessionId` of the input goes on as `sessionHandleOrId`. It must not be mixed up
        // with `parentSessionId`, which is the session that makes this call.
        const { sessionId: sessionHandleOrId, mode = 'worktree_patch', ...task } = input
        const outcome = yield* toolWork((signal) =>
          orchestrator.delegate({
            ...task,
            parentSessionId: sessionID,
            repoRootCwd: harness.sessionCwd(sessionID),
            taintState: runtime.sessionTainted ? 'tainted' : 'clean',
            mode,
            sessionHandleOrId,
            // Where a person has to decide, they were asked before the call.
            userApprovedAsk: true,
            ledger,
            signal,
            // A call that is stopped keeps this, so whoever goes on finds the work.
            onCopy: (folder) => Effect.runSync(progress({ output: placeOfWork(folder) })),
            async keepFiles(paths) {
              // A bridge in two steps from promises to the engine's effects: the orchestrator
              // calls this before it changes the paths, and the function it gets back once they
              // are changed.
              const noteChanges = await Effect.runPromise(keepFiles({ paths }))
              return () => Effect.runPromise(noteChanges)
            },
          }),
        )

        // Only this landing status marks the approach as a dead end; a delegation that fails in
        // another way leaves no such mark.
        if (!outcome.ok && outcome.receipt.patchLandingStatus === 'kept_worktree_verify_failed') {
          const reason = outcome.verifyOutput.slice(0, longestReason) || 'Delegate patch failed local verification'
          const { seq } = harness.sessionState(sessionID)
          const signature = tavik.approachSignatureForToolCall('delegate_agent', input)
          // The step is at least 1, so a session whose `seq` is still 0 records 1.
          runtime.hypothesisTracker.seedFalsifiedDeadEnd(signature, reason, Math.max(1, seq))
          // The save before the delegation can't contain the dead end that was added just now.
          yield* toolWork(() => saveTavikLedger(harness, tavik, runtime, sessionID))
        }
        // As of a command that has failed: work that hasn't landed doesn't pass for done.
        const metadata = { delegationReceipt: outcome.receipt, exit: outcome.ok ? 0 : 1 }
        return { content: render(outcome), metadata }
      }),
    },
  ]
}

function render({ ok, receipt, summaryText, unifiedDiffPreview }: Outcome): string {
  // The exit code is compared with null, so a 0 is still printed, while an empty receipt hash or
  // path drops its line. A cost of 0.5 reads `$0.50`.
  const { handle, target, patchLandingStatus, classEDiffReceiptSha256, localVerifyExitCode, worktreePath } = receipt
  const preview = unifiedDiffPreview.trim()
  return [
    `<delegation_result handle="${handle}" target="${target}" status="${ok ? 'ok' : 'failed'}" landing="${patchLandingStatus}">`,
    `subagent_id: ${receipt.subagentId}`,
    `cost_usd: $${receipt.costUsd.toFixed(2)}`,
    `changed_files: ${receipt.changedFiles.join(', ') || '(none)'}`,
    ...(classEDiffReceiptSha256 ? [`class_e_diff_receipt: ${classEDiffReceiptSha256}`] : []),
    ...(localVerifyExitCode === null ? [] : [`local_verify_exit_code: ${localVerifyExitCode}`]),
    ...(worktreePath ? [`preserved_worktree: ${worktreePath}`] : []),
    '',
    summaryText.trim(),
    ...(preview ? ['', '[Verified Diff Preview]', preview] : []),
    '</delegation_result>',
  ].join('\n')
}
