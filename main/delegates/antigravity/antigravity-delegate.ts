/*
 * Runs tasks in the Antigravity program and keeps what is needed to go on with them. `runTask`
 * finds or begins a run, and `#work` borrows a warm runner for it, in which `#converse` sends the
 * prompt and then what was said meanwhile. What the person says comes through `#say`, which adds
 * it to the working turn, keeps it until a usage limit is over, or starts a new turn by way of
 * `runTask`. A `KnownRun` links these paths with its task, agent session and present work. Plans
 * to resume after a limit end in `#say`, too.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import type { AntigravityDelegateStatus } from '#shared/contracts/antigravity-status.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { personal, untilLeft } from '../../base/person.ts'
import type { WatchedStatus } from '../../inference/status/provider-statuses.ts'
import type { AntigravitySetup } from '../antigravity-setup.ts'
import { createDelegateRuns } from '../delegate-runs.ts'
import { ExternalDelegateError } from '../external-delegate-error.ts'
import { folderFor, withinLimits } from '../going-on.ts'
import type { DelegateHost } from '../host.ts'
import type { DelegateResult, DelegateTask } from '../manager.ts'
import type { DelegateRun, DelegateRuns, RunEnd } from '../runs.ts'
import type { ExternalSubagentAdapter, OperationResult } from '../subagent-adapter.ts'
import { createDelegateWorktree } from '../worktree.ts'
import { AutoResumeScheduler } from './auto-resume.ts'
import { AntigravityProgram, type AntigravityProgramOptions } from './cli/antigravity-program.ts'
import { isAntigravityAccessDenied } from './cli/sign-in-errors.ts'
import { CrashHistory } from './crash-history.ts'
import type { AntigravityLaunch } from './launch.ts'
import { normalizeAcpModelId } from './protocol/session-config.ts'
import { showRun } from './run-events.ts'
import type { AcpAgentRunner } from './runner/acp-agent-runner.ts'
import { AntigravityConfigOptionsCache } from './runner/session-settings.ts'
import type { AcpTurnUsage } from './runner-events.ts'
import type { AntigravityDelegateSettings } from './settings.ts'
import type { RunnerListener, WarmRunners } from './warm-runners.ts'

/** Empty fields leave the choice to the settings. */
export interface AntigravityDelegateTaskInput extends DelegateTask {
  readonly effort?: string
  readonly executionMode?: string
}

/**
 * What `runTask` resolves with once a run exists, whether it went well or not. What goes wrong
 * before that, such as a used-up quota for a new task, rejects instead.
 */
export interface AntigravityDelegateRunResult
  extends DelegateResult,
    Partial<Pick<AcpTurnUsage, 'outputTokens' | 'thoughtTokens'>> {
  /** Why nothing was tried. */
  readonly errorCode?: ExternalDelegateError['code']
  /** When there is quota again. */
  readonly usageLimitResetAtMs?: number
}

/**
 * `onChange` is left out because the manager sets it itself, and turns it into `onStatus` with the
 * whole status.
 */
export interface AntigravityDelegateManagerDeps extends Omit<AntigravityProgramOptions, 'onChange'> {
  readonly host: DelegateHost
  /** Hears when something has changed by itself, such as the end of a sign-in. */
  readonly onStatus: (status: AntigravityDelegateStatus) => void
}

/**
 * Made once by `#begin` and kept between turns, so that a later message finds the limits, the
 * agent's session and the folder again.
 */
interface KnownRun {
  readonly run: DelegateRun
  /** The latest one. What the person says later is done within the same limits. */
  task: AntigravityDelegateTaskInput
  /** What was said while it waits for its limit. The next turn begins with it. */
  readonly waiting: string[]
  /** The agent's own. */
  sessionId?: string
  /** What it is doing, until that is over or was stopped. */
  work?: { readonly stopped: AbortSignal; readonly unheard: string[]; runner?: AcpAgentRunner }
}

/** What one person has given it to do. */
interface Kept {
  /**
   * By the id of the run, which is also what a task gives as `sessionId` to go on with it.
   */
  readonly runs: Map<string, KnownRun>
  /** Most people never have one. */
  runners?: Promise<WarmRunners>
}

/** So long at least a run waits that was refused when its limit should have been over, as by a clock that goes fast. */
const nextTryMs = 60_000

const resumePrompt =
  'Continue from where you left off. Your previous turn stopped because the usage limit was reached; it has reset.'

