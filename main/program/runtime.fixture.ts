import { mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, vi } from 'vitest'
import { Events } from '#platform/shell/emitter.ts'
import type { ShellPage, ShellWindow } from '#platform/shell/types.ts'
import { type ChatModelOptions, startChatModelPeer } from '#test/peers/chat-model.ts'
import { DesktopLogger } from '../base/logger.ts'
import { openDesktopStore } from '../base/settings/desktop-store.ts'
import type { SecretSlot } from '../base/settings/secret-slot.ts'
import type { CloudAccount } from '../host/account/cloud-account.ts'
import { assembleRuntime } from './assemble-runtime.ts'
import type { ReadPdf } from './prompts/attached-pdfs.ts'
import { routeAgentMessage } from './prompts/route-agent-message.ts'

interface TestWorld extends ChatModelOptions {
  readonly readPdf?: ReadPdf
  /** The project in which the program should have started. */
  readonly missing?: string
  /** Of the peer that plays another computer. */
  readonly tailnetStatus?: () => Promise<string>
}

/** The real runtime in a small world: a scripted peer plays its model, and there is one window, until the test ends. */
export async function startTestRuntime({ missing, readPdf, tailnetStatus, ...script }: TestWorld = {}) {
  const model = await startChatModelPeer(script)
  const folder = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-runtime-')))
  vi.stubEnv('VX_SEARCH_DB_PATH', path.join(folder, 'search.db'))
  vi.stubEnv('VX_MEMORY_LOG_PATH', path.join(folder, 'events.jsonl'))
  const env = { VX_QUORLIX_QWEN4_URL: model.url }
  const runtime = assembleRuntime({
    logger: new DesktopLogger(':memory:'),
    store: openDesktopStore(':memory:'),
    secret: secretsInMemory(),
    account: signedOut,
    workspace: { cwd: folder, recentCwds: [folder], ...(missing && { missingFolder: path.join(folder, missing) }) },
    places: { platform: 'linux', arch: 'x64', env, homeDir: folder },
    engine: {
      configDir: path.join(folder, 'config'),
      databasePath: path.join(folder, 'engine.db'),
      projectsDir: path.join(folder, 'projects'),
      searchDbPath: path.join(folder, 'search.db'),
    },
    readPdf,
    runTailscaleStatusJson: tailnetStatus ?? (async () => null),
  })
  runtime.localOnlyMode = true
  runtime.applyPrefs({ interactiveApprovals: false }) // nobody is there to be asked
  const page = new TestPage()
  runtime.windowBus.attachWindowListeners(page.window)

  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await runtime.features.close()
    await model.close()
    await rm(folder, { recursive: true, maxRetries: 5 }) // a stopped turn may still write
  })
  const say = (message: object) => routeAgentMessage(runtime, message, page as unknown as ShellPage)
  return { runtime, model, page, say }
}

/** Not every computer that runs tests has a keyring. */
function secretsInMemory(): (name: string) => SecretSlot {
  const secrets = new Map<string, string>()
  return (name) => ({
    load: () => secrets.get(name) ?? null,
    save: (secret) => void secrets.set(name, secret),
    clear: () => void secrets.delete(name),
  })
}

/** Nobody has signed in. */
const signedOut = {
  apiOrigin: 'http://127.0.0.1:9',
  currentSession: null,
  isAuthenticated: false,
  getFreshAuthHeader: async () => null,
  onSessionChange: () => () => {},
} as unknown as CloudAccount

/** A window whose page notes everything that it is told, on whatever channel. */
export class TestPage extends Events<{ 'load-finished': [] }> {
  readonly told: object[] = []
  readonly window = Object.assign(new Events(), { page: this, isFocused: () => true }) as unknown as ShellWindow

  send(_channel: string, payload: object = {}): void {
    this.told.push(payload)
  }

  /** Waits for a message with these members. */
  hears(members: object): Promise<void> {
    return vi.waitFor(() => expect(this.told).toContainEqual(expect.objectContaining(members)))
  }
}
