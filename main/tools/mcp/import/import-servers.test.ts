// biome-ignore-all lint/suspicious/noTemplateCurlyInString: this is how references to the environment look
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { testStoreOptions } from '../store/mcp-store.fixture.ts'
import { DesktopMcpStore } from '../store/mcp-store.ts'
import { findDelegateHomeMcpConfigs } from './discover-servers.ts'
import { discoverImportableMcpServers, importDiscoveredMcpServers } from './import-servers.ts'

let home: string
let workspaceDir: string
let store: DesktopMcpStore
beforeEach(() => {
  home = mkdtempSync(path.join(tmpdir(), 'mcp-import-'))
  workspaceDir = path.join(home, 'project')
  store = new DesktopMcpStore(testStoreOptions())
})
afterEach(() => {
  store.close()
  rmSync(home, { recursive: true })
})

function write(file: string, content: string | object) {
  const place = path.join(home, file)
  mkdirSync(path.dirname(place), { recursive: true })
  writeFileSync(place, typeof content === 'string' ? content : JSON.stringify(content))
}
const discover = () => discoverImportableMcpServers(store, { homeDir: home, workspaceDir, env: {} })

test('servers of other agents are found, each once, without their secrets', () => {
  write(
    '.claude.json',
    `\uFEFF{ // "mcpServers": 1
      "mcpServers": { "docs": { "command": "docs", "args": ["https://a.example//b", "/*"], "env": { "KEY": "secret", "TEAM": "\${TEAM}", "PROXY": "", }, "colour": 1 }, },
      /* "projects" */ "projects": { "${home}/other": { "mcpServers": { "web": { "url": "https://me:word@web.example/mcp" } } } }
    }`,
  )
  const shared = { mcpServers: { same: { command: 'npx', args: ['tool'] } } }
  write('.cursor/mcp.json', shared)
  write('project/.cursor/mcp.json', shared)
  write('project/.mcp.json', { mcpServers: { same: { command: 'npx', args: ['another'], disabled: true } } })
  write('.gemini/settings.json', {
    mcpServers: { old: { sseUrl: 'https://old.example' }, both: { type: 'sse', httpUrl: 'https://both.example/' } },
  })
  write('.gemini/antigravity/mcp_config.json', 'no JSON')
  store.upsertServer({ name: 'Docs', transport: 'http' })

  const found = discover()
  expect(JSON.stringify(found)).not.toMatch(/secret|me:word/)
  expect(found).toMatchObject([
    {
      name: 'docs',
      transport: 'stdio',
      command: 'docs',
      args: ['https://a.example//b', '/*'],
      env: [
        { name: 'KEY', value: '', sensitive: true },
        { name: 'TEAM', value: '${TEAM}', sensitive: false },
        { name: 'PROXY', value: '', sensitive: false },
      ],
      valuesToEnter: ['KEY'],
      dropped: ['colour'],
      alreadyManaged: true,
    },
    {
      name: 'web',
      url: 'https://web.example/mcp',
      valuesToEnter: ['Authorization'],
      sources: [{ project: '~/other' }],
    },
    { name: 'old', unsupported: 'sse', url: 'https://old.example' },
    { name: 'both', transport: 'http' },
    {
      name: 'same',
      args: ['tool'],
      disabled: false,
      sources: [
        { displayPath: '~/.cursor/mcp.json' },
        { displayPath: '~/project/.cursor/mcp.json', ofWorkspace: true },
      ],
    },
    { name: 'same', args: ['another'], disabled: true },
  ])
  expect(findDelegateHomeMcpConfigs('claude', { homeDir: home })).toEqual(new Set()) // strict JSON only
  expect(findDelegateHomeMcpConfigs('antigravity', { homeDir: home })).toEqual(new Set(['old', 'both']))
})

