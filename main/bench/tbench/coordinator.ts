/*
 * Answers the typed command and leads a practice from a task's name to its verdict. A start
 * resolves the task, makes sure of runtime and image, starts a container and binds it to the
 * conversation; then the prompt goes to the engine, and the tests run once the turn has ended. The
 * practices are held by conversation, one at most for each, and several methods read or end them.
 * Work that has containers is tracked besides, so that closing can wait for it.
 */
import path from 'node:path'
import { parseTBenchCommand, type TBenchCommand } from '#shared/commands/tbench-command.ts'
import type { TBenchTaskSummary } from '#shared/contracts/tbench.ts'
import type { PracticeCalls } from '#shared/ipc/calls/practice.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { personal, untilLeft } from '../../base/person.ts'
import type { VantrelEngine } from '../../engine/vantrel-engine.ts'
import type { Feature, TypedCommand } from '../../host/feature.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import { catalogueFolder, listTBenchTasks, tbenchFolder } from './catalogue/list-tasks.ts'
import { loadTBenchTask } from './catalogue/load-task.ts'
import { filterTBenchTasks, resolveTBenchTask } from './catalogue/resolve-task.ts'
import { syncTBenchCatalog, type TBenchCatalogSyncResult } from './catalogue/sync-catalogue.ts'
import { ensureContainerRuntime, needDocker } from './containers/container-runtime.ts'
import { runDocker, type TBenchRun } from './containers/docker.ts'
import { removeContainer, removeLeftContainers, startTBenchContainer } from './containers/practice-container.ts'
import { ensureTBenchImage } from './containers/task-image.ts'
import { runTBenchVerifier } from './containers/verifier.ts'
import {
  buildTBenchPromptPreamble,
  containerGoneNote,
  renderLoaded,
  renderStatus,
  renderTBenchCatalogTable,
  renderTBenchVerdict,
  tbenchUsageText,
  verdictNote,
} from './practice-texts.ts'
import type {
  TBenchCatalogOptions,
  TBenchPracticeSession,
  TBenchProgress,
  TBenchTask,
  TBenchVerification,
} from './records.ts'
import type { TBenchProcessResult } from './run-tool.ts'

/**
 * What the practice needs of the program around it. The coordinator asks for it anew when it needs
 * it, not in its constructor.
 */
export interface PracticeHost {
  readonly engine: Pick<
    VantrelEngine,
    | 'bindConversationContainer'
    | 'consumeHeldEndedEvent'
    | 'emitEngineEvent'
    | 'nextExternalTicket'
    | 'queueConversationContextNote'
    | 'sendPrompt'
    | 'waitForIdle'
  >
  readonly selectModel: (model: string) => void
  /** What the person says in a conversation waits until the returned function is called. */
  readonly holdPrompts: (conversationId: string) => () => void
  /**
   * Told after a sync with the tasks it returned, also when it returned an error with them.
   */
  readonly onCatalogue: (tasks: readonly TBenchTaskSummary[]) => void
}

/** Nobody has typed a command whose steps could be shown. */
const silent: TBenchProgress = { status() {}, step: () => () => {} }

/**
 * A running container together with its latest verdict, which is null until a first grading has
 * come to an end.
 */
interface Practice extends TBenchPracticeSession {
  verification: TBenchVerification | null
}

