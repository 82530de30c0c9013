/*
 * Starts an engine against a scripted chat model and gives tests short ways to prompt it and to
 * wait for it. A provider plugin points the engine at the scripted model, and a background fiber
 * collects the engine's events in a list that the waiting helpers search. The engine lives in a
 * scope made by hand, so it runs on until `close` is called, which each user of it must do.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Context, Effect, Exit, Fiber, Layer, Scope, Stream } from 'effect'
import { type ChatModelOptions, startChatModelPeer } from '#test/peers/chat-model.ts'
import {
  defaultModel,
  define,
  type EngineConfig,
  type EngineDefinition,
  type EngineEvent,
  type EngineEventData,
  EngineService,
  emptyProvider,
  type ModelRecord,
  type PluginHandle,
} from './index.ts'
import { engineLayer } from './layer.ts'

interface TestEngineOptions
  extends ChatModelOptions,
    Pick<EngineDefinition, 'committedFiles' | 'ignoreAlike' | 'loginVariables' | 'whenLong'> {
  readonly database?: string
  /** With what an earlier engine has left. */
  readonly folder?: string
  readonly config?: EngineConfig
  readonly model?: Partial<ModelRecord>
  readonly privateVariables?: readonly string[]
  /** A plugin of the test. */
  readonly plugin?: (engine: PluginHandle) => void | Effect.Effect<void, unknown, Scope.Scope>
}

/** A real engine whose model is scripted, with a session in a folder of its own. For tests. */
export async function startTestEngine({
  database = ':memory:',
  config,
  committedFiles,
  folder: given,
  ignoreAlike,
  loginVariables,
  model,
  plugin,
  privateVariables,
  whenLong,
  ...script
}: TestEngineOptions) {
  // Comes first, as the provider needs its address.
  const peer = await startChatModelPeer(script)
  // A folder that was passed in is deleted by `close` just like a new one.
  const folder = given ?? (await mkdtemp(join(tmpdir(), 'engine-test-')))
  const provider = define({
    id: 'test.provider',
    effect: (engine) =>
      engine.provider.transform((providers) =>
        providers.add({
          ...emptyProvider('test'),
          settings: { baseURL: peer.url, apiKey: 'key' },
          models: [{ ...defaultModel('test', 'small'), ...model }],
        }),
      ),
  })
  const scope = await Effect.runPromise(Scope.make())
  // `config` is spread last and can replace the model. Project files and other sources are turned
  // off, so that the machine's own setup doesn't leak into a test.
  const layer = engineLayer({
    app: { name: 'Test', version: '1' },
    database: { path: database },
    config: {
      directory: folder,
      content: JSON.stringify({ model: 'test/small', ...config }),
      project: false,
      claude: false,
    },
    instructions: { claude: false },
    fs: { filewatcher: false, fff: false },
    privateVariables,
    committedFiles,
    ignoreAlike,
    loginVariables,
    whenLong,
    plugins: [provider, define({ id: 'test.plugin', effect: (engine) => plugin?.(engine) ?? Effect.void })],
  })
  const cleanUp = async () => {
    await peer.close()
    await rm(folder, { recursive: true })
  }
  // If the engine fails to start, the test gets no object to close, so the model and the folder
  // are cleared away here.
  const services = await Effect.runPromise(Layer.buildWithScope(layer, scope)).catch(async (error) => {
    await cleanUp()
    throw error
  })
  const engine = Context.get(services, EngineService)

  const events: EngineEvent[] = []
  const watchers = new Set<() => void>()
  // Begins before the session is created, so that its `session.created` is the first of that type
  // and a subagent's is the second.
  const watching = Effect.runFork(
    Stream.runForEach(engine.events.subscribe(), (event) =>
      Effect.sync(() => {
        // The event has to be in the list before the watchers look, or they would miss the one
        // they wait for.
        events.push(event)
        for (const look of watchers) look()
      }),
    ),
  )

  const { sessions } = engine
  const session = await Effect.runPromise(sessions.create({ location: { directory: folder }, title: 'Test' }))
  const sessionID = session.id

  return {
    engine,
    model: peer,
    folder,
    sessionID,
    events,
    /** Names of the events so far, without the pieces of texts. */
    eventTypes: () => events.map(({ type }) => type).filter((type) => !type.endsWith('.delta')),
    /** Waits for the given event, counted from 1. */
    event: <T extends keyof EngineEventData>(type: T, number = 1) =>
      new Promise<EngineEventData[T]>((resolve) => {
        const look = () => {
          // With 2 as `number`, this takes index 1 among the events of that type. While there are
          // fewer, the watcher stays.
          const found = events.filter((event) => event.type === type)[number - 1]
          if (!found) return
          watchers.delete(look)
          resolve(found.data as EngineEventData[T])
        }
        watchers.add(look)
        // Looks once right away, because the event may have come before anyone asked for it.
        look()
      }),
    prompt: (text: string) => Effect.runPromise(sessions.prompt({ sessionID, text })),
    /** Prompts and waits until the session is idle. */
    ask: async (text: string) => {
      await Effect.runPromise(sessions.prompt({ sessionID, text }))
      await Effect.runPromise(sessions.wait({ sessionID }))
    },
    wait: () => Effect.runPromise(sessions.wait({ sessionID })),
    interrupt: () => Effect.runPromise(sessions.interrupt({ sessionID, resume: false })),
    transcript: () => Effect.runPromise(sessions.context({ sessionID })),
    async close() {
      // The engine ends first, which must also end its stream of events, as the next line waits
      // for that. The model and the folder go last, since the engine may use them until then.
      await Effect.runPromise(Scope.close(scope, Exit.void))
      await Effect.runPromise(Fiber.await(watching))
      await cleanUp()
    },
  }
}
