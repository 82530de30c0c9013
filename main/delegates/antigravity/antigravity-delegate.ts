import { existsSync } from 'node:fs'
import path from 'node:path'
import type { AntigravityDelegateStatus } from '#shared/contracts/antigravity-status.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { WatchedStatus } from '../../inference/status/provider-statuses.ts'
import type { AntigravitySetup } from '../antigravity-setup.ts'
import { createDelegateRuns } from '../delegate-runs.ts'
import { folderFor, withinLimits } from '../going-on.ts'
import type { DelegateHost } from '../host.ts'
import type { DelegateResult, DelegateTask } from '../manager.ts'
import type { DelegateRun, DelegateRuns, RunEnd } from '../runs.ts'
import type { ExternalSubagentAdapter, OperationResult } from '../subagent-adapter.ts'
import { makeDelegateWorktree } from '../worktree.ts'
import { AutoResume } from './auto-resume.ts'
import { AntigravityProgram, type AntigravityProgramOptions } from './cli/antigravity-program.ts'
import { isAntigravityAccessDenied } from './cli/sign-in-errors.ts'
import { CrashHistory } from './crash-history.ts'
import type { AntigravityLaunch } from './launch.ts'
import { normalizeAcpModelId } from './protocol/session-config.ts'
import { showRun } from './run-events.ts'
import type { AcpAgentRunner } from './runner/acp-agent-runner.ts'
import { ModelConfigs } from './runner/session-settings.ts'
import type { AcpTurnUsage } from './runner-events.ts'
import type { AntigravityDelegateSettings } from './settings.ts'
import type { RunnerListener, WarmRunners } from './warm-runners.ts'

/** Empty fields leave the choice to the settings. */
export interface AntigravityTask extends DelegateTask {
  readonly effort?: string
  readonly executionMode?: string
}

export interface AntigravityResult
  extends DelegateResult,
    Partial<Pick<AcpTurnUsage, 'outputTokens' | 'thoughtTokens'>> {
  /** When there is quota again. */
  readonly usageLimitResetAtMs?: number
}

export interface AntigravityDelegateOptions extends Omit<AntigravityProgramOptions, 'onChange'> {
  readonly host: DelegateHost
  /** Hears when something has changed by itself, such as the end of a sign-in. */
  readonly onStatus: (status: AntigravityDelegateStatus) => void
}

interface KnownRun {
  readonly run: DelegateRun
  /** The latest one. What the person says later is done within the same limits. */
  task: AntigravityTask
  /** The agent's own. */
  sessionId?: string
  /** What the person has said that the agent hasn't heard yet; undefined while it doesn't work. */
  unheard?: string[]
  runner?: AcpAgentRunner
}

const resumePrompt =
  'Continue from where you left off. Your previous turn stopped because the usage limit was reached; it has reset.'

/** Hands tasks to Google's Antigravity program on this computer. */
export class AntigravityDelegate implements AntigravitySetup {
  readonly #options: AntigravityDelegateOptions
  readonly #program: AntigravityProgram
  readonly #runs: DelegateRuns
  readonly #known = new Map<string, KnownRun>()
  /** Most people never have one. */
  #runners: Promise<WarmRunners> | undefined
  readonly #configs = new ModelConfigs()
  readonly #crashes = new CrashHistory()
  readonly #resumes = new AutoResume()
  readonly status: WatchedStatus<AntigravityDelegateStatus>
  readonly subagents: ExternalSubagentAdapter
  #isClosed = false

  constructor(options: AntigravityDelegateOptions) {
    this.#options = options
    this.#program = new AntigravityProgram({ ...options, onChange: () => options.onStatus(this.status.current) })
    const kind = {
      idPrefix: 'ext_agy_',
      requestPrefix: 'extperm_agy_',
      agent: 'Antigravity',
      runtime: 'antigravity-acp',
    }
    this.#runs = createDelegateRuns(kind, options.host)
    const adapter = this.#runs.adapter((run, text) => this.#say(run, text))
    const stop: ExternalSubagentAdapter['stop'] = (id) => {
      this.#resumes.cancel(id.trim())
      return adapter.stop(id)
    }
    this.subagents = { ...adapter, stop, close: () => this.close() }
    const current = () => this.#program.describe(this.activeRuns)
    this.status = {
      get current() {
        return current()
      },
      refresh: () => this.probe(),
    }
  }

  getConfig(): AntigravityDelegateSettings {
    return this.#options.getSettings()
  }

  get activeRuns(): number {
    return this.#runs.active
  }