/** Answers `/tbench`: the agent practises in a container of the conversation until the person stops it. */
export class TBenchPracticeCoordinator implements Feature {
  readonly #host: () => PracticeHost
  readonly #places: TBenchCatalogOptions
  /**
   * The key is the conversation's id, or "" for prompts without one. The second function stops
   * what is left, and goes through #follow so that close waits for it.
   */
  readonly #practices = personal(
    () => new Map<string, Practice>(),
    () => void this.#follow(this.#stopAll()),
  )
  /**
   * Conversations that know of their lost container, so that hasPractised doesn't queue the same
   * note at each call.
   */
  readonly #toldOfLoss = personal(() => new Set<string>())
  /** Work that has containers of its own, and removes them at its end. */
  readonly #running = new Set<Promise<unknown>>()
  /**
   * The end of a queue of syncs. It never rejects, so a sync that fails doesn't stop the next.
   */
  #syncing: Promise<unknown> = Promise.resolve()
  /**
   * One clean-up for the life of the coordinator, which starts that come at the same time wait for
   * together.
   */
  #cleaned: Promise<void> | undefined

  readonly commands: NonNullable<Feature['commands']>

  constructor(places: TBenchCatalogOptions, host: () => PracticeHost) {
    this.#places = places
    this.#host = host
    const answer = (typed: TypedCommand) => this.#answer(typed)
    this.commands = { tbench: answer, tb: answer, 'terminal-bench': answer }
  }

  readonly invokes = invokeFamily<PracticeCalls, TBenchPracticeCoordinator>({
    async tbenchListTasks(practice) {
      const known = await practice.state()
      // Only an empty catalogue is fetched, and without showing steps. The state is then read once
      // more, since the first answer was empty.
      if (known.tbenchTasks.length === 0) await practice.#sync({ progress: silent })
      return known.tbenchTasks.length > 0 ? known : practice.state()
    },
  })(() => this)

  async state(): Promise<{ tbenchTasks: readonly TBenchTaskSummary[] }> {
    return { tbenchTasks: (await listTBenchTasks(this.#places)).map(summaryOf) }
  }

  /** Commands have been told to stop by then. */
  async close(): Promise<void> {
    // A start under way can still add its practice after the first round of stopping, so the
    // running work is awaited as well. The tracked promises don't reject.
    await Promise.all([this.#stopAll(), ...this.#running])
    await this.#stopAll() // one may just have been ready
  }

  async #stopAll(): Promise<void> {
    // The keys are copied into an array first, because #stop takes entries out of the map.
    await Promise.all([...this.#practices().keys()].map((conversationId) => this.#stop(conversationId)))
  }

  /**
   * The caller gets the work itself, with its error. The tracked promise swallows the error and
   * takes itself out of the set when the work has ended.
   */
  #follow<Result>(work: Promise<Result>): Promise<Result> {
    const settled = work.catch(() => {}).finally(() => this.#running.delete(settled))
    this.#running.add(settled)
    return work
  }

  listTasks({ filter, suite }: Pick<Partial<TBenchCommand>, 'filter' | 'suite'> = {}): Promise<readonly TBenchTask[]> {
    return listTBenchTasks(this.#places).then((tasks) => filterTBenchTasks(tasks, { filter, suite }))
  }

  /** The containers that run, as programs outside see them. */
  listSessions(): readonly object[] {
    return [...this.#practices().values()].map((practice) => {
      const { containerName, containerWorkdir, conversationId, image, startedAtMs, task, trialId } = practice
      // Runtime and folders on this machine are left out, and of the image only the tag is told.
      const about = { trialId, conversationId, containerName, containerWorkdir, startedAtMs, task }
      return { ...about, imageTag: image.tag, lastVerification: practice.verification }
    })
  }

  /** Whether a conversation has practised in that folder. If its container is gone, the agent learns of it. */
  hasPractised(conversationId: string, folder: string): boolean {
    // The separator matters: without it a neighbouring folder such as trials-old would count as
    // well.
    if (!folder.startsWith(this.#trialsDir + path.sep)) return false
    // The map lives in memory, so a conversation from an earlier run of the program has its folder
    // here but no practice.
    if (!this.#practices().has(conversationId) && !this.#toldOfLoss().has(conversationId)) {
      this.#toldOfLoss().add(conversationId)
      this.#host().engine.queueConversationContextNote(conversationId, containerGoneNote)
    }
    return true
  }

  get #trialsDir(): string {
    return path.join(tbenchFolder(this.#places), 'trials')
  }

  /**
   * The returned text is the answer to show. Nothing is returned when the agent's turn is itself
   * the answer, and a failure is thrown.
   */
  async #answer({ conversationId, signal, text }: TypedCommand): Promise<string | undefined> {
    const command = parseTBenchCommand(text)
    if (!command) return tbenchUsageText
    const progress = this.#tellProgress(conversationId)
    // The run ends when the command is interrupted or when the person leaves, whichever comes
    // first.
    const run: TBenchRun = { signal: AbortSignal.any([signal, untilLeft()]), progress }
    // Any command that could be parsed selects the model, even one that only asks for help.
    this.#host().selectModel(AGENT_TAVIK_MODEL_OPTION_ID)
    switch (command.subcommand) {
      case 'help':
        return tbenchUsageText
      case 'sync': {
        // With true, tasks that are here are brought up to date; the list below fetches them only
        // when there are none.
        const { error, tasks } = await this.#sync(run, true)
        if (error) throw new Error(error)
        const counts = (['tb4', 'tb2'] as const).map((suite) => filterTBenchTasks(tasks, { suite }).length)
        return [
          `### Synced Terminal-Bench Catalog (\`${tasks.length}\` tasks)`,
          `- **Location:** \`${catalogueFolder(this.#places)}\``,
          `- **Suites:** TB 4.1 (\`${counts[0]}\`) · TB 2.0 (\`${counts[1]}\`)`,
          '- Composer `/tbench ` run-name autocomplete has been refreshed.',
        ].join('\n')
      }
      case 'list': {
        const { error, tasks } = await this.#sync(run)
        if (error) throw new Error(error)
        const { filter, suite } = command
        const finish = run.progress.step('[tbench] Scan Terminal-Bench task directories')
        const matching = filterTBenchTasks(tasks, command)
        const output = `Discovered ${tasks.length} tasks (${matching.length} matching filter "${filter || suite}")`
        finish({ exitCode: 0, output })
        // The suite auto stands for no choice and stays out of the heading: tb2 with the filter
        // git gives "tb2 git", and auto with git gives "git".
        const label = [suite === 'auto' ? '' : suite, filter].filter(Boolean).join(' ')
        return renderTBenchCatalogTable(tasks, matching, label)
      }
      case 'status':
        return this.#describe(conversationId, run)
      case 'stop': {
        const practice = this.#practices().get(conversationId)
        if (!practice) return 'No active Terminal-Bench container to stop on this conversation.'
        const { containerName, task } = practice
        const finish = run.progress.step(`[tbench stop] docker rm -f ${containerName}`)
        const removed = await this.#stop(conversationId)
        // The conversation has let go of the container even when docker couldn't remove it, so the
        // error has to tell both.
        if (removed && removed.exitCode !== 0) {
          finish(removed)
          throw new Error(
            `The agent has left container ${containerName}, but it couldn't be removed: ${removed.output}`,
          )
        }
        finish({ exitCode: 0, output: `Stopped and removed ${containerName} (${task.slug}).` })
        const container = `\`${containerName}\` (\`${task.name}\`)`
        return `Stopped Terminal-Bench container ${container} and unbound session container routing.`
      }
      case 'verify': {
        const practice = this.#practices().get(conversationId)
        if (!practice) throw new Error(nothingToVerify)
        // The text is trimmed because it stands alone here, while after a turn it follows the
        // agent's answer.
        return (await this.#verify(practice, run, 'Latest /tbench verify result')).trim()
      }
      // What is left starts a practice: a task by name, a random one, or a reset.
      default:
        return this.#practise(command, conversationId, run)
    }
  }

  /** Fetches the tasks when there are none yet, or brings them up to date. */
  async #sync(run: TBenchRun, update = false): Promise<TBenchCatalogSyncResult> {
    // Each sync waits for the one before, so two never write the catalogue at once. This caller
    // awaits its own sync and so sees its own error.
    const sync = this.#syncing.then(() => syncTBenchCatalog({ ...this.#places, ...run, update }))
    this.#syncing = sync.catch(() => {})
    const { error, tasks } = await sync
    this.#host().onCatalogue(tasks.map(summaryOf))
    return { error, tasks }
  }

  async #describe(conversationId: string, { progress, signal }: TBenchRun): Promise<string> {
    const practice = this.#practices().get(conversationId)
    if (!practice) return nothingAttached
    const { containerName, runtime, verification } = practice
    const finish = progress.step(`[tbench status] Inspect ${containerName}`)
    const format = 'running={{.State.Running}} status={{.State.Status}} startedAt={{.State.StartedAt}}'
    const args = ['inspect', '--format', format, containerName]
    // The result goes into the step whatever it is: a container that has vanished shows there as a
    // failed inspect, and the answer is still given from what is known.
    finish(await runDocker(runtime, args, { timeoutMs: 6000, signal }))
    return renderStatus(practice, verification)
  }

  /**
   * Prompts of the person are held while the container is made and the first prompt is sent. After
   * that the method waits for the turn to end and grades it, unless the command or the task rules
   * that out.
   */
  async #practise(command: TBenchCommand, conversationId: string, run: TBenchRun): Promise<string | undefined> {
    // Taken at the start and read after the long wait for the turn, to see whether the person has
    // left in between.
    const left = untilLeft()
    const { engine, holdPrompts } = this.#host()
    const letPrompts = holdPrompts(conversationId)
    let practice: Practice
    try {
      // Followed, so that close waits for a container that is just being made.
      practice = await this.#follow(this.#begin(command, conversationId, run))
      const prompt = buildTBenchPromptPreamble(practice, command.extraPrompt)
      const { extraPrompt, loadOnly, subcommand } = command
      // A task that is only loaded, or reset without further words, sends no prompt. The preamble
      // waits as a note for the agent.
      if (loadOnly || (subcommand === 'reset' && !extraPrompt)) {
        // The person's next prompt begins the work.
        engine.queueConversationContextNote(conversationId, prompt)
        return renderLoaded(practice)
      }
      const { containerName, containerWorkdir, hostMirrorDir, task } = practice
      const about = `${task.suiteLabel} · ${task.category} · ${task.difficulty}`
      const place = `Container \`${containerName}\` mounted at \`${containerWorkdir}\``
      this.#say(conversationId, `**Terminal-Bench Practice:** \`${task.name}\` (${about}) — ${place}.\n\n`)
      const phase = `[tbench 5/5] Agent Tavik practicing on ${task.slug}…`
      run.progress.status(phase, `Container ${containerName} · ${containerWorkdir}`)
      // The last moment at which an interruption keeps the agent's turn from beginning.
      run.signal?.throwIfAborted()
      await engine.sendPrompt(prompt, {
        ...(conversationId && { conversationId }),
        model: AGENT_TAVIK_MODEL_OPTION_ID,
        cwd: hostMirrorDir,
        isBehind: true,
        bypassFastPath: true,
        suppressEndedEvent: !command.noVerify && task.hasVerifyScript,
      })
    } finally {
      // Also after a failed start, or the conversation would stay blocked.
      letPrompts()
    }
    // This must stay the exact opposite of suppressEndedEvent above. If the event were held and
    // the method returned here, nobody would tell that the turn has ended.
    if (command.noVerify || !practice.task.hasVerifyScript) return
    // The engine is given undefined, not "", for prompts without a conversation.
    await engine.waitForIdle(conversationId || undefined)
    if (left.aborted) return
    const ended = engine.consumeHeldEndedEvent(conversationId || undefined)
    // A turn that couldn't begin has told its end.
    if (!ended) return
    // A turn that was interrupted or failed isn't graded, but its end is still told.
    if (ended.ending !== 'interrupted' && ended.ending !== 'error') await this.#grade(practice, run)
    // Told after the grading, so that the verdict still belongs to the turn it judges.
    engine.emitEngineEvent(ended)
  }

  /** Below the agent's answer. */
  async #grade(practice: Practice, run: TBenchRun): Promise<void> {
    const { conversationId } = practice
    // The hold from the start was released when the prompt had gone out, so the grading takes one
    // of its own.
    const letPrompts = this.#host().holdPrompts(conversationId)
    try {
      this.#say(conversationId, await this.#verify(practice, run, 'Automatic post-turn verifier result'))
    } catch (error) {
      // An interruption is passed on and not shown as a failure of the verifier. Other errors
      // become a reply, and the turn can still end in the usual way.
      run.signal?.throwIfAborted()
      this.#say(conversationId, `\n\n> **Verifier Error:** ${messageOf(error)}`)
    } finally {
      letPrompts()
    }
  }

  /** From a task's name to a container to which the agent's tools lead. */
  async #begin(command: TBenchCommand, conversationId: string, run: TBenchRun): Promise<Practice> {
    const { progress, signal } = run
    const { pullImage: pull, rebuild, subcommand, suite } = command
    const random = subcommand === 'random'
    // A reset that names a task is treated like a plain start of that task; without a name it
    // takes the current one again.
    const isAgain = subcommand === 'reset' && !command.taskQuery
    const again = isAgain ? this.#practices().get(conversationId)?.task : undefined
    if (isAgain && !again) throw new Error('No active Terminal-Bench task to reset. Run `/tbench <task>` first.')
    // The id finds the same task again. A random choice is narrowed by the filter, and an empty
    // query leaves it open.
    const query = again?.id ?? (random ? command.filter : command.taskQuery)

    progress.status('Resolving Terminal-Bench task…', query || 'random')
    // Asked before the catalogue is fetched, so a machine without Docker learns of it without
    // waiting for a download.
    await needDocker()
    const synced = again ? undefined : await this.#sync(run)
    const finish = progress.step(`[tbench 1/5] Resolve task ${query || '(random)'}`)
    // The person may have changed it since.
    const same = again && (await loadTBenchTask(again.taskDir, again))
    const { error, task: found } = same
      ? { task: same }
      : await resolveTBenchTask({ query, random, suite }, this.#places)
    if (!found) {
      // A failed sync goes first, because a task that isn't found is often just its consequence.
      const reason = synced?.error ?? error
      finish({ exitCode: 1, output: reason })
      throw new Error(reason)
    }
    finish({ exitCode: 0, output: describeTask(found) })

    const runtime = await ensureContainerRuntime(run)
    const trialsDir = this.#trialsDir
    // This must happen once, before the coordinator starts its first container. The clean-up takes
    // any container that has a folder among the trials, so a later one would remove practices in
    // use.
    this.#cleaned ??= removeLeftContainers(runtime, trialsDir)
    await this.#cleaned
    const image = await ensureTBenchImage(found, runtime, { ...run, pull, rebuild })
    // The old container goes only when the new image is ready, so a failed pull or build leaves
    // the current practice as it was.
    await this.#stop(conversationId)
    signal?.throwIfAborted()
    const session = await startTBenchContainer({ ...run, conversationId, image, runtime, task: found, trialsDir })
    // The new container isn't in the map yet, so nobody else would remove it.
    if (signal?.aborted) await removeContainer(runtime, session.containerName)
    signal?.throwIfAborted()
    const practice: Practice = { ...session, verification: null }
    // There is no wait between the last check and this, so a finished start is either given up or
    // found by #stopAll.
    this.#practices().set(conversationId, practice)
    this.#host().engine.bindConversationContainer(conversationId, {
      ...session,
      dockerBin: runtime.dockerBin,
      dockerHost: runtime.dockerHost ?? undefined,
      taskSlug: found.slug,
    })
    return practice
  }

  /**
   * A verdict goes three ways: it is kept for the status, queued as a note for the agent, and
   * returned as text for the person. When the verifier throws, the earlier verdict stays.
   */
  async #verify(practice: Practice, run: TBenchRun, result: string): Promise<string> {
    const verification = await this.#follow(runTBenchVerifier(practice, run))
    practice.verification = verification
    this.#host().engine.queueConversationContextNote(practice.conversationId, verdictNote(result, verification))
    return renderTBenchVerdict(practice, verification)
  }

  async #stop(conversationId: string): Promise<TBenchProcessResult | undefined> {
    const practice = this.#practices().get(conversationId)
    if (!practice) return
    // Taken out before the first wait, so a second stop finds nothing and returns undefined.
    this.#practices().delete(conversationId)
    this.#toldOfLoss().add(conversationId)
    const { engine } = this.#host()
    // The agent's tools are led away before the container is removed, so no call goes into one
    // that is just vanishing.
    engine.bindConversationContainer(conversationId, null)
    engine.queueConversationContextNote(conversationId, containerGoneNote)
    // A removal that docker refuses doesn't throw; the caller reads it from the exit code.
    return removeContainer(practice.runtime, practice.containerName)
  }

  #say(conversation: string, text: string): void {
    this.#host().engine.emitEngineEvent({ kind: 'reply', text, conversationId: conversation || undefined })
  }

  /**
   * Turns phases and steps into events of the conversation in which the command was typed.
   */
  #tellProgress(conversation: string): TBenchProgress {
    const left = untilLeft()
    const { engine } = this.#host()
    const of = { conversationId: conversation || undefined }
    const tell: typeof engine.emitEngineEvent = (event) => {
      // Work may go on for a while after the person has left, and its events are dropped then.
      if (!left.aborted) engine.emitEngineEvent(event)
    }
    return {
      status: (phase, detail) => tell({ kind: 'turn_status', phase, detail, ...of }),
      // Opens a step at once and returns the function that closes it with the result. Both events
      // carry the same command text.
      step(command) {
        tell({ kind: 'ask', command, ticket: engine.nextExternalTicket(), ...of })
        return ({ exitCode: exit, output, timedOut = false }) =>
          tell({ kind: 'command', command, exit, output, timed_out: timedOut, ...of })
      },
    }
  }
}

