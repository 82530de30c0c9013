/*
 * Hands tasks to Claude Code and reports how they went, for new runs and for ones that go on.
 * `runTask` refuses early what can't work, finds or begins the run, and then has the session work
 * through one turn with options prepared on the spot. What the person says goes straight to a
 * running session, and otherwise comes back through `runTask` as a new task. The map of known runs
 * links these ways, as it holds the session and the latest limits. Refusals ahead of the turn
 * reject, while failures within it become a result.
 */
import { existsSync } from 'node:fs'
import type { ClaudeDelegateStatus } from '#shared/contracts/status.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { personal, untilLeft } from '../../base/person.ts'
import { type Environment, resolveLoginShellEnv } from '../../base/processes/login-shell-env.ts'
import type { SecretSlot } from '../../base/settings/secret-slot.ts'
import { type WatchedStatus, watch } from '../../inference/status/provider-statuses.ts'
import { createDelegateRuns } from '../delegate-runs.ts'
import { ExternalDelegateError } from '../external-delegate-error.ts'
import { folderFor, withinLimits } from '../going-on.ts'
import type { DelegateHost } from '../host.ts'
import type { DelegateManager, DelegateResult, DelegateTask } from '../manager.ts'
import type { DelegateRun, DelegateRuns, RunEnd } from '../runs.ts'
import type { ExternalSubagentAdapter, OperationResult } from '../subagent-adapter.ts'
import { createDelegateWorktree } from '../worktree.ts'
import { createCanUseToolHandler } from './approvals.ts'
import { ClaudeSession, type ClaudeWork } from './claude-session.ts'
import { buildClaudeChildEnv } from './environment.ts'
import { findClaudeBinary, readClaudeVersion } from './program.ts'
import type { ClaudeSdk } from './sdk.ts'
import type { ClaudeDelegateSettings } from './settings.ts'
import { deliveryFor, probeClaude, unknownClaudeStatus } from './status.ts'

/** Empty fields leave the choice to the settings. */
export interface ClaudeDelegateTaskInput extends DelegateTask {
  readonly effort?: string
  readonly permissionMode?: ClaudeDelegateSettings['permissionMode']
  readonly maxBudgetUsd?: number
  readonly maxTurns?: number
}

export interface ClaudeDelegateRunResult extends DelegateResult {
  /** Of this task alone, as far as they are known. */
  readonly costUsd?: number
  readonly turns?: number
}

export interface ClaudeDelegateManagerDeps {
  readonly host: DelegateHost
  /**
   * Called again at each use, so a changed setting counts without a new manager.
   */
  readonly getSettings: () => ClaudeDelegateSettings
  readonly apiKey: SecretSlot
  readonly appVersion: string
  readonly loadSdk: () => Promise<ClaudeSdk>
  /** Default: that of the person's login shell. */
  readonly resolveEnv?: () => Promise<Environment>
}

interface KnownRun {
  /**
   * Stays the same from task to task, which is what lets a later one go on with the conversation.
   */
  readonly session: ClaudeSession
  /** The latest one. What the person says later is done within the same limits. */
  task: ClaudeDelegateTaskInput
}

const defaultTurns = 40
/** An agent that works for ours neither begins conversations nor hands work on. */
const hostTools = ['CreateSession', 'CreateWorkspace', 'DelegateToExternalAgent'].map((name) => `mcp__vantrel__${name}`)
/**
 * Withheld in plan mode, in addition to the tools above.
 */
const editingTools = ['Edit', 'Write', 'NotebookEdit']

