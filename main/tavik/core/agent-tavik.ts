/*
 * Joins the parts of Agent Tavik behind one object: the taint of conversations, the runtimes of
 * sessions, the sidecars, and plain functions handed on as fields. `plugins` has to be called
 * first, as it notes the database path and makes the plugin whose `onStart` supplies the history
 * that `taintOf` reads. `addTaint` and `runtimes` get taint through `taintOf`, so they depend on
 * that start too.
 */
import type { EnginePlugin } from '#platform/engine/index.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { personal } from '../../base/person.ts'
import { resolveHarnessConfig } from '../../harness/core/harness-config.ts'
import type { Feature } from '../../host/feature.ts'
import { resolveSessionsRoot } from '../../memory/terminal-mirrors.ts'
import { approachSignatureForToolCall } from './approach-signature.ts'
import { classifyToolAuthority } from './authority.ts'
import { parseBudgetMode, renderBudgetObjective } from './budget-mode.ts'
import { evaluateAuthorityGates } from './gates.ts'
import { toolResultPruner } from './prune-results.ts'
import { renderConversationCheckpoint } from './render-ledger.ts'
import { forgetProofs } from './reverted-work.ts'
import { TavikRuntimes } from './runtimes.ts'
import { SidecarCoordinator } from './sidecars/coordinator.ts'
import { injectStepZeroBriefing, runStepZeroJudgment } from './step-zero.ts'
import { addTaint, type ConversationTaint, conversationTaint, type TaintHistory } from './taint.ts'
import { tavikPlugin } from './tavik-plugin.ts'
import { updateSymbolicLedgerAfterStep } from './update-ledger.ts'

interface TavikHost {
  readonly paths: { readonly sessions?: string; readonly database?: string }
}

/** What Agent Tavik keeps of each session, and how it judges calls: for the harness, and for whoever leads it. */
export class AgentTavik implements Feature<TavikHost> {
  /**
   * Without `history` until `onStart` fills it in. Each use calls this anew instead of keeping the
   * holder.
   */
  readonly #engine = personal((): { history?: TaintHistory } => ({}))
  #database: string | undefined

  /** Small models on trial. */
  readonly sidecars = new SidecarCoordinator({
    initialMode: resolveHarnessConfig().brevletSidecarMode,
    // A function, because this field is set up at construction, when `#database` is still
    // undefined; `plugins` sets it later.
    databasePath: () => this.#database,
  })

  readonly runtimes = new TavikRuntimes((sessionId) => this.taintOf(sessionId))
  readonly updateSymbolicLedgerAfterStep = updateSymbolicLedgerAfterStep
  readonly parseBudgetMode = parseBudgetMode
  readonly renderBudgetObjective = renderBudgetObjective
  readonly renderConversationCheckpoint = renderConversationCheckpoint
  readonly runStepZeroJudgment = runStepZeroJudgment
  readonly injectStepZeroBriefing = injectStepZeroBriefing
  readonly toolResultPruner = toolResultPruner
  readonly approachSignatureForToolCall = approachSignatureForToolCall
  readonly classifyToolAuthority = classifyToolAuthority
  readonly evaluateAuthorityGates = evaluateAuthorityGates

  async addTaint(sessionId: string, source: string): Promise<void> {
    // This is the imported function, as a bare name doesn't reach the method. It gets the object
    // that the conversation's sessions share, so a source added for one counts for all of them.
    addTaint(await this.taintOf(sessionId), source)
  }

  /** Shared by all sessions of a conversation. Others may add to it. */
  async taintOf(sessionId: string): Promise<ConversationTaint> {
    const { history } = this.#engine()
    // The method is async, so callers see this as a rejected promise.
    if (!history) throw new Error("The engine hasn't started.")
    return conversationTaint(sessionId, history)
  }

  plugins({ paths }: TavikHost): readonly EnginePlugin[] {
    this.#database = paths.database
    const onStart = (engine: TaintHistory) => {
      this.#engine().history = engine
    }
    // The sessions root is resolved at each revert, not when the plugin is made. When
    // `forgetProofs` rejects, that ends in the log and doesn't reach the plugin.
    const onFilesReverted = (sessionId: string) =>
      forgetProofs(this.runtimes, resolveSessionsRoot(paths.sessions), sessionId).catch((error) =>
        logNonFatalError('tavik', error, 'forget-proofs'),
      )
    return [tavikPlugin({ onStart, onFilesReverted })]
  }

  close(): void {
    this.sidecars.close()
  }
}
