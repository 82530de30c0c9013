/*
 * Drives the real `ToolServers` component in a browser against a fake host bridge. `bringHost`
 * comes before `show` in each test, because the component asks the host for its servers as soon as
 * it is mounted. The tests then press, type and wait, and compare what the bridge noted with what
 * a person would expect to be sent.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { show } from '#platform/page/stage.fixture.tsx'
import type { JsonRecord } from '#shared/json/fields.ts'
import { hostGlobals } from '../../host-bridge/host-globals.ts'
import { ToolServers } from './tools-servers.tsx'

/**
 * An argument with a space shows whether the command is quoted when displayed; the one name in
 * `valuesToEnter` gives the row an input.
 */
const strange = {
  name: 'strange',
  transport: 'stdio',
  command: 'serve',
  args: ['two words', '--all'],
  valuesToEnter: ['KEY'],
}

/** A host with these servers. What the page asks for is noted. */
function bringHost(servers: readonly object[], answers: Readonly<Record<string, object>> = {}) {
  // The list is returned while still empty and filled later, so a test holds it and waits for it
  // to grow.
  const said: [string, JsonRecord | undefined][] = []
  const mcpState = { servers, excludedServerIds: [], signInRequiredServerIds: [], catalog: [] }
  // `answers` is spread last, so a test can replace a default answer as well as add one.
  const all: Readonly<Record<string, object>> = {
    mcpListState: { mcpState },
    ideMcpStatus: { servers: [] },
    ...answers,
  }
  hostGlobals.__vxIdeBridge = {
    platform: 'desktop',
    async invokeIde(method, params) {
      // These two reads are repeated by the component's timer; noting them would upset the tests
      // that count calls.
      if (method !== 'mcpListState' && method !== 'ideMcpStatus') said.push([method, params])
      // A method without an entry gets a bare `ok: true`; an entry with its own `ok: false`
      // overrides it.
      return { ok: true, ...all[method] }
    },
  }
  onTestFinished(() => {
    hostGlobals.__vxIdeBridge = undefined
  })
  return said
}

const press = (testId: string) => page.getByTestId(testId).click()

test('a command is taken apart as a command line does it', async () => {
  const said = bringHost([])
  const { element } = show(ToolServers, { folder: '/p' })
  await press('app-tools-add')
  await press('app-tools-add-command')
  // `KEY = a=b` splits at the first equals sign, `export` falls away, and `C` keeps its quotes
  // because they are not one pair around the whole value. `F` has no value and is what gets
  // refused.
  const variables = ['KEY = a=b', 'export A="b \\"c\\""', "B='d'", 'C="e" "f"', 'F'].join('{Enter}')
  await userEvent.keyboard(`files{Tab}D=e npx -y server "/my files" --name='a b'{Tab}${variables}`)
  await press('app-tools-save')
  await vi.waitFor(() => expect(element.textContent).toContain('Line 5 of the variables'))
  // Typing goes on at the end of the text, which turns the fifth line into `F=1`.
  await userEvent.type(page.getByLabelText('Variables, one a line'), '=1')
  await press('app-tools-save')
  // Exactly one call also proves that the refused attempt sent nothing.
  await vi.waitFor(() => expect(said).toHaveLength(1))
  expect(said[0]).toMatchObject([
    'mcpUpsertServer',
    {
      command: 'npx',
      args: ['-y', 'server', '/my files', '--name=a b'],
      env: { D: 'e', KEY: 'a=b', A: 'b "c"', B: 'd', C: '"e" "f"', F: '1' },
    },
  ])
})

test('a new server never means an old one of its name, and a second attempt means the same', async () => {
  const said = bringHost([], { mcpUpsertServer: { ok: false, error: 'There is already a server named "harvest".' } })
  const { element } = show(ToolServers, { folder: '/p' })
  await press('app-tools-add')
  await press('app-tools-add-address')
  await userEvent.keyboard('harvest{Tab}https://tools.example.com/mcp{Tab}Bearer abc')
  await press('app-tools-save')
  await vi.waitFor(() => expect(element.textContent).toContain('There is already a server named "harvest".'))
  await press('app-tools-save')
  await vi.waitFor(() => expect(said).toHaveLength(2))
  const [first, second] = said.map(([, server]) => server)
  // The word `Bearer` typed before the token is dropped.
  expect(first).toMatchObject({ id: expect.stringMatching(/^mcp_/), accessToken: 'abc' })
  // Equality includes the generated id, so a retry cannot create a second server.
  expect(second).toEqual(first)
})

test('a server of another agent shows all that it runs, and is taken over with what was typed', async () => {
  const found = { ...strange, key: 'k', sources: [{ displayPath: '~/p/.mcp.json' }] }
  const said = bringHost([], { discoverImportableMcpServers: { servers: [found] } })
  const { element } = show(ToolServers, { folder: '/p' })
  await press('app-tools-add')
  await press('app-tools-add-import')
  await vi.waitFor(() => expect(element.textContent).toContain('serve "two words" --all · ~/p/.mcp.json'))
  await userEvent.type(element.querySelector('input')!, 'secret')
  await page.getByRole('button', { name: 'Import' }).click()
  await vi.waitFor(() =>
    expect(said).toContainEqual([
      'importDiscoveredMcpServers',
      { servers: [{ server: found, enteredValues: { KEY: 'secret' } }] },
    ]),
  )
})
