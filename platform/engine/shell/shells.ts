/*
 * Runs shell commands for sessions, follows each process to its end and keeps a stored record
 * beside its output file. `shells` holds the records, while `running` holds only the processes
 * that this engine still follows. `run` asks the hooks, starts the process and leaves its end to a
 * detached watcher, so that a command can outlive the call that started it. To stop one is to mark
 * it, end its process group and wait for that watcher, which then records the end. `cleanUp`
 * closes records that an earlier engine left as running and removes old ones.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Effect, Fiber, type Scope, Stream } from 'effect'
import { EngineError, EngineToolError, engineNames } from '../contract/common.ts'
import type { ShellCreateEvent } from '../contract/plugin.ts'
import type { ShellInfo } from '../contract/records.ts'
import { newID } from '../ids.ts'
import type { EngineParts, Shells, StoredShell } from '../parts.ts'
import { storeOp } from '../store/database.ts'
import { chosenModel } from '../turn/chosen-model.ts'
import { openStarter } from './command-starter.ts'
import { removeOldFiles } from './old-files.ts'
import { followOutput, readPart } from './output.ts'
import {
  defaultShell,
  endGroup,
  endOrphans,
  hasGroup,
  type ShellProcess,
  startCommand,
  startOfProcess,
} from './processes.ts'
import { surplusOf } from './surplus.ts'

/**
 * Seven days, or 604,800,000 ms, counted for a shell from its end and not from its start.
 */
const keptFilesMs = 7 * 24 * 60 * 60 * 1000
/** In bytes, for readers that name none. */
const outputLimit = 64 * 1024
const ownVariables = {
  /** Nobody can write in an editor: git takes the message that it proposes, as after a conflict. */
  GIT_EDITOR: 'true',
  /** With the person's own, `cd build && rm -rf *` may empty another project's folder. */
  CDPATH: '',
  /** Even `git status` locks the index, to note what it has seen, and the person's rebase would break off. */
  GIT_OPTIONAL_LOCKS: '0',
}
/** How long files that a command names are watched while something that it has started goes on. */
const watchedMs = 10_000
const lookEveryMs = 100
/** What a signal has ended has a higher exit code. */
const highestExit = 128

type Needs = Pick<
  EngineParts,
  'agents' | 'catalogue' | 'config' | 'environment' | 'events' | 'files' | 'hooks' | 'paths' | 'store'
>

/** A process that this engine started. */
interface Running {
  readonly pid: number
  /** Ends when everybody was told of the shell's end. */
  readonly watching: Fiber.Fiber<void>
  /**
   * Set before the process is ended, so that `watch` reports this status instead of 'exited'.
   */
  stopped?: 'killed' | 'timeout'
}

/**
 * Records that an earlier engine left as running are loaded as they are and stay so until
 * `cleanUp` is run.
 */
