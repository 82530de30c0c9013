import { mkdir, mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Effect } from 'effect'
import { onTestFinished } from 'vitest'
import { defaultModel, type EngineDefinition, emptyProvider, type ModelRecord } from '#platform/engine/index.ts'
import { startTestEngine } from '#platform/engine/test-engine.ts'
import type { ChatModelOptions } from '#test/peers/chat-model.ts'
import { FileOperationLockManager } from '../exec/workspace/file-locks.ts'
import type { HarnessPluginContext, HarnessPluginOptions } from './context.ts'
import { makeHarnessDiagnostics } from './harness-diagnostics.ts'
import type { HarnessHost } from './host.ts'
import { createHarnessPlugin } from './plugin.ts'

interface TestHarnessOptions
  extends ChatModelOptions,
    Partial<Omit<HarnessPluginOptions, 'host'>>,
    Pick<EngineDefinition, 'whenLong'> {
  readonly host?: Partial<HarnessHost>
}

/**
 * The harness in a real engine whose model is scripted, until the test ends. Everything that the harness keeps lies in
 * `home`.
 */
export async function startTestHarness({
  host,
  config,
  neighbours,
  folders,
  fileLocks = new FileOperationLockManager(),
  ...script
}: TestHarnessOptions = {}) {
  const home = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-harness-')))
  let harness: HarnessPluginContext | undefined
  let folder = ''
  const plugin = createHarnessPlugin({
    ...script,
    config,
    neighbours,
    fileLocks,
    folders: { stores: path.join(home, 'stores'), ...folders },
    host: {
      getCwd: () => folder,
      getActiveProviderAndContext: () => ({ providerID: 'test', contextTokens: 32_768 }),
      getPinnedContext: () => '',
      getTimezone: () => 'UTC',
      resolveConversationId: () => null,
      getSessionContainer: () => null,
      paths: {
        sessions: path.join(home, 'sessions'),
        projects: path.join(home, 'projects'),
        searchDb: path.join(home, 'search.db'),
      },
      asksBeforeActions: () => false,
      saidByPerson: () => '',
      diagnostics: makeHarnessDiagnostics(),
      isManualCompactionInFlight: () => false,
      onCompactionCompleted: () => {},
      onSamplingRepeatBumpChange: () => {},
      isAutonomousTurn: () => false,
      onTurnAcknowledged: () => {},
      hasPendingSessionApproval: () => false,
      consumeLatestStepReasoningTokens: () => undefined,
      ...host,
    },
    onStart: (started) => {
      harness = started
    },
  })
  const engine = await startTestEngine({ ...script, plugin: plugin.effect })
  folder = await realpath(engine.folder)
  await mkdir(path.join(home, 'sessions'))
  onTestFinished(async () => {
    await engine.close()
    await rm(home, { recursive: true })
  })
  return {
    ...engine,
    folder,
    home,
    /** Absent when the harness is switched off. */
    harness: harness as HarnessPluginContext,
    /** What the model has read of its calls. */
    results: async () =>
      (await engine.transcript())
        .flatMap((message) => (message.type === 'assistant' ? message.content : []))
        .flatMap((part) => (part.type === 'tool-result' ? part.result.value : [])),
  }
}

interface LocalHarnessOptions extends TestHarnessOptions, Partial<Pick<ModelRecord['capabilities'], 'input'>> {
  readonly provider?: string
  readonly window?: number
}

/** The same with a model of this computer that has the given window. */
export async function startLocalHarness({
  provider = 'agent-tavik',
  window = 32_768,
  input = ['text'],
  ...options
}: LocalHarnessOptions = {}) {
  const started = await startTestHarness(options)
  const { engine, harness, model, sessionID } = started
  const local = defaultModel(provider, provider)
  await Effect.runPromise(
    harness.engine.provider.transform((providers) =>
      providers.add({
        ...emptyProvider(provider),
        settings: { baseURL: model.url, apiKey: 'key' },
        models: [
          { ...local, capabilities: { ...local.capabilities, input }, limit: { context: window, output: 1000 } },
        ],
      }),
    ),
  )
  await Effect.runPromise(engine.model.list())
  await Effect.runPromise(engine.sessions.switchModel({ sessionID, model: { providerID: provider, id: local.id } }))
  const sent = () => model.requests.map(({ body }) => body.messages)
  return { ...started, sent }
}
