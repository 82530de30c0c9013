/*
 * Checks that the agent's tools give the same results after the clock has jumped ahead, by up to
 * eleven days at a time. The setup fakes the timers before it launches the program, which works in
 * a scratch git project and talks to a local model peer, web site and MCP server. For each round
 * `useTools` fills `script`, the peer takes one answer from it per request of the agent and keeps
 * the request in `heard`, and the tool results are read from there. The rounds share one project,
 * so each has to leave it as it was.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { pdf } from '#main/tools/pdf/pdf.fixture.ts'
import type { LaunchedApp } from '#platform/shell/testing.ts'
import type { ShellPage } from '#platform/shell/types.ts'
import { type Answer, type ChatModelPeer, type ChatRequest, startChatModelPeer } from '#test/peers/chat-model.ts'
import { launchProgram } from './program.ts'

const second = 1000
const minute = 60 * second
const day = 24 * 60 * minute

const site = createServer((_, response) => response.setHeader('content-type', 'text/html').end('<p>They wade.</p>'))
const text = (words: string) => `BT /F1 12 Tf 72 720 Td (${words}) Tj ET`
let project: string
let model: ChatModelPeer
let app: LaunchedApp
let page: ShellPage
/** What the model was told in a conversation, and what it says next. */
let heard: ChatRequest[] = []
let script: Answer[] = []
beforeAll(async () => {
  // Microtasks and `setImmediate` stay real, or nothing would go on. What the program starts has the real time.
  vi.useFakeTimers({
    shouldAdvanceTime: true,
    toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance', 'hrtime'],
  })
  await new Promise<void>((listening) => site.listen(0, '127.0.0.1', listening))
  project = mkdtempSync(path.join(tmpdir(), 'vantrel-pauses-'))
  execFileSync('git', ['init', '--quiet', project])
  writeFileSync(path.join(project, 'birds.ts'), 'export const heron = 1\n')
  writeFileSync(path.join(project, 'birds.pdf'), pdf([text('A heron')]))
  model = await startChatModelPeer({
    aside(request) {
      // A request without tools isn't a step of the agent's turn. It gets a fixed title and stays
      // out of `heard` and `script`, or it would use up an answer meant for a tool call.
      if (!request.body.tools?.length) return ['A title']
      heard.push(request)
      return script.shift()
    },
  })
  app = await launchProgram({ args: ['--cwd', project], env: { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
  page = (await app.firstWindow()).page
  // The arguments travel as source text, so they must survive JSON: `invoke('ideMcpStatus')` runs
  // `VantrelDesktop.ide.invoke(...["ideMcpStatus"])` in the page.
  const invoke = (...said: [method: string, fields?: object]) =>
    page.run<{ servers: readonly object[] }>(`VantrelDesktop.ide.invoke(...${JSON.stringify(said)})`)
  await invoke('ideSetPrefs', { localModelQwen4ContextTokens: 131072, interactiveApprovals: false })
  const server = path.join(import.meta.dirname, 'peers/mcp-server.ts')
  await invoke('mcpUpsertServer', { name: 'birds', transport: 'stdio', command: process.execPath, args: [server] })
  await vi.waitFor(async () => expect((await invoke('ideMcpStatus')).servers).toMatchObject([{ status: 'connected' }]))
})
afterAll(async () => {
  await app.close()
  await model.close()
  site.close()
  rmSync(project, { recursive: true })
  vi.useRealTimers()
})

/** Lets the agent use each tool once, in a conversation of its own. Gives the results. */
async function useTools(conversation: string): Promise<readonly string[]> {
  const { port } = site.address() as AddressInfo
  // The order matters: the shell turns `crane` back into `heron` after the edit, and removes
  // `trees.txt` after the write, so the next round finds the same files.
  const calls = [
    { call: 'glob', input: { pattern: '*.ts' } },
    { call: 'grep', input: { pattern: 'heron' } },
    { call: 'read', input: { path: 'birds.ts' } },
    { call: 'edit', input: { path: 'birds.ts', oldString: 'heron', newString: 'crane' } },
    { call: 'shell', input: { command: 'sed -i s/crane/heron/ birds.ts && cat birds.ts' } },
    { call: 'write', input: { path: 'trees.txt', content: 'oak\n' } },
    { call: 'shell', input: { command: 'rm trees.txt; ls' } },
    { call: 'read_pdf', input: { path: 'birds.pdf' } },
    { call: 'webfetch', input: { url: `http://127.0.0.1:${port}` } },
    { call: 'memory_search', input: { query: 'heron' } },
    {
      call: 'call_dynamic_tool',
      input: { namespace: 'lsp', toolName: 'symbols', arguments: { path: 'birds.ts' } },
    },
    {
      call: 'call_dynamic_tool',
      input: { toolName: 'execute_batch', arguments: { code: 'return await tools.read({ path: "birds.ts" })' } },
    },
    { call: 'birds_echo', input: { text: 'They sing.' } },
  ]
  heard = []
  script = [...calls.map((call) => [call]), ['That was all.']]
  // The listener is in place before the message is submitted, so a quick end isn't missed.
  const ending = await page.run(`new Promise((resolve) => {
    VantrelDesktop.agent.onEvent((event) => {
      if (event.kind === 'ended' && event.conversationId === '${conversation}') resolve(event.ending)
    })
    VantrelDesktop.agent.postMessage({ method: 'submit', conversationId: '${conversation}', text: 'Try them.' })
  })`)
  expect(ending).toBe('finished')
  // The first request comes before any tool has run. Each later one ends with the result of the
  // call before it, so fourteen requests give thirteen results, in the order of `calls`.
  return heard.slice(1).map(({ body }) => body.messages.at(-1).content)
}

test('after a pause each tool works as before', async () => {
  const before = await useTools('fresh')
  expect(before[1]).toContain('heron')
  expect(before.slice(-2)).toEqual([expect.stringContaining('heron'), 'They sing.'])
  for (const pause of [65 * second, 11 * minute, 11 * day]) {
    // Fires the timers that fall due on the way and lets promises run between them. The pauses add
    // up, as the clock isn't set back between rounds.
    await vi.advanceTimersByTimeAsync(pause)
    expect(await useTools(`after ${pause}`)).toEqual(before)
  }
})