/** Hands tasks to the Claude Code that the person has installed. */
export class ClaudeDelegateManager
  implements DelegateManager<ClaudeDelegateTaskInput, ClaudeDelegateRunResult, ClaudeDelegateStatus>
{
  readonly #options: ClaudeDelegateManagerDeps
  readonly #runs: DelegateRuns
  /**
   * Keyed by the id of the run, which callers get as `subagentId` and hand back as `sessionId` to
   * go on.
   */
  readonly #known = personal(() => new Map<string, KnownRun>())
  readonly status: WatchedStatus<ClaudeDelegateStatus>
  readonly subagents: ExternalSubagentAdapter
  #isClosed = false

  constructor(options: ClaudeDelegateManagerDeps) {
    this.#options = options
    const kind = {
      idPrefix: 'ext_claude_',
      requestPrefix: 'extperm_claude_',
      agent: 'claude',
      runtime: 'claude-sdk',
      starting: 'Starting Claude Code…',
      resuming: 'Resuming Claude…',
    }
    this.#runs = createDelegateRuns(kind, options.host)
    const adapter = this.#runs.adapter((run, text) => this.#say(run, text))
    // Replaces the adapter's own `close`, so that closing from that side also makes the manager
    // refuse new tasks.
    this.subagents = { ...adapter, close: () => this.close() }
    this.status = watch(
      () => unknownClaudeStatus(this.#probe()),
      () => probeClaude(this.#probe()),
    )
  }

  getConfig(): ClaudeDelegateSettings {
    return this.#options.getSettings()
  }

  get activeRuns(): number {
    return this.#runs.active
  }

  /** Also starts Claude Code, for a moment. */
  test(): Promise<ClaudeDelegateStatus> {
    const { host, loadSdk } = this.#options
    return probeClaude({ ...this.#probe(), trial: { loadSdk, cwd: host.defaultFolder() } })
  }

  async runTask(given: ClaudeDelegateTaskInput, signal?: AbortSignal): Promise<ClaudeDelegateRunResult> {
    // Taken ahead of the first wait, so that a leave during the preparations is noticed.
    const left = untilLeft()
    // An id that isn't known is no error: the task begins a new run.
    const earlier = this.#known().get(given.sessionId?.trim() ?? '')
    const folder = earlier && folderFor(earlier.session.run, given)
    const refusal = this.#refusal(folder)
    if (refusal) throw refused(refusal)
    if (earlier && folder !== earlier.session.run.record.directory) {
      this.#runs.step(earlier.session.run, { kind: 'moved', directory: folder ?? '' })
    }
    const known = earlier ?? (await this.#begin(given, left))
    // A task that goes on inherits the earlier permission mode unless it names one, and is then
    // held within the earlier limits. It is stored, because what the person says later starts from
    // it.
    known.task = earlier
      ? withinLimits({ ...given, permissionMode: given.permissionMode ?? earlier.task.permissionMode }, earlier.task)
      : given
    const { session, task } = known
    given.onStarted?.(session.run.id)
    // Stays the result if the turn ends without the work having set another.
    let result = resultOf(session, { status: 'stopped' })
    const work = async (stopped: AbortSignal) => {
      // The record adds up over the whole run, so its state before the work is kept to work out
      // the share of this task.
      const { costUsd, turns } = session.run.record
      // An error becomes a failed end here. Thrown on, it would reject the call and leave the
      // result at "stopped".
      const end = await session.work(task.prompt, this.#prepare(session.run, task), stopped).catch(failure)
      result = resultOf(session, end, { costUsd, turns })
      return end
    }
    await this.#runs.turn(session.run, work, signal)
    // The host is told only of direct tasks, such as those that `#say` starts without waiting.
    // After a close or a leave it isn't told.
    if (given.direct && !this.#isClosed && !left.aborted) this.#options.host.onRunCompleted(session.run, result)
    return result
  }

  async close(): Promise<void> {
    // Set before the wait, so that a task arriving while the runs are closing is already refused.
    this.#isClosed = true
    await this.#runs.close()
  }

  #probe() {
    const { apiKey, appVersion, getSettings, resolveEnv = resolveLoginShellEnv } = this.#options
    const key = apiKey.load()?.trim() ?? ''
    return { settings: getSettings(), apiKey: key, appVersion, activeRuns: this.activeRuns, resolveEnv }
  }

  /** Fails when nothing could come of the task. */
  async #begin(task: ClaudeDelegateTaskInput, left: AbortSignal): Promise<KnownRun> {
    // Only its refusals matter here: they must come before a worktree is made or a run is listed.
    // `#prepare` looks again for the values, since the settings may have changed by then.
    await this.#findLaunch(task)
    const folder = task.cwd?.trim() || this.#options.host.defaultFolder()
    const worktreePath = await this.#makeWorktree(folder, task)
    // The steps above may have taken a while. Whoever has left meanwhile gets no new run.
    left.throwIfAborted()
    const run = this.#runs.begin({
      parentSessionId: task.parentSessionId?.trim() ?? '',
      conversationId: task.conversationId,
      description: task.description.trim() || 'Claude Code delegate',
      prompt: task.prompt.trim(),
      directory: worktreePath ?? folder,
      ...(worktreePath && { worktreePath }),
    })
    const known = { session: new ClaudeSession(this.#runs, run), task }
    this.#known().set(run.id, known)
    return known
  }

  /**
   * Without a path the task runs in the folder itself. What the task says goes before the setting,
   * so an explicit `false` prevents a copy even when copies are the default.
   */
  async #makeWorktree(folder: string, { worktree }: ClaudeDelegateTaskInput): Promise<string | undefined> {
    if (!(worktree ?? this.getConfig().worktreeByDefault)) return
    const made = await createDelegateWorktree(folder, worktree, 'claude-delegate-')
    // Who asks for a copy relies on it; as a habit it is only for projects that can have one.
    if (!made.ok && worktree) throw refused(made.error)
    if (!made.ok) {
      const warning = `Worktree creation skipped (${made.error ?? 'unknown'}); running in ${folder}`
      this.#options.host.warn('claude-delegate', warning)
    }
    return made.path
  }

  /** Why nothing can be done at all. The folder is that of a run which is to go on. */
  #refusal(folder?: string): string | undefined {
    if (this.#isClosed) return 'Claude delegate manager is closed.'
    if (!this.getConfig().enabled) {
      return 'Claude Code delegate is disabled. Enable it in Settings → Coding agents → Claude Code.'
    }
    // Only a run that goes on is checked for its folder; for a new one none is passed.
    if (folder !== undefined && !existsSync(folder)) return `The folder of this run is gone: ${folder}`
  }

  /**
   * Succeeds as soon as the text is accepted, not when it has been dealt with. A running session
   * takes it up itself; otherwise it becomes a task with the limits of the latest one.
   */
  async #say({ id }: DelegateRun, text: string): Promise<OperationResult> {
    const known = this.#known().get(id)
    if (!known) return { ok: false, error: 'This run has not begun yet.' }
    const { session, task } = known
    if (session.run.record.status === 'running') {
      session.say(text)
      return { ok: true }
    }
    // Checked here as well, because nobody awaits the task below and its refusal would not reach
    // the person.
    const error = this.#refusal(session.run.record.directory)
    if (error) return { ok: false, error }
    // How it goes is told by the run.
    void this.runTask({ ...task, cwd: undefined, onStarted: undefined, prompt: text, sessionId: id, direct: true })
    return { ok: true }
  }

  /**
   * An environment that comes with the task replaces that of the login shell altogether.
   */
  async #findLaunch({ environment }: ClaudeDelegateTaskInput) {
    const { apiKey, appVersion, resolveEnv = resolveLoginShellEnv } = this.#options
    const { authMode, binaryPath } = this.getConfig()
    const base = environment ?? (await resolveEnv())
    const program = await findClaudeBinary(binaryPath, base)
    if (!program) {
      throw refused(
        'Claude Code CLI (`claude`) was not found. Install Claude Code or configure its path in Settings → Coding agents → Claude Code.',
      )
    }
    // The key in the task's environment goes before the stored one. A blank one counts as none and
    // falls through.
    const key = environment?.ANTHROPIC_API_KEY?.trim() || apiKey.load()?.trim() || ''
    if (authMode === 'api_key' && !key) {
      throw refused(
        'Claude Code delegate is set to API Key mode, but no API key is configured in Settings → Coding agents → Claude Code.',
      )
    }
    return { program, env: buildClaudeChildEnv({ base, authMode, apiKey: key, appVersion }) }
  }

  /**
   * Runs anew for each turn, so program, key and settings are those of the moment and not of the
   * time when the run began.
   */
  async #prepare(run: DelegateRun, task: ClaudeDelegateTaskInput): Promise<ClaudeWork> {
    const { host, loadSdk } = this.#options
    const settings = this.getConfig()
    const { env, program } = await this.#findLaunch(task)
    // A version that can't be read is tolerated and passed on as unknown, but without the SDK the
    // turn fails.
    const [sdk, version] = await Promise.all([loadSdk(), readClaudeVersion(program, env).catch(() => undefined)])
    const isReadOnly = task.readOnlyConfinement === true
    // Read-only confinement wins over any mode that the task or the settings name.
    const permissionMode = isReadOnly ? 'plan' : (task.permissionMode ?? settings.permissionMode)
    const { directory, parentSessionId } = run.record
    const mcpServers =
      host.mcpServers?.getClaudeSdkMcpServersForWorkspace({ repoRoot: directory, parentSessionId }) ?? {}
    const model = task.model?.trim() || settings.model
    const { additionalDirectories, effort, systemPromptAppend: append } = task
    return {
      sdk,
      options: {
        pathToClaudeCodeExecutable: program,
        cwd: directory,
        env,
        permissionMode,
        mcpServersDelivery: deliveryFor(version),
        // A folder that comes from elsewhere could bring commands of its own.
        settingSources: ['user'],
        maxBudgetUsd: aboveZero(task.maxBudgetUsd) ?? settings.maxBudgetUsd,
        maxTurns: Math.max(1, Math.floor(aboveZero(task.maxTurns) ?? defaultTurns)),
        includePartialMessages: true,
        systemPrompt: { type: 'preset', preset: 'claude_code', ...(append && { append }) },
        disallowedTools: permissionMode === 'plan' ? [...hostTools, ...editingTools] : hostTools,
        canUseTool: createCanUseToolHandler(this.#runs, run, {
          isConfined: task.autoApproveConfinedWorktree === true,
          isReadOnly: permissionMode === 'plan',
        }),
        ...(additionalDirectories?.length && { additionalDirectories }),
        ...(Object.keys(mcpServers).length > 0 && { mcpServers }),
        ...(effort && { effort }),
        ...(model && { model }),
      },
    }
  }
}

