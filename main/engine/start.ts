/*
 * Starts the engine for a host and connects its events to that host. `startEngine` goes through
 * the promise in `ctx.boot`, and `boot` puts the finished engine in `ctx.engine`, where later
 * calls find it. `bootEngine` makes the folders, loads the plugins, builds the engine in a scope
 * and listens before it takes up left work. The signal of `ctx.closing` refuses new starts and
 * interrupts one that is underway.
 */
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { Context, Deferred, Effect, Exit, Layer, Scope, Stream } from 'effect'
import {
  type EngineApi,
  type EngineEvent,
  type EnginePlugin,
  EngineService,
  engineLayer,
} from '#platform/engine/index.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { privateVariables, searchKeys, withKeyEnv } from '../base/env/key-env.ts'
import { getDesktopLogger } from '../base/logger.ts'
import { makeDesktopLoggerLayer } from '../base/logger-layer.ts'
import { loginVariables } from '../base/processes/login-shell-env.ts'
import { committedFiles } from '../exec/workspace/committed-files.ts'
import { ignoreAlike } from '../exec/workspace/ignore-alike.ts'
import { listCutOff, shownTo, takeUpLeftWork } from './after-crash.ts'
import type { EngineHostContext } from './context.ts'
import { AgentEngineBootError } from './errors.ts'
import { refillArchive } from './operations/conversation-mirror.ts'
import { pluginHost } from './plugin-host.ts'

/**
 * The running engine. The first call starts it, calls meanwhile share that start, and after a failed one the next call
 * tries again.
 */
export const startEngine = (ctx: EngineHostContext): Effect.Effect<EngineApi, AgentEngineBootError> =>
  Effect.suspend(() => {
    // Comes before the look at `ctx.engine`, so a closing host refuses even when an engine is
    // still there.
    if (ctx.closing.signal.aborted) return Effect.fail(closedError())
    if (ctx.engine) return Effect.succeed(ctx.engine)
    // `boot` always reaches an `await` before it can end, so its `finally` clears the field after
    // this assignment and not before it.
    ctx.boot ??= boot(ctx)
    const booting = ctx.boot
    return Effect.tryPromise({ try: () => booting, catch: bootError })
  })

async function boot(ctx: EngineHostContext): Promise<EngineApi> {
  const { signal } = ctx.closing
  try {
    await ctx.filesAreFree
    ctx.wasCutOff()
    const logged = Effect.provide(bootEngine(ctx), makeDesktopLoggerLayer(getDesktopLogger()))
    const { cutOff, engine } = await Effect.runPromise(logged, { signal })
    // Set before `ready` is emitted: whoever calls `startEngine` on that event gets this engine at
    // once.
    ctx.engine = engine
    // Not awaited: `ready` doesn't wait for the listing, and whoever needs it waits for this
    // promise.
    ctx.allListed = Effect.runPromise(listCutOff(ctx, engine, cutOff.keys()))
    // `runSync` throws when an effect has to wait, so `refillArchive` must finish without anything
    // asynchronous.
    Effect.runSync(refillArchive(ctx, engine))
    const shown = shownTo(ctx.options.whoIsHere?.(), cutOff)
    ctx.emit({ kind: 'ready', ...(shown.length > 0 && { cutOff: shown }) })
    return engine
  } catch (error) {
    throw signal.aborted ? closedError() : error
  } finally {
    // Cleared after success too, when `ctx.engine` answers instead. After a failure, a rejected
    // promise left here would be given to each later call.
    ctx.boot = null
  }
}

/** An interrupt, which comes when the host closes, ends whatever has started by then. */
const bootEngine = Effect.fnUntraced(function* (ctx: EngineHostContext) {
  const { config, database } = ctx.paths
  // A database in memory needs no folder. For one at `/data/db/main.sqlite`, `/data/db` is made
  // beside the config folder.
  yield* createFolders(database === ':memory:' ? [config] : [config, path.dirname(database)])
  const plugins = yield* Effect.tryPromise({
    try: async () => ctx.options.plugins(pluginHost(ctx)),
    catch: bootError,
  })
  // Made by hand because the engine must outlive this generator; a scope bound to the effect would
  // close as soon as it returned.
  const scope = yield* Scope.make()
  const started = Effect.gen(function* () {
    const engine = Context.get(yield* Layer.buildWithScope(engineLayer(definition(ctx, plugins)), scope), EngineService)
    // Must come before `takeUpLeftWork`, or events that this work sets off could pass unheard.
    yield* listen(ctx, engine, scope)
    const cutOff = yield* takeUpLeftWork(ctx, engine)
    ctx.engineScope = scope
    return { cutOff, engine }
  })
  // A failure or interrupt closes the scope, which also ends the listening fiber. After success it
  // stays open, held by `ctx.engineScope`.
  return yield* Effect.onExit(started, (exit) => (Exit.isSuccess(exit) ? Effect.void : Scope.close(scope, exit)))
})

const createFolders = (folders: readonly string[]) =>
  Effect.tryPromise({
    try: () => Promise.all(folders.map((folder) => mkdir(folder, { recursive: true }))),
    catch: bootError,
  })

const definition = (ctx: EngineHostContext, plugins: readonly EnginePlugin[]) => ({
  app: { name: 'vantrel', version: '1.0.0' },
  database: { path: ctx.paths.database },
  config: { directory: ctx.paths.config, project: false, claude: false } as const,
  instructions: { claude: false } as const,
  fs: { filewatcher: false, fff: false } as const,
  plugins,
  privateVariables,
  committedFiles,
  ignoreAlike,
  loginVariables,
  searchKeys: keysOf(Object.values(searchKeys)),
})

function keysOf(variables: readonly string[]) {
  const env = withKeyEnv(process.env)
  return Object.fromEntries(variables.map((name) => [name, env[name]]))
}

/** Returns when no event can be missed any more. */
const listen = Effect.fnUntraced(function* (ctx: EngineHostContext, engine: EngineApi, scope: Scope.Scope) {
  const connected = yield* Deferred.make<void>()
  const take = (event: EngineEvent) =>
    event.type === 'server.connected' ? Deferred.succeed(connected, undefined) : Effect.sync(() => route(ctx, event))
  // Forked into the engine's scope, so that listening goes on after this function has returned.
  yield* Effect.forkIn(Stream.runForEach(engine.events.subscribe(), take), scope)
  yield* Deferred.await(connected)
})

/** An event that can't be handled must not keep the following ones from being heard. */
function route(ctx: EngineHostContext, event: EngineEvent): void {
  try {
    ctx.routeEvent(ctx, event)
  } catch (error) {
    logNonFatalError('engine', error, event.type)
  }
}

const closedError = () => new AgentEngineBootError({ message: 'VantrelEngine is closed.' })

function bootError(cause: unknown): AgentEngineBootError {
  // An error can pass through here twice, in `bootEngine` and again in `startEngine`; it isn't
  // wrapped a second time.
  if (cause instanceof AgentEngineBootError) return cause
  return new AgentEngineBootError({ message: messageOf(cause), cause })
}
