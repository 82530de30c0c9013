/*
 * Builds the engine from its definition and hands out its API. The store is opened and recovered
 * first; then come the parts, each given those it needs, then the plugins, and last the MCP
 * servers. Events, hooks and the store are shared by many parts, so these get the same instances
 * through `base`. The scopes forked on the way decide what is stopped first, apart from the order
 * of starting.
 */
import { Effect, Layer, Scope } from 'effect'
import { makeAgents } from './agents/agents.ts'
import { readConfig } from './config.ts'
import { type EngineApi, type EngineDefinition, EngineService } from './contract/engine.ts'
import { makeEnvironment } from './environment.ts'
import { makeEvents } from './events/bus.ts'
import { makeForms } from './forms/forms.ts'
import { makeHooks } from './hooks/hooks.ts'
import { makeMcpServers } from './mcp/servers.ts'
import { makeCatalogue } from './model/catalogue.ts'
import { makeModelRequests } from './model/request.ts'
import type { EngineParts } from './parts.ts'
import { makePaths } from './paths.ts'
import { makePermission } from './permission/permission.ts'
import { startPlugin } from './plugins.ts'
import { makeFileJournal } from './revert/file-journal.ts'
import { makeShells } from './shell/shells.ts'
import { storeOp, storePromise } from './store/database.ts'
import { recoverSessions } from './store/recovery.ts'
import { type EngineStore, openStore } from './store/store.ts'
import { reportJobEnds } from './subagent/job-ends.ts'
import { makeJobs } from './subagent/jobs.ts'
import { fileTools } from './tools/file-tools.ts'
import { questionTool } from './tools/question.ts'
import { makeToolRegistry } from './tools/registry.ts'
import { shellTool } from './tools/shell.ts'
import { subagentTool } from './tools/subagent.ts'
import { webfetchTool } from './tools/webfetch.ts'
import { websearchTool } from './tools/websearch.ts'
import { makeSessions } from './turn/sessions.ts'
import { makeWebSearch } from './websearch/registry.ts'

/**
 * The engine as a service. Building the layer fails when the database can't be opened or a plugin doesn't start.
 * Closing its scope stops executions, shells, MCP servers, plugins and the database, in this order.
 */
export const engineLayer = (definition: EngineDefinition) => Layer.effect(EngineService, startEngine(definition))

