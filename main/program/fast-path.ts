import path from 'node:path'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { getAppVersionLabel } from '../base/env/build-info.ts'
import type { FastPath, FastPathPrompt, FastPathVerdict } from '../engine/turns/fast-path.ts'
import type { FastPathOwner } from '../tavik/core/fastpath/admin.ts'
import type { FastPathLookupContext } from '../tavik/core/fastpath/lookup.ts'
import { TavikFastPathRouter } from '../tavik/core/fastpath/router.ts'
import type { TavikSymbolicStateLedger } from '../tavik/core/ledger.ts'
import type { ConversationTaint } from '../tavik/core/taint.ts'
import { CreditBalance } from './credit-balance.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'

interface Place {
  readonly model?: string
  /** Absent when tools run on another computer. */
  readonly cwd?: string
  readonly ledger: TavikSymbolicStateLedger | null
  readonly conversationId?: string
}

/** Tells the router what this program knows, and has the local model ready for what comes after small talk. */
export class ProgramFastPath implements FastPath, FastPathOwner {
  readonly #current: () => DesktopRuntime
  readonly #taintOf: (sessionId: string) => Promise<ConversationTaint>
  readonly #balance: CreditBalance
  #router: TavikFastPathRouter | undefined

  constructor(current: () => DesktopRuntime, taintOf: (sessionId: string) => Promise<ConversationTaint>) {
    this.#current = current
    this.#taintOf = taintOf
    this.#balance = new CreditBalance(current)
  }

  /** Made for the first prompt: it reads the rules of the person and of the project from the disk. */
  get router(): TavikFastPathRouter {
    const { activeCwd, localServers, prefs } = this.#current()
    this.#router ??= new TavikFastPathRouter({
      folder: path.join(localServers.places.homeDir, '.vantrel', 'agent-tavik'),
      workspaceCwd: activeCwd,
      enabled: prefs.agentTavikFastPathEnabled !== false,
      backgroundPrewarmEnabled: prefs.agentTavikFastPathBackgroundPrewarm !== false,
    })
    return this.#router
  }

  run = async (prompt: FastPathPrompt): Promise<FastPathVerdict> => {
    const { bypass, conversationId, cwd, findStanding, hasAttachments, inContainer, model, text, turnIndex } = prompt
    const isForModel = bypass || hasAttachments || inContainer || !this.router.mayAnswer(text)
    const standing = isForModel ? undefined : await findStanding()
    const taint = standing?.sessionId ? await this.#taintOf(standing.sessionId) : undefined
    const { answer, effectivePromptForLlm } = await this.router.evaluate({
      prompt: text,
      conversationId,
      turnIndex,
      hasAttachments,
      evalOrTbenchProfile: inContainer,
      userBypassRequested: bypass,
      hasActiveSubgoals: standing?.ledger?.subgoals.some(({ status }) => status !== 'verified_locked'),
      hasPendingQuestionOrApproval: standing?.awaitsAnswer,
      sessionTainted: taint?.sessionTainted,
      lookupContext: this.#describe({ model, cwd, conversationId, ledger: standing?.ledger ?? null }),
    })
    if (!answer) return { promptForLlm: effectivePromptForLlm }
    const { receipt } = answer
    if (receipt.prewarmTriggered) void this.#prewarm()
    const note = receipt.elideFromEpochZero
      ? ''
      : `[Fast-path lookup context (${receipt.ruleId})] User asked: ${JSON.stringify(text)} -> Agent Tavik replied: ${JSON.stringify(answer.text)}`
    return { promptForLlm: effectivePromptForLlm, answer: { ...answer, note } }
  }

  async describePlace({ conversationId, cwd }: { readonly conversationId?: string; readonly cwd?: string }) {
    const { engine } = this.#current()
    const { ledger } = await engine.getAgentTavikSymbolicLedger(conversationId)
    const isElsewhere = engine.getConversationRemoteExecution(conversationId) !== null
    return this.#describe({ cwd: isElsewhere ? undefined : cwd, conversationId, ledger })
  }

  #describe({ conversationId, cwd, ledger, model }: Place): FastPathLookupContext {
    const { localOnlyMode, prefs, splitRouting } = this.#current()
    const { executionTarget: execution, inferenceTarget: inference } = splitRouting.describe(conversationId)
    const isMac = process.platform === 'darwin'
    const state = (isEnabled: boolean) => (isEnabled ? 'enabled' : 'disabled')
    const isLocal = localOnlyMode || prefs.vantrelMode === 'local'
    const creditsUsdMicros = isLocal ? undefined : this.#balance.latest()
    return {
      cwd,
      profileId: 'tavik-desktop',
      modelId: model ?? AGENT_TAVIK_MODEL_OPTION_ID,
      appVersion: getAppVersionLabel(),
      mode: isLocal ? 'local' : 'cloud',
      localOnlyMode: isLocal,
      ...(inference === 'local'
        ? {
            inferenceBackend: isMac ? 'Metal 4' : 'Quorlix',
            inferenceGpuName: isMac ? 'Apple Silicon' : 'Local GPU',
          }
        : { inferenceHostLabel: inference, inferenceTransportLabel: 'remote' }),
      ...(execution !== 'local' && { executionHostLabel: execution }),
      ...(ledger && {
        ledgerSummary: {
          goalSummary: ledger.goalContract.verbatimPrompt,
          lockedCount: ledger.subgoals.filter(({ status }) => status === 'verified_locked').length,
          totalCount: ledger.subgoals.length,
        },
      }),
      delegatesSummary: {
        antigravityStatus: state(prefs.antigravityDelegateEnabled),
        claudeStatus: state(prefs.claudeDelegateEnabled),
      },
      creditsUsdMicros,
    }
  }

  /** Not while the model works on another computer. */
  async #prewarm(): Promise<void> {
    const { engine, localServers, prefs, splitRouting } = this.#current()
    const isElsewhere = splitRouting.router.isRemoteInferenceActive(engine.getActiveConversationId())
    if (prefs.agentTavikFastPathBackgroundPrewarm === false || isElsewhere) return
    try {
      await localServers.facade.ensureQwen4ServerBaseUrl()
    } catch (error) {
      logNonFatalError('tavik', error, 'qwen4-prewarm')
    }
  }
}