/**
 * Thrown as an error, since a grading without a container can't be done. The next text is a plain
 * answer, because asking for the status is fine without one.
 */
const nothingToVerify =
  'No active Terminal-Bench container is attached to this conversation. Load a task first with `/tbench <task>`.'
const nothingAttached =
  'No Terminal-Bench container is currently attached to this conversation. Run `/tbench <task>` or `/tbench list` to ' +
  'start one.'

/**
 * The output of the first step. An empty subcategory leaves no slash behind, and a task without
 * tags has no line for them.
 */
function describeTask(task: TBenchTask): string {
  const { category, cpus, difficulty, id, memoryMb, name, subcategory, suiteLabel, tags, verifierMode } = task
  return [
    `Task: ${name} (${id})`,
    `Suite: ${suiteLabel} · Category: ${[category, subcategory].filter(Boolean).join(' / ')} · Difficulty: ${difficulty}`,
    `Resources: ${cpus} CPU · ${memoryMb} MB RAM · Verifier: ${verifierMode}`,
    ...(tags.length > 0 ? [`Tags: ${tags.join(', ')}`] : []),
  ].join('\n')
}

/**
 * The part of a task that lists outside the practice get, without folders and limits. An empty
 * description is left out altogether.
 */
const summaryOf = (task: TBenchTask): TBenchTaskSummary => ({
  slug: task.slug,
  suite: task.suite,
  suiteLabel: task.suiteLabel,
  category: task.category,
  difficulty: task.difficulty,
  hasPrebuiltImage: task.dockerImage !== null,
  ...(task.description && { description: task.description }),
})
