// biome-ignore-all lint/suspicious/noTemplateCurlyInString: this is how references to the environment look
import { createCipheriv, randomBytes } from 'node:crypto'
import { existsSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { linearUrl } from './catalog.ts'
import { testStoreOptions } from './mcp-store.fixture.ts'
import { DesktopMcpStore } from './mcp-store.ts'

let folder: string
let file: string
// Each test works on a real file in a fresh folder, because several of them close the store and
// open the same file again.
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'mcp-store-'))
  file = path.join(folder, 'mcp-and-reviews.sqlite')
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * The file is spread last, so it wins over the ":memory:" of the fixture. Each call also makes new
 * secret slots, unless a test passes its own options to keep them.
 */
const openStore = (options = {}) => new DesktopMcpStore({ ...testStoreOptions(), ...options, file })
/** All that a thief of the file would see. */
const storedText = () => {
  // A second connection reads the raw rows past the store, and closes itself when the function
  // ends.
  using database = new DatabaseSync(file)
  return JSON.stringify(
    ['mcp_servers', 'mcp_server_secrets', 'diff_comments', 'external_sessions'].map((table) =>
      database.prepare(`SELECT * FROM ${table}`).all(),
    ),
  )
}

test('a server keeps its references in the clear and its secrets sealed', () => {
  const options = testStoreOptions()
  // The local key is what seals the address and the arguments; without it "open-sesame" would be
  // found in the file.
  const store = openStore({ ...options, localKey: randomBytes(32) })
  const { server } = store.upsertServer({
    name: 'My Server!',
    transport: 'http',
    url: 'https://tools.example/mcp?api_key=open-sesame',
    headers: { Authorization: 'bearer first-token', 'X-Team': '${env:TEAM}', 'X-Key': 'second-secret' },
  })
  // The space and the exclamation mark both become dashes. Authorization is missing from the
  // secret headers because its bearer value was kept as the server's token.
  expect(server).toMatchObject({
    name: 'my-server-',
    headers: { 'X-Team': '${env:TEAM}' },
    hasAccessToken: true,
    secretHeaderKeys: ['X-Key'],
  })
  expect(store.getAccessTokenForServer(server.id)).toBe('first-token')
  expect(options.secret(`mcp.oauth.${server.id}`).load()).toBe('first-token')
  expect(store.secrets.all(server.id, 'header')).toEqual({ 'X-Key': 'second-secret' })

  // An argument is no header or variable, so it isn't split off as a secret; it is hidden because
  // the whole args_json column is sealed.
  store.upsertServer({ name: 'local', transport: 'stdio', command: 'serve', args: ['--token=third-secret'] })
  expect(store.getServerByName('Local')?.args).toEqual(['--token=third-secret'])
  expect(storedText()).not.toMatch(/open-sesame|first-token|(second|third)-secret/)

  // Only what is given changes.
  const again = store.upsertServer({ name: 'my server?', transport: 'http', enabled: false })
  expect(again.server).toEqual({ ...server, enabled: false, updatedAtMs: again.server.updatedAtMs })
  // Three upserts make three. Keeping the token and the header doesn't count as a change of its
  // own.
  expect(again.revision).toBe(3)
  store.close()
})

test('secrets go with the address or program that they were given to, and with the server', () => {
  const options = testStoreOptions()
  const store = openStore(options)
  const base = { name: 'tools', transport: 'http' } as const
  const { id } = store.upsertServer({
    ...base,
    url: 'https://a.example/x',
    headers: { 'X-Key': 'secret', 'X-Own': '${OWN_KEY}' },
    oauth: {},
  }).server
  store.keepServerToken(id, 'token', 'renewal')
  // Only the path differs, so the origin is the same and the token stays.
  store.upsertServer({ ...base, url: 'https://a.example/y' })
  expect(store.getAccessTokenForServer(id)).toBe('token')
  // A new host takes away the token, the sealed header and also the open reference to OWN_KEY,
  // which the new host could otherwise have had resolved for it.
  const moved = store.upsertServer({ ...base, url: 'https://b.example/x' }).server
  expect(moved).toMatchObject({ id, hasAccessToken: false })
  expect(moved).not.toHaveProperty('headers')
  expect([store.getAccessTokenForServer(id), store.secrets.all(id, 'header')]).toEqual([null, {}])

  // The token is kept anew so that the removal below has something to clear from the settings
  // slot.
  store.keepServerToken(id, 'token')
  expect(store.removeServer(id).ok).toBe(true)
  expect(store.removeServer(id).ok).toBe(false)
  expect(options.secret(`mcp.oauth.${id}`).load()).toBeNull()
  store.close()
})

test('without a keyring a server with a secret is not half there', () => {
  const cipher = { ...testStoreOptions().cipher, isEncryptionAvailable: () => false }
  const store = openStore({ cipher })
  store.upsertServer({ name: 'fine', transport: 'stdio', command: 'a', env: { KEY: '${KEY}' } })
  // The row is written before its secret, so the failure has to roll the row back. The first
  // server passes because a reference needs no cipher.
  const keep = () => store.upsertServer({ name: 'not', transport: 'stdio', command: 'a', env: { KEY: 'secret' } })
  expect(keep).toThrow('Desktop MCP secret encryption unavailable: ')
  expect(store.listServers().map(({ name }) => name)).toEqual(['fine'])
  store.close()
})

