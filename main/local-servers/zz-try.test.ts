/*
 * Asks a test host three questions in one conversation, with the Qwen4 supervisor behind it as the
 * local server. The first is asked before the test writes a model file into the home folder, the
 * other two after it. Events and answers are printed, so the run is followed on the console.
 */
import { fileURLToPath } from 'node:url'
import { Effect } from 'effect'
import path from 'node:path'
import { expect, test } from 'vitest'
import { defaultModel, define, emptyProvider } from '#platform/engine/index.ts'
import { defaultDesktopPrefs } from '#shared/contracts/prefs.ts'
import { writeModelFile } from '#test/peers/model-file.ts'
import { startTestHost } from '../engine/test-host.ts'
import { createLocalSidecarExclusivity, createStopOtherServers } from './exclusivity.ts'
import { Qwen4LocalSupervisor } from './qwen4/supervisor.ts'

test('try', { timeout: 60000 }, async () => {
  const homeDir = '/tmp/qwen-try/home'
  const resourcesPath = fileURLToPath(new URL('../../resources', import.meta.url))
  const qwen4 = new Qwen4LocalSupervisor({
    places: { platform: 'linux', arch: 'x64', env: process.env, homeDir, resourcesPath },
    // The same port stands in the provider's `baseURL` below. The two have to change together.
    getPrefs: () => defaultDesktopPrefs, variants: [], getHardwareVerdict: () => null,
    logger: { info: console.log, warn: console.log }, defaultPort: 18093,
  })
  const none = { ensureServerBaseUrl: async () => '', restartServerBaseUrl: async () => '' }
  // The other two servers do nothing here, neither when asked for an address nor when stopped, so
  // `qwen4` is the one that really acts.
  const facade = createLocalSidecarExclusivity({ zuzurav: none, ergo: none, qwen4, stopOthers: createStopOtherServers({ zuzurav: async () => {}, ergo: async () => {}, qwen4: () => qwen4.stop() }) })
  const host = await startTestHost({ host: {
    quorlix: { ensureQwen4ServerBaseUrl: facade.ensureQwen4ServerBaseUrl, getQwen4StartupStatus: () => qwen4.getStartupStatus(), getQwen4ContextLimit: () => qwen4.getEffectiveContextTokens() },
    // The plugin registers a provider and a model of the same name, which is why the questions
    // name "agent-tavik/agent-tavik".
    plugins: () => [define({ id: 'try', effect: (engine) => Effect.gen(function* () {
      yield* engine.provider.transform((providers) => providers.add({ ...emptyProvider('agent-tavik'), settings: { baseURL: 'http://127.0.0.1:18093/v1', apiKey: '' }, models: [defaultModel('agent-tavik', 'agent-tavik')] }))
    }) })],
  } })
  // Listening starts before the first question, so its events are printed too, each cut to 600
  // characters.
  host.ctx.listeners.add((event) => { if (event.kind === 'turn_status' || event.kind === 'ended') console.log(JSON.stringify(event).slice(0, 600)) })
  const first = await host.ask('Hi', { model: 'agent-tavik/agent-tavik', conversationId: 'one' })
  await writeModelFile(path.join(homeDir, '.vantrel/models/qwen4-35b-a3b'))
  const second = await host.ask('Hi', { model: 'agent-tavik/agent-tavik', conversationId: 'one' })
  const third = await host.ask('And?', { model: 'agent-tavik/agent-tavik', conversationId: 'one' })
  console.log(first, second, third)
  await host.close()
  // The host goes first, as it still refers to the supervisor.
  await qwen4.stop()
  expect(1).toBe(1)
})
