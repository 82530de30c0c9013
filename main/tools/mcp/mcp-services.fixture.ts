import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { onTestFinished, vi } from 'vitest'
import type { IdeEvent } from '#shared/ipc/events.ts'
import { McpServices, type McpServicesOptions } from './mcp-services.ts'
import { testStoreOptions } from './store/mcp-store.fixture.ts'

export type TestServices = Awaited<ReturnType<typeof startTestServices>>

/** For the person's servers in a home folder of their own. Their browser follows every address at once. */
export function testServicesOptions() {
  const folder = mkdtempSync(path.join(tmpdir(), 'mcp-services-'))
  // Other agents that are installed here have servers of their own.
  vi.stubEnv('HOME', folder)
  const events: IdeEvent[] = []
  const browser = { pages: [] as string[], leaves: false }
  const person = { userId: 'user-1', email: 'me@home.example' }
  const options: McpServicesOptions = {
    store: testStoreOptions(),
    neighbours: {
      activeFolder: () => folder,
      recentFolders: () => [folder],
      person: () => person,
      notify: () => {},
      confirmCommand: async () => false,
      quoteForeignText: async (_, text) => `> ${text}`,
      turns: {
        runTurn: async () => ({ ok: true, ending: 'finished', reply: 'Done.', errorText: '' }),
        steer: async () => ({ ok: true }),
        interrupt: async () => {},
      },
    },
    openBrowser(url) {
      if (!browser.leaves) fetch(url).then(async (answer) => browser.pages.push(await answer.text()))
    },
    pushToPages: (event) => events.push(event),
    onChange: () => {},
  }
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  return { options, folder, events, browser, person }
}

/** The servers with a listening host, until the test ends. */
export async function startTestServices() {
  const { options, ...more } = testServicesOptions()
  const services = new McpServices(options)
  await services.host.start()
  onTestFinished(() => services.close())
  return { services, ...more }
}

/** Sends a message as an MCP client does. */
export const postMessage = (
  url: string,
  token: string,
  message: object | string,
  headers: Readonly<Record<string, string>> = {},
) =>
  fetch(url, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, accept: 'application/json, text/event-stream', ...headers },
    body: typeof message === 'string' ? message : JSON.stringify({ jsonrpc: '2.0', ...message }),
  })

// biome-ignore lint/suspicious/noExplicitAny: a test looks at whatever a client would read
export const readAnswer = (answer: Response): Promise<any> => answer.json() as Promise<any>