test('a well-known server is added once, and follows its service to a new address', () => {
  let store = openStore()
  expect(store.addFromCatalog('notion').server.oauth).toEqual({})
  const { revision, server } = store.addFromCatalog('linear')
  // The second call finds the server by name and returns it with the same revision, as nothing was
  // written.
  expect(store.addFromCatalog('linear')).toEqual({ server, revision })
  expect(() => store.addFromCatalog('other')).toThrow('Unknown recommended MCP server catalog entry: other')
  // Puts back the former address, with a trailing slash to show that it is ignored. The renewal
  // happens when the store is next opened.
  store.upsertServer({ name: 'linear', transport: 'sse', url: 'https://mcp.linear.app/sse/' })
  store.close()
  store = openStore()
  expect(store.getServerByName('linear')).toMatchObject({ transport: 'http', url: linearUrl })
  store.close()
})

test('a server never takes the name of our own tools', () => {
  let store = openStore()
  expect(store.upsertServer({ name: 'LSP', transport: 'stdio', command: 'a' }).server.name).toBe('lsp-server')
  store.upsertServer({ name: 'former', transport: 'stdio', command: 'b', args: ['c'] })
  store.close()
  using database = new DatabaseSync(file)
  // Written past the store, which would have changed the name at once. This is how a record looks
  // whose name was reserved only later.
  database.exec("UPDATE mcp_servers SET name = 'rsi' WHERE name = 'former'")
  store = openStore()
  // The lookup normalizes "rsi" to "rsi-server" too, so it finds the renamed server. Command and
  // arguments came through the renaming.
  expect(store.getServerByName('rsi')).toMatchObject({ name: 'rsi-server', command: 'b', args: ['c'] })
  store.close()
})

test('servers with names in another script stay two', () => {
  const store = openStore()
  // Both names have six letters, so plain replacement would turn each into "------" and the second
  // would overwrite the first.
  for (const name of ['Погода', 'Память'])
    store.upsertServer({ name, displayName: name, transport: 'stdio', command: name })
  expect(store.listServers().map(({ displayName }) => displayName)).toEqual(
    expect.arrayContaining(['Погода', 'Память']),
  )
  expect(store.getServerByName('Погода')).toMatchObject({ command: 'Погода', name: expect.stringMatching(/^[\w-]+$/) })
  store.close()
})

test('a server is switched off for a project, whatever way leads there', () => {
  const store = openStore()
  const { id: serverId } = store.addFromCatalog('figma').server
  const link = path.join(folder, 'link')
  symlinkSync(folder, link)
  const off = store.setServerEnabledForRepo({ repoRoot: link, serverId, enabled: false })
  // The revision is that of the repository, which starts from zero; adding the server raised only
  // the global one.
  expect(off).toEqual({ excludedServerIds: [serverId], revision: 1 })
  expect(store.getExcludedServerIdsForRepo(folder)).toEqual(new Set([serverId]))
  expect(store.setServerEnabledForRepo({ repoRoot: folder, serverId, enabled: true }).excludedServerIds).toEqual([])
  store.close()
})

test('comments and sessions that were written before there was a key are sealed when they are read', () => {
  const repoRoot = folder
  let store = openStore()
  store.comments.addDiffComment({ repoRoot, filePath: 'a.ts', line: 2.7, body: 'a plain remark', author: 'user' })
  const late = store.comments.addDiffComment({ repoRoot, filePath: 'a.ts', line: 0, body: 'done' })
  store.comments.resolveDiffComment(late.id)
  const session = { harness: 'claude', workspacePath: repoRoot, title: 'A plain title', status: 'running' }
  store.externalSessions.upsertExternalSession(session)
  store.close()

  const localKey = randomBytes(32)
  store = openStore({ localKey })
  expect(store.comments.listDiffComments({ repoRoot })).toMatchObject([
    { line: 2, body: 'a plain remark', authorName: 'You', side: 'RIGHT' },
  ])
  // Has to run before the file is searched: the first listing skipped the resolved comment, whose
  // path would still be readable.
  expect(store.comments.listDiffComments({ includeResolved: true })).toHaveLength(2)
  expect(store.externalSessions.listExternalSessions()).toMatchObject([{ ...session, model: null }])
  expect(storedText()).not.toMatch(/a plain|a\.ts/i)
  store.close()

  store = openStore()
  const sealed = 'Encrypted mcp-and-reviews.sqlite column in diff_comments requires localKey'
  expect(() => store.comments.listDiffComments()).toThrow(sealed)
  store.close()
})

test('secrets of older versions come under the keyring, and their key goes', async () => {
  // Opening once creates the tables, so that an old row can be put in directly.
  openStore().close()
  const [key, iv] = [randomBytes(32), randomBytes(12)]
  const cipher = createCipheriv('aes-256-gcm', key, iv)
  const ciphertext = Buffer.concat([cipher.update('old secret'), cipher.final()])
  const sealed = [ciphertext, iv, cipher.getAuthTag()].map((bytes) => bytes.toString('base64'))
  const database = new DatabaseSync(file)
  database
    .prepare(`INSERT INTO mcp_server_secrets VALUES ('a', 'env', 'KEY', 'aes_256_gcm', ?, ?, ?, 0)`)
    .run(...sealed)
  database.close()

  const keyFile = `${file}.vault.key`
  let store = openStore()
  // Without the key file the secret reads as null, yet its row must survive this attempt for the
  // later one to succeed.
  expect(store.secrets.get('a', 'env', 'KEY')).toBeNull()
  store.close()
  writeFileSync(keyFile, key)
  store = openStore()
  // The constructor starts the migration without waiting for it. The vanished key file is the sign
  // that it has finished.
  await vi.waitFor(() => expect(existsSync(keyFile)).toBe(false))
  expect(store.secrets.get('a', 'env', 'KEY')).toBe('old secret')
  store.close()
})