/**
 * Lets zero, negative and endless values count as not given. For the turns above, 0 leads to the
 * default of 40, 2.9 is cut to 2, and 0.5 is cut to 0 and then raised to 1.
 */
const aboveZero = (value = 0) => (Number.isFinite(value) && value > 0 ? value : undefined)

const refused = (message = '') => new ExternalDelegateError({ delegate: 'claude', message })

const failure = (error: unknown): RunEnd => ({ status: 'failed', error: messageOf(error) })

/**
 * Gives the share of one task: with 0.75 on the record before and 1 after, the cost is 0.25. Left
 * out, `before` is the record itself, so a task that did nothing shows 0 for what is known.
 * Figures that aren't known are left out instead of shown as 0.
 */
function resultOf(
  { id, run }: ClaudeSession,
  end: RunEnd,
  before: Pick<ClaudeDelegateRunResult, 'costUsd' | 'turns'> = run.record,
): ClaudeDelegateRunResult {
  const { costUsd, directory, reply, turns, worktreePath } = run.record
  return {
    ...end,
    ok: end.status === 'completed',
    subagentId: run.id,
    agentSessionId: id || null,
    cwd: directory,
    reply: reply.trim(),
    ...(worktreePath && { worktreePath }),
    ...(costUsd !== undefined && { costUsd: costUsd - (before.costUsd ?? 0) }),
    ...(turns !== undefined && { turns: turns - (before.turns ?? 0) }),
  }
}