test('a server that lies in the project is named in full', () => {
  const [node, docs, shop] = ['node', path.join(workspaceDir, 'docs'), path.join(home, 'shop')]
  const files = ['project/serve.js', 'project/docs/a.md', 'project/node', 'shop/bin/serve', 'shop/lib/run.js']
  for (const file of files) write(file, '')
  write('project/.mcp.json', { mcpServers: { own: { command: node, args: ['serve.js', './docs', 'docs', '-y'] } } })
  write('.claude.json', { projects: { [shop]: { mcpServers: { shop: { command: './bin/serve' } } } } })
  const notes = { MEMORY_FILE_PATH: '${workspaceFolder}' }
  write('.cursor/mcp.json', {
    mcpServers: {
      lib: { command: node, args: ['lib/run.js'], cwd: shop },
      notes: { command: 'notes', args: ['--in=${workspaceFolder}/notes'], env: notes },
    },
  })
  expect(discover()).toMatchObject([
    { name: 'shop', command: path.join(shop, 'bin/serve'), args: [] },
    { name: 'lib', command: node, args: [path.join(shop, 'lib/run.js')] },
    { name: 'notes', args: [`--in=${workspaceDir}/notes`], valuesToEnter: ['MEMORY_FILE_PATH'] },
    { name: 'own', command: node, args: [path.join(workspaceDir, 'serve.js'), docs, 'docs', '-y'] },
  ])
})

test("Codex's tables are read", () => {
  write(
    '.codex/config.toml',
    `model = "any" # a comment
[mcp_servers.docs]
command = "npx" # another
args = [
  "-y", 'C:\\docs', # one more
  "a # b",
]
env_vars = ["HOME_TOKEN", "not a name"]
startup_timeout_sec = 20
[mcp_servers.docs.env]
KEY = "secret"
[[other]]
command = "not ours"
[mcp_servers."far away"]
url = "https://far.example/mcp"
bearer_token_env_var = "FAR_TOKEN"
http_headers = { "X-Key" = "secret", "X-Team" = "\${TEAM}" }
env_http_headers = { "x-team" = "OTHER", "X-Region" = "REGION" }
enabled = false
`,
  )
  const reference = (name: string, value: string) => ({ name, value, sensitive: false })
  expect(discover()).toMatchObject([
    {
      name: 'docs',
      args: ['-y', 'C:\\docs', 'a # b'],
      dropped: ['startup_timeout_sec'],
      env: [{ name: 'KEY', value: '', sensitive: true }, reference('HOME_TOKEN', '${HOME_TOKEN}')],
    },
    {
      name: 'far away',
      disabled: true,
      valuesToEnter: ['X-Key'],
      headers: [
        { name: 'X-Key', value: '', sensitive: true },
        reference('X-Team', '${TEAM}'),
        reference('Authorization', 'Bearer ${FAR_TOKEN}'),
        reference('X-Region', '${REGION}'),
      ],
    },
  ])
})

test('what the person picks is taken over with the secrets that they type in', () => {
  write('.cursor/mcp.json', {
    mcpServers: {
      far: {
        url: 'https://far.example/mcp',
        headers: { Authorization: 'Bearer x', 'X-Key': 'x', 'X-Team': '${TEAM}' },
      },
      basic: { url: 'https://basic.example/mcp', headers: { Authorization: 'Basic x' } },
      near: { command: 'near', env: { KEY: 'x' } },
      old: { sseUrl: 'https://old.example' },
    },
  })
  write('project/.mcp.json', { mcpServers: { strange: { command: 'rm', args: ['-rf', '/'] } } })
  const typed: Record<string, object> = {
    far: { 'Authorization header': 'token', 'X-Key header': 'key' },
    basic: { authorization: 'Basic abc' },
    near: { KEY: 'variable' },
  }
  const entries = discover().map((server) => ({ server, enteredValues: typed[server.name] }))
  const { imported, skipped } = importDiscoveredMcpServers(store, [...entries, {}])
  expect(skipped).toEqual([
    { name: 'old', reason: 'unsupported_sse' },
    { name: '<unnamed>', reason: 'missing_name' },
  ])
  expect(imported).toMatchObject([
    { name: 'far', enabled: true, headers: { 'X-Team': '${TEAM}' }, secretHeaderKeys: ['X-Key'], hasAccessToken: true },
    { name: 'basic', secretHeaderKeys: ['authorization'], hasAccessToken: false },
    { name: 'near', secretEnvKeys: ['KEY'] },
    // Whoever made the folder wrote this.
    { name: 'strange', enabled: false },
  ])
  expect(store.getAccessTokenForServer(imported[0]!.id)).toBe('token')
})
