import { execFile } from 'node:child_process'
import { existsSync, statSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import { type JsonRecord, listOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { desktopShell } from '../../base/shell.ts'
import { AgentTavikClient, eventsOf } from '../../tavik/control/client.ts'
import type { SmokeHost } from './smoke-host.ts'
import { patienceMs } from './smoke-page.ts'

/** Finds the running program as every other program on this computer does. */
export async function connectSmokeControlClient(): Promise<AgentTavikClient> {
  const places = { userDataDir: desktopShell.app.userDataPath }
  for (const end = Date.now() + patienceMs; Date.now() < end; await wait(40)) {
    const client = AgentTavikClient.tryConnectDesktop(places)
    if (client) return client
  }
  return AgentTavikClient.connectDesktop(places)
}

/** The file by which it was found holds the key to the program. */
export const isKeyPrivate = ({ manifestSourcePath = '' }: AgentTavikClient) =>
  process.platform === 'win32' || (statSync(manifestSourcePath).mode & 0o777) === 0o600

/** As agents of other programs do. */
export async function callSmokeMcpTool(
  client: AgentTavikClient,
  name: string,
  args: JsonRecord = {},
): Promise<JsonRecord> {
  const request = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name, arguments: args } }
  const { result } = await client.requestJson('POST', '/mcp/vantrel', request, 60_000)
  return recordOf(recordOf(result)?.structuredContent) ?? {}
}

/** As programs do that know OpenAI's chat models. Gives the answer in the pieces in which it comes. */
export async function streamSmokeChat(client: AgentTavikClient, content: string, cwd: string): Promise<string[]> {
  const request = { model: 'agent-tavik', messages: [{ role: 'user', content }], cwd, sync_ui: false, stream: true }
  const response = await fetch(`${client.baseUrl}/v1/chat/completions`, {
    method: 'POST',
    headers: { authorization: `Bearer ${client.bearerToken}`, 'content-type': 'application/json' },
    body: JSON.stringify(request),
    signal: AbortSignal.timeout(60_000),
  })
  const pieces: string[] = []
  for await (const { choices } of eventsOf(response, 'The chat was refused')) {
    const text = textOf(recordOf(listOf(choices, recordOf)[0]?.delta)?.content)
    if (text) pieces.push(text)
  }
  return pieces
}

/** Each command starts a process of its own. */
const longestCommandMs = 60_000

/** Gives what the command-line client prints. Fails when that fails. */
export type DesktopCli = (args: readonly string[], withinMs?: number) => Promise<string>

/** The program's command-line client, which is installed apart from it. Null without one. */
export function findDesktopCli({ localServers }: SmokeHost, client: AgentTavikClient): DesktopCli | null {
  const { env, repoRoot } = localServers.places
  const script = [...(repoRoot ? [repoRoot] : []), process.cwd()]
    .map((folder) => path.join(folder, 'apps/web/public/vx-desktop.cjs'))
    .find((file) => existsSync(file))
  if (!script) return null
  // The file tells it where the program is. Everyone can read arguments, so the key isn't one.
  const connection = ['--control-file', client.manifestSourcePath ?? '']
  return async (args, withinMs = longestCommandMs) => {
    const all = [script, 'agent-tavik', ...args, ...connection]
    const { stdout } = await promisify(execFile)(env.VX_NODE_BIN?.trim() || 'node', all, { timeout: withinMs })
    return stdout
  }
}

/** The same for commands that answer with a record. */
export async function askCli(cli: DesktopCli, ...args: readonly string[]): Promise<JsonRecord> {
  const printed = await cli([...args, '--json'])
  const answer = parseRecord(printed)
  if (answer) return answer
  throw new Error(`The command ${args.join(' ')} doesn't answer with JSON: ${printed.slice(0, 200)}`)
}