/** Hands tasks to Google's Antigravity program on this computer. */
export class AntigravityDelegateManager implements AntigravitySetup {
  readonly #options: AntigravityDelegateManagerDeps
  readonly #program: AntigravityProgram
  readonly #runs: DelegateRuns
  /**
   * Asked for by a call at each use, as it belongs to the person and not to the manager. The
   * second function closes the warm runners when that person's things are given up.
   */
  readonly #kept = personal(
    (): Kept => ({ runs: new Map() }),
    ({ runners }) => void runners?.then((warm) => warm.close()),
  )
  readonly #configs = new AntigravityConfigOptionsCache()
  readonly #crashes = new CrashHistory()
  /**
   * The scheduler reports a plan by its time and a cancelled one as 0, which is how the run's
   * `resumesAtMs` goes back to 0.
   */
  readonly #resumes = personal(
    () => new AutoResumeScheduler((id, resumesAtMs) => this.#tellPlan(id, resumesAtMs)),
    (resumes) => resumes.cancelAll(),
  )
  readonly status: WatchedStatus<AntigravityDelegateStatus>
  readonly subagents: ExternalSubagentAdapter
  #isClosed = false

  constructor(options: AntigravityDelegateManagerDeps) {
    this.#options = options
    // `status` is set at the end of this constructor, so `onChange` must not be called while the
    // program is being made.
    this.#program = new AntigravityProgram({ ...options, onChange: () => options.onStatus(this.status.current) })
    const kind = {
      idPrefix: 'ext_agy_',
      requestPrefix: 'extperm_agy_',
      agent: 'Antigravity',
      runtime: 'antigravity-acp',
      starting: 'Running Antigravity...',
      resuming: 'Running Antigravity...',
    }
    this.#runs = createDelegateRuns(kind, options.host)
    const adapter = this.#runs.adapter((run, text) => this.#say(run, text))
    // The plan and the waiting messages go before the run itself is stopped. Otherwise a run at
    // rest could start again by itself, or begin its next turn with words from before the stop.
    const stop: ExternalSubagentAdapter['stop'] = (id) => {
      this.#resumes().cancel(id.trim())
      this.#kept().runs.get(id.trim())?.waiting.splice(0)
      return adapter.stop(id)
    }
    // Closing the adapter closes the whole manager, with its sign-in, plans and warm runners.
    this.subagents = { ...adapter, stop, close: () => this.close() }
    // Read anew each time, so the status doesn't go stale. It is a function out here because
    // `this` inside the getter below would be the status object.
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

  /**
   * Rejects when nothing could be begun. Once there is a run, failures become a result with
   * `status: 'failed'`, so that they show on the run as well.
   */
  async runTask(given: AntigravityDelegateTaskInput, signal?: AbortSignal): Promise<AntigravityDelegateRunResult> {
    const left = untilLeft()
    // An id that isn't known finds nothing, and the task is then begun as a new run.
    const earlier = this.#kept().runs.get(given.sessionId?.trim() ?? '')
    const folder = earlier && folderFor(earlier.run, given)
    const refusal = this.#refusal(folder)
    if (refusal) throw failure(refusal)
    if (earlier && folder !== earlier.run.record.directory) {
      this.#runs.step(earlier.run, { kind: 'moved', directory: folder ?? '' })
    }
    // A new task is refused here, before a run or a worktree is made for it. For an earlier run
    // `#work` makes the same check, so that the refusal becomes the result of its turn.
    if (!earlier) this.#checkQuota(given)
    // Prepared before `#begin`, so that a failure leaves no run and no worktree behind. An earlier
    // run prepares inside its turn.
    const launch = earlier ? undefined : await this.#program.prepare(given.environment)
    const known = earlier ?? (await this.#begin(given, left))
    // Going on can't widen what the first task allowed. An execution mode that isn't given is
    // taken over from the latest task.
    const task = earlier
      ? withinLimits({ ...given, executionMode: given.executionMode ?? earlier.task.executionMode }, earlier.task)
      : given
    const { run } = known
    // Replaces the earlier task before the turn starts, so what is said later goes by these
    // values.
    known.task = task
    given.onStarted?.(run.id)
    // Stands when the turn is stopped before or during its work. What the work returns after a
    // stop is not taken over, as it would tell of the closed runner and not of the stop.
    let end: WorkEnd = { status: 'stopped' }
    await this.#runs.turn(
      run,
      async (stopped) => {
        const done = await this.#work(known, task, stopped, launch).catch(
          (error): WorkEnd => ({
            status: 'failed',
            error: messageOf(error),
            ...(error instanceof ExternalDelegateError && error.code && { errorCode: error.code }),
          }),
        )
        if (!stopped.aborted) end = done
        return done
      },
      signal,
    )
    const result = resultOf(known, end)
    // Turns begun by `#say` have nobody waiting for their result, so the host is told, unless the
    // manager was closed or the person has left meanwhile.
    if (given.direct && !this.#isClosed && !left.aborted) this.#options.host.onRunCompleted(run, result)
    return result
  }

  async getWarmPoolStats() {
    // Looks without making a pool, so both numbers are 0 until a task has needed a runner.
    const runners = await this.#kept().runners
    return {
      warmIdleRunners: runners?.idleCount ?? 0,
      warmReuseCount: runners?.reuseCount ?? 0,
      circuitBreakerTrips: this.#crashes.trips,
    }
  }

  async probe({ forceQuotaRefresh = false } = {}): Promise<AntigravityDelegateStatus> {
    // Taken before the probe, because the change from refused to granted is what counts. Access
    // that was granted all along leaves the crash history as it is.
    const { access } = this.status.current
    await this.#program.probe(forceQuotaRefresh)
    const status = this.status.current
    // What has failed for want of a sign-in may be tried again.
    if (access === 'refused' && status.access === 'granted') this.#crashes.clear()
    return status
  }

  async installCli(): Promise<AntigravityDelegateStatus> {
    await this.#program.install()
    // Forced, since what was known of quotas and access before the installation tells nothing of
    // the new program.
    return this.probe({ forceQuotaRefresh: true })
  }

  async startLogin(): Promise<{ readonly authUrl?: string }> {
    // The callback runs when the sign-in is done, long after this method has resolved with the
    // address. Its failures are logged, as no caller is left to hear them.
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

  /** Those that wait for a limit don't go on by themselves any more. */
  cancelResumes(): void {
    this.#resumes().cancelAll()
  }

  async close(): Promise<void> {
    // Set first, so that `#refusal` turns away new tasks and messages while the rest is still
    // being closed.
    this.#isClosed = true
    this.cancelResumes()
    await Promise.all([this.cancelLogin(), this.#runs.close()])
    // Read after the runs have closed, because a turn that was winding down may have made the pool
    // in the meantime.
    await (await this.#kept().runners)?.close()
  }

  async #begin(task: AntigravityDelegateTaskInput, left: AbortSignal): Promise<KnownRun> {
    const folder = path.resolve(task.cwd?.trim() || this.#options.host.defaultFolder())
    // A task that says `false` gets no worktree even where the settings ask for one by default.
    // Without a word from the task the settings decide.
    const made =
      (task.worktree ?? this.getConfig().worktreeByDefault) &&
      (await createDelegateWorktree(folder, task.worktree, 'agy/'))
    // Whoever wants a copy relies on it.
    if (made && !made.ok) throw failure(made.error ?? 'Failed to create isolated git worktree for Antigravity.')
    const worktreePath = made ? made.path : undefined
    // Making the worktree takes time, and no run should be begun for somebody who has left during
    // it.
    left.throwIfAborted()
    const run = this.#runs.begin({
      parentSessionId: task.parentSessionId?.trim() ?? '',
      conversationId: task.conversationId,
      description: task.description.trim() || 'Antigravity delegate',
      prompt: task.prompt.trim(),
      directory: worktreePath ?? folder,
      ...(worktreePath && { worktreePath }),
    })
    const known = { run, task, waiting: [] }
    this.#kept().runs.set(run.id, known)
    return known
  }

  /** Why nothing can be done at all. The folder is that of a run which is to go on. */
  #refusal(folder?: string): string | undefined {
    // Undefined means that nothing stands in the way. A new task has no folder to look for yet.
    if (this.#isClosed) return 'AntigravityDelegateManager is closed.'
    if (folder !== undefined && !existsSync(folder)) return `The folder of this run is gone: ${folder}`
  }

  /** What comes while the agent works joins its turn, or is the next one when the agent can't take it any more. */
  async #say({ id }: DelegateRun, text: string): Promise<OperationResult> {
    const known = this.#kept().runs.get(id)
    if (!known) return { ok: false, error: 'This run has not begun yet.' }
    const { run, task, work } = known
    if (work && !work.stopped.aborted) {
      // It may still be starting, or have just come to rest. What was said to something that is stopped ends with it.
      const keep = () => {
        // The turn may have ended while the runner was refusing the text. Then its list isn't read
        // any more, and the text goes through `#say` again to start a new turn.
        if (known.work === work) work.unheard.push(text)
        else if (!work.stopped.aborted) void this.#say(run, text)
      }
      // `steer` hands the text to the agent in the middle of its turn. Without a runner yet, the
      // text goes to `unheard`, which `#converse` empties after the first prompt.
      if (work.runner) void work.runner.steer(text).catch(keep)
      else keep()
      return { ok: true }
    }
    const error = this.#refusal(run.record.directory)
    if (error) return { ok: false, error }
    // Both are needed. With a plan but quota back again, the message starts a turn at once, and
    // that turn cancels the plan.
    if (this.#resumes().hasScheduled(id) && this.#exhaustedBucket(task)) {
      known.waiting.push(text)
      return { ok: true }
    }
    // How it goes is told by the run.
    void this.runTask({ ...task, ...onlyOnce, prompt: text, sessionId: id, direct: true })
    return { ok: true }
  }

  async #work(
    known: KnownRun,
    task: AntigravityDelegateTaskInput,
    stopped: AbortSignal,
    found?: Prepared,
  ): Promise<WorkEnd> {
    const work: NonNullable<KnownRun['work']> = { stopped, unheard: [] }
    known.work = work
    const kept = this.#kept()
    try {
      // Comes before the plan is cancelled: a task refused for want of quota must leave the run
      // waiting for its reset.
      this.#checkQuota(task)
      // This turn takes the place of the planned one, which would otherwise repeat the work.
      this.#resumes().cancel(known.run.id)
      const prepared = found ?? (await this.#program.prepare(task.environment))
      const { authMode } = this.getConfig()
      const launch = this.#launch(prepared)
      const cwd = known.run.record.directory
      // Crashes are counted for one way of starting in one folder. Another setting, environment or
      // folder gives another key, and so a fresh count.
      const key = JSON.stringify([launch, cwd])
      // Throws when this launch has crashed too often, before a process is started.
      this.#crashes.check(key)
      const hold = (binaryPath: string, pid: number) => this.#program.runtimes.hold(binaryPath, pid)
      const options = { launch, cwd, authMode, configs: this.#configs, hold }
      // The steps above may have taken a while, and a stopped turn should not start a process.
      stopped.throwIfAborted()
      // Loaded with the first task that needs it. The promise is kept, not the pool, so that two
      // tasks starting together share one.
      kept.runners ??= import('./warm-runners.ts').then(({ WarmRunners }) => new WarmRunners())
      return await (await kept.runners).use(options, async (runner, listen) => {
        const stop = () => void runner.close()
        stopped.addEventListener('abort', stop, { once: true })
        // The stop may have come while the runner was starting, and a listener added after an
        // abort isn't called.
        if (stopped.aborted) stop()
        work.runner = runner
        listen(this.#listener(known, task, runner, stopped))
        try {
          // What was said during the limit comes first, each message set apart by an empty line.
          // Two waiting messages and the resume prompt make one prompt of three parts.
          const prompt = [...known.waiting.splice(0), task.prompt.trim()].join('\n\n')
          const end = await this.#converse(known, { ...task, prompt }, runner, work.unheard, launch.env.GEMINI_HOME)
          this.#program.setAccess(false)
          // Whoever has prepared the environment takes it away again.
          return { result: end, isFit: end.status === 'completed' && !stopped.aborted && !task.environment }
        } catch (error) {
          if (isAntigravityAccessDenied(error)) this.#program.setAccess(true)
          // A stop closes the runner and so makes it fail, too. Counting that would block a launch
          // that works.
          if (!stopped.aborted) this.#crashes.add(key)
          throw error
        } finally {
          work.runner = undefined
          stopped.removeEventListener('abort', stop)
        }
      })
    } finally {
      // Cleared before `#say` is called, which would otherwise add the text to the list of this
      // finished turn. Turns of one run must not overlap, as this clears whatever is there.
      known.work = undefined
      // Something is left over when a limit or an error ended the turn before it was read. It is
      // said once more, and then waits or starts a turn.
      if (work.unheard.length > 0 && !stopped.aborted) void this.#say(known.run, work.unheard.join('\n\n'))
    }
  }

  /** Does the task, and then whatever the person has said meanwhile. */
  async #converse(
    known: KnownRun,
    task: AntigravityDelegateTaskInput,
    runner: AcpAgentRunner,
    unheard: string[],
    geminiHome: string | undefined,
  ): Promise<WorkEnd> {
    const { run } = known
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
      mcpServers: settings.shareMcpServers ? this.#options.host.mcpServers?.buildChildMcpServers(child) : undefined,
    }
    let end = await runner.runTurn({ ...turn, files, prompt: task.prompt, sessionId: known.sessionId })
    // After a limit the rest stays in the list, for `#work` to hand on. More may be added during a
    // turn, so the list is looked at again after each one.
    while (unheard.length > 0 && !end.usageLimit) {
      const prompt = unheard.splice(0).join('\n\n')
      // The session is read from the run each time, as the listener fills it in during the first
      // turn. The files went with the first prompt and aren't sent again.
      end = await runner.runTurn({ ...turn, prompt, sessionId: known.sessionId })
    }
    const { usage, usageLimit } = end
    if (!usageLimit) return { status: 'completed', usage, reply: end.reply }
    const { message: error, resetAtMs } = usageLimit
    // The person may have switched it off meanwhile.
    const { autoResumeAfterUsageLimit, enabled } = this.getConfig()
    // A prepared environment belongs to whoever made it and may be gone by the time of the reset,
    // so such a task gets no plan.
    const goesOn = enabled && autoResumeAfterUsageLimit && !task.environment && !known.work?.stopped.aborted
    // Looks at the end of the prompt, because waiting messages are put before the resume prompt.
    // If this turn was itself a resume and the reset lies five seconds back, the next try is 60
    // seconds from now and not at once.
    const soonest = task.prompt.endsWith(resumePrompt) ? Date.now() + nextTryMs : 0
    if (resetAtMs && goesOn) this.#resumeAt(Math.max(resetAtMs, soonest), known)
    return { status: 'failed', error, usage, usageLimitResetAtMs: resetAtMs }
  }

  /** The agent tells the time of the reset in round numbers, and so sometimes too early. */
  #resumeAt(time: number, known: KnownRun): void {
    this.#resumes().schedule(known.run.id, time, () => {
      // Looks at the quota report when the plan is due. If the agent said one second and the
      // bucket says six, the run is planned anew for the bucket's time.
      const resetsAtMs = this.#exhaustedBucket(known.task)?.resetsAtMs
      if (resetsAtMs) this.#resumeAt(resetsAtMs, known)
      else void this.#say(known.run, resumePrompt)
    })
  }

  #tellPlan(id: string, resumesAtMs: number): void {
    const run = this.#runs.get(id)
    if (run) this.#runs.change(run, { resumesAtMs })
  }

  #listener(
    known: KnownRun,
    task: AntigravityDelegateTaskInput,
    runner: AcpAgentRunner,
    stopped: AbortSignal,
  ): RunnerListener {
    const isReadOnly = task.readOnlyConfinement === true || task.executionMode === 'plan'
    const limits = { isConfined: task.autoApproveConfinedWorktree === true, isReadOnly }
    const show = showRun(this.#runs, known.run, runner, limits)
    // The session id and the program's news are taken even after a stop, so that the run can be
    // resumed. What is shown ends with the stop.
    return (event) => {
      if (event.kind === 'session_opened') known.sessionId = event.sessionId
      this.#program.hear(event)
      if (!stopped.aborted) show(event)
    }
  }

  #exhaustedBucket({ model }: AntigravityDelegateTaskInput) {
    // A task without a model of its own is measured by the one in the settings at this moment.
    return this.#program.exhaustedBucket(normalizeAcpModelId(model ?? this.getConfig().model))
  }

  #checkQuota(task: AntigravityDelegateTaskInput): void {
    const bucket = this.#exhaustedBucket(task)
    if (!bucket) return
    const message = `Antigravity quota bucket "${bucket.modelGroup}/${bucket.bucketName}" is exhausted.`
    throw new ExternalDelegateError({ delegate: 'antigravity', code: 'quota_exhausted', message })
  }

  #launch({ args, binaryPath, env, unsetEnvKeys }: Prepared): AntigravityLaunch {
    const { disableTelemetry, enableSandbox } = this.getConfig()
    const flags = [...(disableTelemetry ? ['--disable-telemetry'] : []), ...(enableSandbox ? ['--sandbox'] : [])]
    // The program's own arguments come last, after the flags from the settings. These are part of
    // the crash key, so switching the sandbox also starts a new count.
    const command = ['acp', '--stdio', '--process-per-session', ...flags, ...args]
    return { binaryPath, args: command, env, unsetEnvKeys }
  }
}

const failure = (message: string) => new ExternalDelegateError({ delegate: 'antigravity', message })

type Prepared = Awaited<ReturnType<AntigravityProgram['prepare']>>

interface WorkEnd extends RunEnd, Pick<AntigravityDelegateRunResult, 'errorCode' | 'usageLimitResetAtMs'> {
  readonly usage?: AcpTurnUsage
  readonly reply?: string
}

/** What belongs to a task's first turn. */
const onlyOnce = { cwd: undefined, onStarted: undefined, attachmentPaths: undefined }

/**
 * What the run has recorded comes before the reply of the last turn, which is used when the record
 * is blank. `ok` is true for a completed turn and false for a failed or stopped one.
 */
function resultOf({ run, sessionId }: KnownRun, { usage, ...end }: WorkEnd): AntigravityDelegateRunResult {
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