  async runTask(given: AntigravityTask, signal?: AbortSignal): Promise<AntigravityResult> {
    const earlier = this.#known.get(given.sessionId?.trim() ?? '')
    const folder = earlier && folderFor(earlier.run, given)
    const refusal = this.#refusal(folder)
    if (refusal) throw new Error(refusal)
    if (earlier && folder !== earlier.run.record.directory) {
      this.#runs.step(earlier.run, { kind: 'moved', directory: folder ?? '' })
    }
    if (!earlier) this.#checkQuota(given)
    const launch = earlier ? undefined : await this.#program.prepare(given.environment)
    const known = earlier ?? (await this.#begin(given))
    const task = earlier
      ? withinLimits({ ...given, executionMode: given.executionMode ?? earlier.task.executionMode }, earlier.task)
      : given
    const { run } = known
    known.task = task
    this.#resumes.cancel(run.id)
    given.onStarted?.(run.id)
    let end: WorkEnd = { status: 'stopped' }
    await this.#runs.turn(
      run,
      async (stopped) => {
        end = await this.#work(known, task, stopped, launch).catch((error) => ({
          status: 'failed',
          error: messageOf(error),
        }))
        return end
      },
      signal,
    )
    if (run.record.status === 'stopped') end = { status: 'stopped' }
    return resultOf(known, end)
  }

  async probe({ forceQuotaRefresh = false } = {}): Promise<AntigravityDelegateStatus> {
    await this.#program.probe(forceQuotaRefresh)
    return this.status.current
  }

  async installCli(): Promise<AntigravityDelegateStatus> {
    await this.#program.install()
    return this.probe({ forceQuotaRefresh: true })
  }

  async startLogin(): Promise<{ readonly authUrl?: string }> {
    const authUrl = await this.#program.startLogin(() => {
      this.#crashes.clear() // they may have failed for want of it
      this.probe({ forceQuotaRefresh: true })
        .then(this.#options.onStatus)
        .catch((error) => logNonFatalError('agent/antigravity-delegate', error, 'probe-after-sign-in'))
    })
    return { ...(authUrl && { authUrl }) }
  }

  async submitLoginCode(code: string): Promise<boolean> {
    return this.#program.submitLoginCode(code)
  }

  cancelLogin(): Promise<void> {
    return this.#program.cancelLogin()
  }

  async close(): Promise<void> {
    this.#isClosed = true
    this.#resumes.close()
    await Promise.all([this.cancelLogin(), this.#runs.close()])
    await (await this.#runners)?.close()
  }

  async #begin(task: AntigravityTask): Promise<KnownRun> {
    const folder = path.resolve(task.cwd?.trim() || this.#options.host.defaultFolder())
    const made =
      (task.worktree ?? this.getConfig().worktreeByDefault) &&
      (await makeDelegateWorktree(folder, task.worktree, 'agy/'))
    // Whoever wants a copy relies on it.
    if (made && !made.ok) throw new Error(made.error)
    const worktreePath = made ? made.path : undefined
    const run = this.#runs.begin({
      parentSessionId: task.parentSessionId?.trim() ?? '',
      conversationId: task.conversationId,
      description: task.description.trim() || 'Antigravity delegate',
      prompt: task.prompt.trim(),
      directory: worktreePath ?? folder,
      ...(worktreePath && { worktreePath }),
    })
    const known = { run, task }
    this.#known.set(run.id, known)
    return known
  }

  /** Why nothing can be done at all. The folder is that of a run which is to go on. */
  #refusal(folder?: string): string | undefined {
    if (this.#isClosed) return 'AntigravityDelegateManager is closed.'
    if (folder !== undefined && !existsSync(folder)) return `The folder of this run is gone: ${folder}`
  }

  /** What comes while the agent works joins its turn, or is the next one when the agent can't take it any more. */
  async #say({ id }: DelegateRun, text: string): Promise<OperationResult> {
    const known = this.#known.get(id)
    if (!known) return { ok: false, error: 'This run has not begun yet.' }
    const { run, runner, task } = known
    if (known.unheard) {
      // It may still be starting, or have just come to rest.
      const keep = () => (known.unheard ? void known.unheard.push(text) : void this.#say(run, text))
      if (runner) void runner.steer(text).catch(keep)
      else keep()
      return { ok: true }
    }
    const error = this.#refusal(run.record.directory)
    if (error) return { ok: false, error }
    // How it goes is told by the run.
    void this.runTask({ ...task, ...onlyOnce, prompt: text, sessionId: id })
    return { ok: true }
  }

  async #work(known: KnownRun, task: AntigravityTask, stopped: AbortSignal, found?: Prepared): Promise<WorkEnd> {
    known.unheard = []
    try {
      this.#checkQuota(task)
      const prepared = found ?? (await this.#program.prepare(task.environment))
      const { authMode } = this.getConfig()
      const launch = this.#launch(prepared)
      const cwd = known.run.record.directory
      const key = JSON.stringify([launch, cwd])
      if (this.#crashes.hasTooMany(key)) {
        throw new Error('Antigravity ACP router crashed 3 times within 10 minutes; circuit breaker open.')
      }
      const hold = (binaryPath: string, pid: number) => this.#program.runtimes.hold(binaryPath, pid)
      const options = { launch, cwd, authMode, configs: this.#configs, hold }
      this.#runners ??= import('./warm-runners.ts').then(({ WarmRunners }) => new WarmRunners())
      return await (await this.#runners).use(options, async (runner, listen) => {
        const stop = () => void runner.close()
        stopped.addEventListener('abort', stop, { once: true })
        if (stopped.aborted) stop()
        known.runner = runner
        listen(this.#listener(known, task, runner, stopped))
        try {
          const end = await this.#converse(known, task, runner, launch.env.GEMINI_HOME)
          this.#program.setAccess(false)
          // Whoever has prepared the environment takes it away again.
          return { result: end, isFit: end.status === 'completed' && !stopped.aborted && !task.environment }
        } catch (error) {
          if (isAntigravityAccessDenied(error)) this.#program.setAccess(true)
          if (!stopped.aborted) this.#crashes.add(key)
          throw error
        } finally {
          known.runner = undefined
          stopped.removeEventListener('abort', stop)
        }
      })
    } finally {
      const { run, unheard = [] } = known
      known.unheard = undefined
      if (unheard.length > 0) void this.#say(run, unheard.join('\n\n'))
    }
  }

  /** Does the task, and then whatever the person has said meanwhile. */
  async #converse(
    known: KnownRun,
    task: AntigravityTask,
    runner: AcpAgentRunner,
    geminiHome: string | undefined,
  ): Promise<WorkEnd> {
    const { run, unheard = [] } = known
    const settings = this.getConfig()
    const { additionalDirectories, attachmentPaths: files, systemPromptAppend } = task
    const { directory: repoRoot, parentSessionId } = run.record
    const child = { harness: 'antigravity', delegateDepth: 1, repoRoot, parentSessionId, geminiHome }
    const readOnly = task.readOnlyConfinement === true
    const turn = {
      additionalDirectories,
      systemPromptAppend,
      readOnly,
      model: task.model ?? settings.model,
      effort: task.effort ?? settings.effort,
      executionMode: readOnly ? 'plan' : (task.executionMode ?? settings.executionMode),
      mcpServers: settings.shareMcpServers ? this.#options.host.mcpServers?.list(child) : undefined,
    }
    let end = await runner.runTurn({ ...turn, files, prompt: task.prompt.trim(), sessionId: known.sessionId })
    while (unheard.length > 0 && !end.usageLimit) {
      const prompt = unheard.splice(0).join('\n\n')
      end = await runner.runTurn({ ...turn, prompt, sessionId: known.sessionId })
    }
    const { usage, usageLimit } = end
    if (!usageLimit) return { status: 'completed', usage, reply: end.reply }
    const { message: error, resetAtMs } = usageLimit
    if (resetAtMs && settings.autoResumeAfterUsageLimit && !task.environment) {
      this.#resumes.schedule(run.id, resetAtMs, () => void this.#say(run, resumePrompt))
    }
    return { status: 'failed', error, usage, usageLimitResetAtMs: resetAtMs }
  }

  #listener(known: KnownRun, task: AntigravityTask, runner: AcpAgentRunner, stopped: AbortSignal): RunnerListener {
    const isReadOnly = task.readOnlyConfinement === true || task.executionMode === 'plan'
    const limits = { isConfined: task.autoApproveConfinedWorktree === true, isReadOnly }
    const show = showRun(this.#runs, known.run, runner, limits)
    return (event) => {
      if (event.kind === 'session_opened') known.sessionId = event.sessionId
      this.#program.hear(event)
      if (!stopped.aborted) show(event)
    }
  }

  #checkQuota({ model }: AntigravityTask): void {
    const bucket = this.#program.exhaustedBucket(normalizeAcpModelId(model ?? this.getConfig().model))
    if (bucket) throw new Error(`Antigravity quota bucket "${bucket.modelGroup}/${bucket.bucketName}" is exhausted.`)
  }

  #launch({ args, binaryPath, env, unsetEnvKeys }: Prepared): AntigravityLaunch {
    const { disableTelemetry, enableSandbox } = this.getConfig()
    const flags = [...(disableTelemetry ? ['--disable-telemetry'] : []), ...(enableSandbox ? ['--sandbox'] : [])]
    const command = ['acp', '--stdio', '--process-per-session', ...flags, ...args]
    return { binaryPath, args: command, env, unsetEnvKeys }
  }
}

type Prepared = Awaited<ReturnType<AntigravityProgram['prepare']>>

interface WorkEnd extends RunEnd, Pick<AntigravityResult, 'usageLimitResetAtMs'> {
  readonly usage?: AcpTurnUsage
  readonly reply?: string
}

/** What belongs to a task's first turn. */
const onlyOnce = { cwd: undefined, onStarted: undefined, attachmentPaths: undefined }

function resultOf({ run, sessionId }: KnownRun, { usage, ...end }: WorkEnd): AntigravityResult {
  const { directory, reply, worktreePath } = run.record
  return {
    ...end,
    ok: end.status === 'completed',
    subagentId: run.id,
    agentSessionId: sessionId ?? null,
    cwd: directory,
    reply: reply.trim() || (end.reply ?? ''),
    ...(worktreePath && { worktreePath }),
    ...(usage && { outputTokens: usage.outputTokens, thoughtTokens: usage.thoughtTokens }),
  }
}
