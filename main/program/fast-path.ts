/*
 * Decides for each prompt whether it can be answered without the model, and gathers the facts for
 * such an answer. A prompt comes in through run, which looks up the state of the conversation only
 * if the router may answer at all, and hands both to the router. Its answer is withheld when it
 * would speak of a model that isn't there. Settings, servers and routes are read from the current
 * runtime at each call, while the router and the credit balance are kept between calls.
 */
import path from 'node:path'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { pickerModels } from '#shared/models/picker-models.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { getAppVersionLabel } from '../base/env/build-info.ts'
import type { FastPath, FastPathPrompt, FastPathVerdict } from '../engine/options.ts'
import { findHostByTarget } from '../exec/routing/find-host.ts'
import type { SplitRouting } from '../exec/routing/split-routing.ts'
import { hostOf } from '../local-servers/qwen4/served-model.ts'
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
  /** The goal that the ledger names is what the conversation is about. */
  readonly isGoalCurrent?: boolean
  readonly conversationId?: string
}

/** Tells the router what this program knows, and has the local model ready for what comes after small talk. */
export class ProgramFastPath implements FastPath, FastPathOwner {
  /**
   * A function, not the runtime itself, so that each call sees the settings and the folder of that
   * moment.
   */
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
    // The folder, the workspace and both settings count as they are at the first call. Later calls
    // get the same router. A setting that was never made counts as on, since only false turns it
    // off.
    const { activeCwd, localServers, prefs } = this.#current()
    this.#router ??= new TavikFastPathRouter({
      folder: path.join(localServers.places.homeDir, '.vantrel', 'agent-tavik'),
      workspaceCwd: activeCwd,
      enabled: prefs.agentTavikFastPathEnabled !== false,
      backgroundPrewarmEnabled: prefs.agentTavikFastPathBackgroundPrewarm !== false,
    })
    return this.#router
  }

  /**
   * An arrow function, so that it keeps its object when it is passed on alone. Without an answer
   * in the verdict, the turn goes to the model with promptForLlm.
   */
  run = async (prompt: FastPathPrompt): Promise<FastPathVerdict> => {
    const { bypass, conversationId, cwd, findStanding, hasAttachments, inContainer, model, text, turnIndex } = prompt
    const isForModel = bypass || hasAttachments || inContainer || !this.router.mayAnswer(text)
    // Reading the conversation is spared when the prompt goes to the model anyway.
    const standing = isForModel ? undefined : await findStanding()
    const taint = standing?.sessionId ? await this.#taintOf(standing.sessionId) : undefined
    // Asked even if the prompt is for the model, since the router also gives the text that the
    // model gets. Once the conversation has answers, its turn counts as 1 at least: 0 becomes 1,
    // and 3 stays 3.
    const { answer, effectivePromptForLlm } = await this.router.evaluate({
      prompt: text,
      conversationId,
      turnIndex: standing?.hasAnswers ? Math.max(1, turnIndex) : turnIndex,
      hasAttachments,
      evalOrTbenchProfile: inContainer,
      userBypassRequested: bypass,
      hasActiveSubgoals: standing?.ledger?.subgoals.some(({ status }) => status !== 'verified_locked'),
      hasPendingQuestionOrApproval: standing?.awaitsAnswer,
      sessionTainted: taint?.sessionTainted,
      lookupContext: this.#describe({
        model,
        cwd,
        conversationId,
        ledger: standing?.ledger ?? null,
        isGoalCurrent: standing?.hasOnePrompt,
      }),
    })
    if (!answer) return { promptForLlm: effectivePromptForLlm }
    const { receipt } = answer
    // It would say that all is ready. The turn fails instead, and says what is missing.
    const speaksOfModel = receipt.tier === 'reflex_canned' || receipt.ruleId === 'builtin.lookup.model_and_host'
    // The model gets the text as it was typed here, not the router's version of it.
    if (speaksOfModel && (await this.#lacksModel(conversationId))) return { promptForLlm: text }
    // Not awaited: the answer goes out while the model is still being started.
    if (receipt.prewarmTriggered) void this.#prewarm()
    // Tells the model later what was said without it. Quoted as JSON, so that line breaks and
    // quotation marks in either text can't end the note early. It stays empty for answers that the
    // model needn't know of.
    const note = receipt.elideFromEpochZero
      ? ''
      : `[Fast-path lookup context (${receipt.ruleId})] User asked: ${JSON.stringify(text)} -> Agent Tavik replied: ${JSON.stringify(answer.text)}`
    return { promptForLlm: effectivePromptForLlm, answer: { ...answer, note } }
  }

  /**
   * The same facts for those who ask outside of a turn. No model is named, so the default one is
   * given, and the ledger's goal is told only if it has subgoals. The folder is left out when
   * tools run on another computer, where it would mean nothing.
   */
  async describePlace({ conversationId, cwd }: { readonly conversationId?: string; readonly cwd?: string }) {
    const { engine } = this.#current()
    const { ledger } = await engine.getAgentTavikSymbolicLedger(conversationId)
    const isElsewhere = engine.getConversationRemoteExecution(conversationId) !== null
    return this.#describe({ cwd: isElsewhere ? undefined : cwd, conversationId, ledger })
  }

  #describe({ conversationId, cwd, isGoalCurrent, ledger, model }: Place): FastPathLookupContext {
    const { localOnlyMode, localServers, prefs, splitRouting } = this.#current()
    const { executionCwd, executionTarget: execution } = splitRouting.describeSplitRoutingTargets(conversationId)
    const state = (isEnabled: boolean) => (isEnabled ? 'enabled' : 'disabled')
    // Either setting is enough. The balance isn't asked for then, so that local work causes no
    // question about credits.
    const isLocal = localOnlyMode || prefs.vantrelMode === 'local'
    const creditsUsdMicros = isLocal ? undefined : this.#balance.latest()
    // The remote description wins over the local one, and the two are not mixed. With three
    // subgoals of which one is verified_locked, the ledger is told as 1 of 3. One without subgoals
    // is told only while its goal is current, as 0 of 0.
    return {
      cwd,
      profileId: 'tavik-desktop',
      modelId: model ?? AGENT_TAVIK_MODEL_OPTION_ID,
      appVersion: getAppVersionLabel(),
      mode: isLocal ? 'local' : 'cloud',
      localOnlyMode: isLocal,
      ...(describeRemote(splitRouting, splitRouting.conversationOf(conversationId)) ?? describeLocal(localServers)),
      ...(execution !== 'local' && { executionHostLabel: execution, executionCwd }),
      ...(ledger &&
        (isGoalCurrent || ledger.subgoals.length > 0) && {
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

  /**
   * True if no model could take the next prompt. One that is installed and has not failed counts
   * as there although it doesn't run yet, and so does one on another computer. Only for the rest
   * is the server looked for.
   */
  async #lacksModel(conversationId: string): Promise<boolean> {
    const { engine, localServers, splitRouting } = this.#current()
    const { qwen4 } = localServers
    const { baseUrl, state } = qwen4.getServerSnapshot()
    const canStart = baseUrl === null && state !== 'failed' && qwen4.resolvePaths().installed
    if (canStart || splitRouting.router.isRemoteInferenceActive(conversationId)) return false
    // The person's own server may have come or gone. One that answers another chat may be too busy to say that it's there.
    if (!engine.isTurnActive()) await qwen4.lookForServer()
    // Read anew, because the search may have changed the state since the snapshot above.
    return !['ready', 'starting'].includes(qwen4.getServerSnapshot().state)
  }

  /** Not while the model works on another computer. */
  async #prewarm(): Promise<void> {
    const { engine, localServers, prefs, splitRouting } = this.#current()
    const isElsewhere = splitRouting.router.isRemoteInferenceActive(engine.getActiveConversationId())
    if (prefs.agentTavikFastPathBackgroundPrewarm === false || isElsewhere) return
    // Nobody waits for this call, so a failure has to end here. The next prompt for the model
    // meets it again, if it lasts.
    try {
      await localServers.facade.ensureQwen4ServerBaseUrl()
    } catch (error) {
      logNonFatalError('tavik', error, 'qwen4-prewarm')
    }
  }
}

const transports = { relay: 'encrypted tunnel', direct_udp: 'direct encrypted tunnel', https_pinned: 'HTTPS' }

/** What the program knows of Qwen4 and this computer is true of no other model, and of no server of the person's own. */
function describeLocal({ qwen4 }: DesktopRuntime['localServers']): Partial<FastPathLookupContext> {
  const { baseUrl, engine } = qwen4.getServerSnapshot()
  const { modelName } = qwen4
  // A server that doesn't name its engine counts as the person's own, too. Without an address the
  // code goes on to what would be started here.
  if (baseUrl && !engine?.startsWith('quorlix')) {
    return {
      inferenceHostLabel: hostOf(baseUrl),
      inferenceBackend: modelName,
      inferenceGpuName: 'your own server',
      inferenceTransportLabel: baseUrl.startsWith('https:') ? 'HTTPS' : 'HTTP',
    }
  }
  // Another model run by Quorlix: its name is told, but nothing about the hardware.
  if (modelName !== pickerModels.qwen4.name) return { inferenceBackend: modelName, inferenceGpuName: 'Quorlix' }
  return process.platform === 'darwin'
    ? { inferenceBackend: 'Metal 4', inferenceGpuName: 'Apple Silicon' }
    : { inferenceBackend: 'Quorlix', inferenceGpuName: 'Local GPU' }
}

/** The other computer on which the model runs, if there is one. */
function describeRemote({ router }: SplitRouting, conversationId: string): Partial<FastPathLookupContext> | undefined {
  // Nothing, rather than an empty object, lets the caller fall back to the local description.
  if (!router.isRemoteInferenceActive(conversationId)) return
  const cloud = router.getActiveCloudSummary(conversationId)
  const target = router.getInferenceTarget(conversationId)
  const own = findHostByTarget(target, router.getCachedHosts())
  // A rented computer comes before one from the list. If neither is known, the target itself
  // serves as the name, the GPU and backend are called unknown, and the way there counts as a
  // relay.
  const host = cloud ?? own
  return {
    inferenceHostLabel: host?.hostLabel ?? target,
    inferenceBackend: backends[host?.backend ?? 'unknown'],
    inferenceGpuName: host?.gpuName ?? 'unknown GPU',
    inferenceTransportLabel: cloud
      ? transports[cloud.transportPath]
      : own?.directP2p
        ? 'tailscale direct'
        : 'tailscale relay',
  }
}

/**
 * Having no GPU backend and not knowing it are told in the same words.
 */
const backends = { cuda: 'CUDA', metal: 'Metal', none: 'unknown backend', unknown: 'unknown backend' }
