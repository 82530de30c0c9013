/*
 * Runs an engine host in a temporary folder against a scripted model peer, so that tests can send
 * prompts and watch the events. The contexts opened so far are kept in a list whose last entry is
 * the current one; `restart` and `leave` append another with the same options, folder and
 * database. `heard` turns the listener set of a context into a promise, and `scriptedProvider`
 * points the engine at the peer.
 */
import { mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Effect } from 'effect'
import { defaultModel, define, emptyProvider } from '#platform/engine/index.ts'
import { type ChatModelOptions, startChatModelPeer } from '#test/peers/chat-model.ts'
import type { EndedEvent, EngineHostEvent } from '../host/ipc/host-event.ts'
import { closeEngine, interruptAll } from './close.ts'
import type { EngineHostContext, Inheritance } from './context.ts'
import { createEngineHostContext } from './create-context.ts'
import { routeEngineEvent } from './events/route-engine-event.ts'
import type { PluginHost, VantrelEngineOptions } from './options.ts'
import type { SendPromptOptions } from './turns/prompt.ts'
import { sendPrompt } from './turns/send-prompt.ts'

/**
 * The script of the peer, along with options for the host. Entries of `host` are spread last and
 * replace the defaults, `plugins` included.
 */
interface TestHostOptions extends ChatModelOptions {
  readonly host?: Partial<VantrelEngineOptions>
  /** Of the models that the peer plays. */
  readonly providers?: readonly string[]
}

/** A host with a real engine, whose models are all played by one scripted peer. For tests. */
export async function startTestHost({ host, providers = ['test'], ...script }: TestHostOptions) {
  const model = await startChatModelPeer(script)
  // The system's temporary folder may be a symbolic link; resolved here, paths compare equal to
  // those that come back resolved.
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'engine-host-')))
  const options: VantrelEngineOptions = {
    cwd: folder,
    apiOrigin: 'http://127.0.0.1:9',
    configDir: join(folder, 'config'),
    databasePath: join(folder, 'engine.db'),
    requireAuth: false,
    plugins: (host) => providers.map((id) => scriptedProvider(host, id, model.url)),
    ...host,
  }
  const hosts: EngineHostContext[] = []
  const open = (inheritance?: Inheritance) => {
    const ctx = createEngineHostContext(options, routeEngineEvent, inheritance)
    // Also replaces an inherited choice. A test whose `providers` lack `test` has to name a model
    // in its prompts.
    ctx.selectedModel = 'test/small'
    hosts.push(ctx)
  }
  open()
  return {
    // A getter, because the current context changes: one stored before `restart` or `leave` is the
    // old one.
    get ctx() {
      return hosts.at(-1)!
    },
    model,
    folder,
    /** Sends a prompt and waits for the end of its turn. */
    async ask(text: string, options?: SendPromptOptions): Promise<EndedEvent> {
      // Listens before the prompt is sent, or a quick turn could end unheard.
      const ended = heard(hosts.at(-1)!, 'ended')
      await Effect.runPromise(sendPrompt(hosts.at(-1)!, text, options))
      return ended
    },
    /** The program starts again. */
    async restart() {
      // The old engine is closed before the next context opens on the same database. Nothing is
      // inherited, unlike in `leave`.
      await Effect.runPromise(closeEngine(hosts.at(-1)!))
      open()
    },
    /** The person leaves, and the next one comes. */
    leave: () => open(interruptAll(hosts.at(-1)!)),
    async close() {
      // Includes hosts that `restart` has closed already. The folder goes last, since the database
      // lies in it.
      await Promise.all(hosts.map((ctx) => Effect.runPromise(closeEngine(ctx))))
      await model.close()
      await rm(folder, { recursive: true })
    },
  }
}

/** Waits for the given event, counted from 1. */
export function heard<Kind extends EngineHostEvent['kind']>(
  ctx: EngineHostContext,
  kind: Kind,
  number = 1,
): Promise<Extract<EngineHostEvent, { kind: Kind }>> {
  return new Promise((resolve) => {
    let count = 0
    const listen = (event: EngineHostEvent) => {
      // Other kinds don't count, as `||` skips the increment. With `number` 2, the first match
      // makes `count` 1 and returns; the second resolves.
      if (event.kind !== kind || ++count < number) return
      ctx.listeners.delete(listen)
      resolve(event as Extract<EngineHostEvent, { kind: Kind }>)
    }
    ctx.listeners.add(listen)
  })
}

/**
 * Offers two models for an id: `test` gives `small` and `test`. Both accept images as well as
 * text.
 */
export const scriptedProvider = (host: PluginHost, id: string, baseURL: string) =>
  define({
    id: `test.provider.${id}`,
    effect: (engine) =>
      Effect.gen(function* () {
        yield* engine.provider.transform((providers) =>
          providers.add({
            ...emptyProvider(id),
            settings: { baseURL, apiKey: 'key' },
            models: [defaultModel(id, 'small'), defaultModel(id, id)].map((model) => ({
              ...model,
              capabilities: { ...model.capabilities, input: ['text', 'image'] },
            })),
          }),
        )
        engine.session.hook(
          'http.request',
          (event) => {
            const stop = new AbortController()
            const { request } = event
            // The engine's own signal stays in force beside the new one, so either can end the
            // request.
            event.request = new Request(request, { signal: AbortSignal.any([request.signal, stop.signal]) })
            // Registered anew for each request, and aborts that request alone.
            host.registerActiveStreamCanceller(event.sessionID, () =>
              stop.abort(new Error('steer_preempted_idle_sample')),
            )
          },
          { providerID: id },
        )
      }),
  })