export const makeShells = Effect.fnUntraced(function* (
  needs: Needs,
): Effect.fn.Return<Shells, EngineError, Scope.Scope> {
  const { environment, events, files, hooks, paths, store } = needs
  const scope = yield* Effect.scope
  const shells = new Map((yield* storeOp(store.shells.list)).map((shell) => [shell.info.id, shell]))
  const running = new Map<string, Running>()
  /** Commands that have ended, but not all that they started: "server &". */
  const parents = new Set<number>()
  const listeners: ((shell: StoredShell) => Effect.Effect<void>)[] = []

  // Goes by the record, not by `running`: while the watcher still tells others of an end, the id
  // is in that map but its status has changed.
  const isRunning = (id: string) => shells.get(id)?.info.status === 'running'
  // The map changes before the store does. When the end of a shell can't be stored, this engine
  // still sees it as ended.
  const save = (shell: StoredShell) =>
    storeOp(() => {
      shells.set(shell.info.id, shell)
      store.shells.save(shell)
    })
  const tellListeners = (shell: StoredShell) =>
    Effect.forEach(listeners, (listener) => listener(shell), { discard: true })

  /** Runs masked: a process must never be left without a record. */
  const start = Effect.fnUntraced(function* (sessionID: string, cwd: string, event: ShellCreateEvent) {
    const id = newID('sh')
    const file = join(paths.shells, sessionID, `${id}.out`)
    const cantStart = ({ message }: Error) =>
      new EngineToolError({ message: `The command can't be started: ${message}` })
    // Has to come before the start, as the command may change the files at once.
    const noteChanges = yield* keepFiles(sessionID, event).pipe(Effect.mapError(cantStart))
    const process = yield* Effect.tryPromise({
      try: () => startCommand(event, file),
      catch: (error) => cantStart(error as Error),
    }).pipe(Effect.tapError(() => noteChanges()))
    const { pid } = process
    const { command } = event
    const time = { started: Date.now() }
    const info: ShellInfo = { id, sessionID, status: 'running', command, cwd, file, pid, time }
    // A pid alone may be given to another process later. `endLeftOver` compares this value before
    // it ends anything.
    const processStarted = yield* Effect.promise(() => startOfProcess(pid))
    // Without a record no later engine could find the process, so its group is ended before the
    // error goes out.
    yield* save({ info, background: false, processStarted }).pipe(
      Effect.tapError(() => Effect.promise(() => endGroup(pid))),
      Effect.mapError(({ message }) => new EngineToolError({ message })),
    )
    events.publish('shell.created', { info })
    // Detached, so that it goes on when the caller's fiber ends. `watchLeft` only builds an effect
    // here; it runs once `watch` gets to it.
    const watching = yield* Effect.forkDetach(watch(id, process, noteChanges, watchLeft(sessionID, event, pid)))
    running.set(id, { pid, watching })
    return { id, watching }
  })

  /** Gives what is to be done when the command has ended. */
  const keepFiles = (sessionID: string, { keeps = { paths: [] } }: ShellCreateEvent) =>
    Effect.map(
      files.keep({ sessionID }, keeps),
      (noteChanges) => (wasServer?: boolean) => noteChanges(wasServer).pipe(logged(unstored)),
    )

  /** Of "(sleep 2; sort -o names.txt names.txt) &", the shell has ended at once. */
  const watchLeft = Effect.fnUntraced(function* (sessionID: string, { keeps }: ShellCreateEvent, pid: number) {
    // Without named files or a process left in the group there is nothing to wait for.
    if (!keeps?.paths.length || !hasGroup(pid)) return
    // A second round of keeping, since the first one is closed when the shell itself ends.
    const noteChanges = yield* files.keep({ sessionID }, { paths: keeps.paths })
    const waiting = Effect.promise(async () => {
      const end = Date.now() + watchedMs
      // Looks every 100 ms for at most 10 s. The timer doesn't keep the program alive.
      while (hasGroup(pid) && Date.now() < end) await sleep(lookEveryMs, undefined, { ref: false })
    })
    // Forked, so that the shell's end is told without waiting up to 10 s for what it left running.
    yield* Effect.forkIn(Effect.andThen(waiting, noteChanges()).pipe(logged(unstored)), scope)
  }, logged(unstored))

  // The order counts: changes to files are noted before the record says that the shell has ended,
  // so whoever waits for this fiber finds both done.
  const watch = (
    id: string,
    process: ShellProcess,
    noteChanges: (wasServer: boolean) => Effect.Effect<void>,
    goOn: Effect.Effect<void>,
  ) =>
    Effect.promise(() => process.ended).pipe(
      // What works in the background ends by itself, unless it is a server.
      Effect.tap(({ exit }) => {
        // A signal from elsewhere counts too: SIGTERM gives 143, which is 128 + 15. Only a
        // background shell that was stopped is passed on as a server.
        const wasStopped = running.get(id)?.stopped !== undefined || exit > highestExit
        return noteChanges(wasStopped && shells.get(id)!.background)
      }),
      Effect.tap(() => goOn),
      Effect.tap(() =>
        Effect.sync(() => {
          // Adds this pid and at once drops each one whose group is gone, itself included. `ended`
          // reads the set next, to spare outputs that may still grow.
          for (const pid of parents.add(process.pid)) if (!hasGroup(pid)) parents.delete(pid)
        }),
      ),
      Effect.flatMap((end) => ended(id, { status: running.get(id)?.stopped ?? 'exited', ...end })),
      Effect.ensuring(Effect.sync(() => running.delete(id))),
    )

  // Needs a record in `shells`. A failure to store is only logged, so the event and the listeners
  // still get the end.
  const ended = Effect.fnUntraced(function* (id: string, how: Pick<ShellInfo, 'status' | 'exit' | 'signal' | 'pipe'>) {
    const { info, ...rest } = shells.get(id)!
    const shell = { ...rest, info: { ...info, ...how, time: { ...info.time, completed: Date.now() } } }
    yield* save(shell).pipe(logged('The end of a shell could not be stored.'))
    events.publish('shell.exited', { info: shell.info })
    if (shell.background) yield* tellListeners(shell)
    // What a command has left running may still write to its output.
    const settled = [...shells.values()].filter(({ info: { id, pid } }) => !isRunning(id) && !(pid && parents.has(pid)))
    yield* Effect.forEach(surplusOf(settled), remove, { discard: true })
  })

  // Listeners hear of such a shell twice: here while it runs, and from `ended` when it is over.
  const toBackground = (id: string) => {
    const shell = { ...shells.get(id)!, background: true }
    return Effect.andThen(save(shell).pipe(logged('A background shell could not be stored.')), tellListeners(shell))
  }

  // Comes back only when the watcher is through. An id that isn't in `running` is no error, so a
  // shell that has ended can be stopped again.
  const stop = (id: string, status: 'killed' | 'timeout') =>
    Effect.suspend(() => {
      const shell = running.get(id)
      if (!shell) return Effect.void
      // The first reason stays: a kill during a timeout still gives 'timeout'.
      shell.stopped ??= status
      // Once the end is recorded, the pid is no longer ours to signal, and only the watcher is
      // waited for.
      const end = isRunning(id) ? Effect.promise(() => endGroup(shell.pid)) : Effect.void
      return Effect.andThen(end, Fiber.await(shell.watching))
    })

  const remove = ({ info: { id, file } }: StoredShell) =>
    Effect.gen(function* () {
      // The file goes first. If the store then fails, the record stays and a later removal can try
      // again, as `force` accepts a missing file.
      yield* Effect.promise(() => rm(file, { force: true }))
      yield* storeOp(() => store.shells.remove(id))
      shells.delete(id)
      events.publish('shell.deleted', { id })
    }).pipe(logged('An old shell could not be removed.'))

  /** A shell of an engine that crashed. The process that has its id now may be another one. */
  const endLeftOver = Effect.fnUntraced(function* ({ info: { id, pid }, processStarted }: StoredShell) {
    yield* Effect.promise(async () => {
      if (pid && processStarted && (await startOfProcess(pid)) === processStarted) await endGroup(pid)
    })
    // No watcher exists for it, so the end is recorded directly, also when the process was long
    // gone.
    yield* ended(id, { status: 'killed' })
  })

  const backgroundOf = (sessionID: string) =>
    [...shells.values()].filter(({ background, info }) => background && info.sessionID === sessionID)

  // When the scope closes, running commands are stopped, and so is what ended commands have left
  // behind. All at once, since each stop waits for its watcher.
  yield* Effect.addFinalizer(() =>
    Effect.all(
      [
        ...[...running.keys()].map((id) => stop(id, 'killed')),
        ...[...parents].map((pid) => Effect.promise(() => endOrphans(pid))),
      ],
      { concurrency: 'unbounded', discard: true },
    ),
  )

  // A model takes a moment to write its first command.
  const firstCommand = events.subscribe().pipe(
    Stream.filter(({ type, data }) => type === 'session.tool.input.started' && data.name === 'shell'),
    Stream.take(1),
  )
  yield* Effect.forkScoped(Stream.runForEach(firstCommand, () => Effect.sync(openStarter)))

  // A shell of another directory gives the same error as an unknown id.
  const find = (id: string, directory?: string) =>
    Effect.suspend(() => {
      const shell = shells.get(id)
      if (shell && (directory === undefined || directory === shell.info.cwd)) return Effect.succeed(shell.info)
      return Effect.fail(new EngineError({ code: 'not_found', message: `There is no shell ${id}.` }))
    })

  return {
    // Asks anew for each group, because the set is swept only when a command ends.
    hasLeftBehind: () => [...parents].some(hasGroup),
    // Only the hooks and the waiting can be interrupted. Between them the process gets its record,
    // and an interrupt while waiting kills it.
    run: ({ sessionID, command, cwd, limitMs, atLimit, onOutput }) =>
      Effect.uninterruptibleMask(
        Effect.fnUntraced(function* (restore) {
          const env = { ...environment(), ...ownVariables, [engineNames.sessionVariable]: sessionID }
          // The hooks get this object before `start` reads it, so the command recorded is the one
          // in the event, while the recorded folder is the caller's.
          const event: ShellCreateEvent = { command, cwd, shell: defaultShell(env), env }
          const session = store.sessions.get(sessionID)
          yield* restore(hooks.run('create.before', event, session && chosenModel(needs, session)?.providerID)).pipe(
            Effect.mapError(({ message }) => new EngineToolError({ message })),
          )
          const { id, watching } = yield* start(sessionID, cwd, event)
          // At the limit only the waiting is given up; the watcher goes on.
          const end = Effect.timeoutOption(Fiber.await(watching), limitMs)
          const { file } = shells.get(id)!.info
          yield* restore(onOutput ? Effect.raceFirst(end, followOutput(file, onOutput)) : end).pipe(
            Effect.onInterrupt(() => stop(id, 'killed')),
          )
          // Asks the record, not the timeout: a command that ended just at the limit keeps its own
          // status.
          if (isRunning(id)) yield* atLimit === 'leave' ? toBackground(id) : stop(id, 'timeout')
          // Read again, because each save puts a new object in the map.
          return shells.get(id)!.info
        }),
      ),
    list: ({ location } = {}) =>
      Effect.sync(() => {
        const all = [...shells.values()].map(({ info }) => info)
        return { data: location ? all.filter(({ cwd }) => cwd === location.directory) : all }
      }),
    get: ({ id, location }) => find(id, location?.directory),
    output: ({ id, cursor = 0, limit = outputLimit, location }) =>
      Effect.flatMap(find(id, location?.directory), ({ file }) =>
        Effect.tryPromise({
          try: () => readPart(file, cursor, limit),
          catch: (cause) =>
            new EngineError({ code: 'storage', message: `The output of ${id} can't be read: ${cause}`, cause }),
        }),
      ),
    kill: (id) => Effect.andThen(find(id), stop(id, 'killed')),
    running: (sessionID) => backgroundOf(sessionID).filter(({ info }) => isRunning(info.id)).length,
    background: backgroundOf,
    onBackground: (listener) => void listeners.push(listener),
    cleanUp: Effect.gen(function* () {
      // Marked as running but not followed here, so it comes from an earlier engine.
      const leftOver = [...shells.values()].filter(({ info: { id } }) => isRunning(id) && !running.has(id))
      yield* Effect.forEach(leftOver, endLeftOver, { concurrency: 'unbounded', discard: true })
      const before = Date.now() - keptFilesMs
      // Without an end, Infinity keeps a shell out. Those closed just above have ended now and
      // stay as well.
      const old = [...shells.values()].filter(({ info }) => (info.time.completed ?? Infinity) < before)
      yield* Effect.forEach(old, remove, { discard: true })
      for (const folder of [paths.shells, paths.toolOutput]) {
        yield* Effect.promise(() => removeOldFiles(folder, before))
      }
    }),
  }
})

const unstored = 'What a command did to files could not be stored.'

/**
 * Turns a failure into a log entry, so that the steps after it still run.
 */
const logged = (message: string) => Effect.catch((error: unknown) => Effect.logError(message, error))