const startEngine = Effect.fnUntraced(function* (definition: EngineDefinition) {
  const config = yield* readConfig(definition)
  // Acquired before all else that needs closing, so it closes last and what ends before it can
  // still be written.
  const store = yield* Effect.acquireRelease(
    storeOp(() => openStore(definition.database.path)),
    ({ close }) => Effect.sync(close),
  )
  // Asked before recovery, which may change what the store holds about these sessions. The ids are
  // needed twice more: for reporting the ends of jobs and for the `cutOff` of the API.
  const cutOff = yield* storeOp(store.sessions.running)
  yield* storeOp(() => recoverSessions(store))
  // Made before the scopes below, so subscribers still hear of executions that end during closing.
  const events = yield* Effect.acquireRelease(Effect.sync(makeEvents), ({ close }) => Effect.sync(close))

  // Scopes close in the reverse order of these lines, whatever order their contents start in.
  const scope = yield* Effect.scope
  // Forked first, closed last of the three: sessions end while the servers and plugins they use
  // are still there, and the servers end before the plugins.
  const ofPlugins = yield* Scope.fork(scope)
  const ofServers = yield* Scope.fork(scope)
  const ofSessions = yield* Scope.fork(scope)

  const paths = makePaths(definition)
  const environment = makeEnvironment(definition)
  const hooks = makeHooks()
  const catalogue = makeCatalogue()
  const models = makeModelRequests({ hooks })
  const agents = makeAgents()
  // These calls can't be reordered freely, since each takes parts made above it; permission, for
  // one, needs agents, catalogue, events and hooks.
  const permission = makePermission({ agents, catalogue, config, events, hooks, store })
  const forms = makeForms({ events })
  const tools = makeToolRegistry({ paths })
  const files = makeFileJournal({ store, whenLong: definition.whenLong })
  const websearch = makeWebSearch(definition)
  const base = {
    config,
    paths,
    environment,
    store,
    events,
    hooks,
    catalogue,
    models,
    agents,
    permission,
    forms,
    tools,
    files,
    websearch,
  }
  // Whatever the shells and sessions acquire belongs to `ofSessions` and is released in the first
  // step of closing.
  const shells = yield* Scope.provide(makeShells(base), ofSessions)
  const sessions = yield* Scope.provide(
    makeSessions({
      ...base,
      shells,
      committedFiles: definition.committedFiles,
      ignoreAlike: definition.ignoreAlike,
    }),
    ofSessions,
  )
  const jobs = makeJobs({ ...base, sessions, shells })
  reportJobEnds({ ...base, sessions, shells }, cutOff)
  // Runs in the background, so that starting doesn't wait for it. Being in `ofSessions`, it is
  // interrupted before the store closes. Old files are forgotten only after the shells' cleaning
  // up has succeeded.
  yield* Effect.forkIn(Effect.andThen(shells.cleanUp, files.forgetOld), ofSessions)

  // The shell and subagent tools need jobs, sessions and shells, which could be made only from
  // `base`; the other tools do with `base` alone.
  const all = { ...base, jobs, sessions, shells }
  tools.source(() => [
    ...fileTools(base),
    questionTool(base),
    webfetchTool(base),
    shellTool(all),
    subagentTool(all),
    websearchTool(base),
  ])
  // Done once before the plugins, so that the built-in tools are loaded by the time the first
  // plugin starts.
  yield* tools.reload()
  for (const plugin of definition.plugins) {
    yield* Effect.yieldNow // others are answered meanwhile
    // Plugins start one at a time in the order of the definition. One that fails ends the loop and
    // with it the start of the engine; the scope then closes what was already begun.
    yield* Scope.provide(startPlugin({ ...base, sessions }, plugin), ofPlugins)
  }
  // Made after the plugins, yet stopped before them, because `ofServers` was forked after
  // `ofPlugins`.
  const mcp = yield* Scope.provide(makeMcpServers({ ...base, app: definition.app }), ofServers)
  tools.source(mcp.tools)
  // Some tools tell of what the plugins added, such as agents.
  yield* tools.reload()
  // Read again after recovery, so these records show the sessions as they are now. An id without a
  // session is dropped instead of leaving a gap in the list.
  const ofCutOff = cutOff.flatMap((id) => store.sessions.get(id) ?? [])
  return EngineService.of({ ...apiOf({ ...base, shells, sessions, jobs, mcp }), cutOff: ofCutOff })
})

/**
 * Picks what the host may call. Sessions are passed on whole, with the form functions beside them;
 * of the permission, MCP, shell and job parts only the functions named here get out, so a new one
 * must be added here to reach the host.
 */
function apiOf({
  catalogue,
  events,
  forms,
  jobs,
  mcp,
  permission,
  sessions,
  shells,
  store: { accepted },
}: EngineParts & { store: EngineStore }): Omit<EngineApi, 'cutOff'> {
  return {
    model: { list: () => Effect.map(catalogue.refresh(), () => ({ data: catalogue.list() })) },
    events: { subscribe: events.subscribe },
    accepted: {
      // The store gives the bare id, and the host gets it in an object once the prompt has been
      // added.
      add: ({ prompt }) => storePromise(async () => ({ id: await accepted.add(prompt) })),
      left: () => storePromise(accepted.left),
    },
    sessions: { ...sessions, form: { reply: forms.reply, cancel: forms.cancel } },
    permission: { reply: permission.reply, saved: permission.saved },
    mcp: { list: mcp.list, connect: mcp.connect, disconnect: mcp.disconnect, configure: mcp.configure },
    shell: { list: shells.list, get: shells.get, output: shells.output, hasLeftBehind: shells.hasLeftBehind },
    experimental: { job: { list: jobs.list, cancel: jobs.cancel } },
  }
}
