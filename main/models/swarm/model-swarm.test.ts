import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { createConnection } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { defaultDesktopPrefs } from '#shared/contracts/prefs.ts'
import { startFilesPeer } from '#test/peers/files.ts'
import { writeModelFile } from '#test/peers/model-file.ts'
import { openModelLibrary } from '../model-library.ts'

const cleanUps: (() => unknown)[] = []
afterEach(async () => {
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp()
})

/** A person's models, with a helper that talks to this computer alone. */
async function openLibrary() {
  const homeDir = await mkdtemp(path.join(tmpdir(), 'swarm-'))
  cleanUps.push(() => rm(homeDir, { recursive: true }))
  const prefs = { ...defaultDesktopPrefs }
  const launcher = path.join(import.meta.dirname, '../../../platform/swarm/testing/vantrel-swarm-alone')
  const env = {
    ...process.env,
    HOME: homeDir,
    VANTREL_SWARM_BIN: launcher,
    VANTREL_SWARM_DISABLE: '',
    VANTREL_SWARM_PORT: '',
  }
  const { store, swarm } = openModelLibrary({
    places: { platform: 'linux', arch: 'x64', env, homeDir },
    getPrefs: () => prefs,
    secret: () => ({ load: () => null, save() {}, clear() {} }),
    warn: console.warn,
  })
  cleanUps.push(() => swarm.close())
  const status = () => swarm.getSnapshot()
  return { store, swarm, prefs, status, folder: path.join(store.rootDir, 'qwen4-35b-a3b') }
}

test('a model goes from one person to another, and on from there', async () => {
  const [giver, taker] = [await openLibrary(), await openLibrary()]
  const model = await writeModelFile(giver.folder, { fileName: 'small.gguf' })
  giver.swarm.start()
  await expect.poll(() => giver.status().torrents).toMatchObject([{ state: 'seeding', filePath: model }])
  const { listenPort, torrents = [] } = giver.status()

  const magnet = `${torrents[0]!.magnet}&x.pe=127.0.0.1:${listenPort}`
  const [first, second] = await Promise.all([
    taker.swarm.transfers.start({ magnet }),
    taker.swarm.transfers.start({ magnet }),
  ])
  expect(second).toEqual(first)
  expect(taker.status().torrents).toMatchObject([{ state: 'downloading', displayName: 'small.gguf' }])
  const outPath = path.join(taker.store.rootDir, 'swarm/small/small.gguf')
  await expect.poll(() => taker.status().torrents).toMatchObject([{ state: 'seeding', filePath: outPath }])
  expect(await readFile(outPath)).toEqual(await readFile(model))
  giver.swarm.seeding.reannounceAll() // every order is followed by new figures
  await expect.poll(() => giver.status().uploadedBytesTotal).toBeGreaterThan(0)

  giver.prefs.localModelSeedSwarm = false
  giver.swarm.refresh()
  expect(giver.status()).toMatchObject({ enabled: false, listenPort: 0, torrents: [] })
  await expect.poll(() => canConnect(listenPort!)).toBe(false)
})

test('nothing private is shared', async () => {
  const { folder, status, store, swarm } = await openLibrary()
  await writeModelFile(folder, { fileName: 'Custom-Qwen4-35B-A3B.gguf' })
  const shared = await writeModelFile(folder, { fileName: 'shared.gguf' })
  const diary = path.join(store.rootDir, '../diary.gguf')
  await writeFile(diary, 'Dear diary, what a day')
  await symlink(diary, path.join(folder, 'link.gguf'))
  await writeFile(path.join(folder, 'notes.gguf'), 'These are only notes')
  swarm.start()
  await expect.poll(() => status().torrents?.map(({ filePath }) => filePath)).toEqual([shared])
  expect(await swarm.addFile(diary)).toBe(false)
  expect(await swarm.addFile(path.join(folder, 'link.gguf'))).toBe(false)
  // Who wants to share an import says so.
  expect(await swarm.addFile(path.join(folder, 'Custom-Qwen4-35B-A3B.gguf'))).toBe(true)
  await expect.poll(() => status().activeTorrents).toBe(2)
})

test('a link to a file on the web is enough, and a failure stays until it is tried again or put away', async () => {
  const { status, store, swarm } = await openLibrary()
  await mkdir(store.rootDir, { recursive: true })
  const bytes = await readFile(await writeModelFile(path.join(store.rootDir, '..')))
  let isLater = false
  const host = await startFilesPeer({
    files: { '/model.gguf': bytes, '/later.gguf': bytes },
    mishap: ({ path }) => (path === '/gone.gguf' || (path === '/later.gguf' && !isLater) ? { status: 404 } : undefined),
  })
  cleanUps.push(() => host.close())
  const started = await swarm.transfers.start({ webseedUrl: `${host.url}/model.gguf` })
  expect(started).toMatchObject({ ok: true, id: 'dl:model/model.gguf' })
  await expect.poll(() => status().torrents).toMatchObject([{ state: 'seeding', displayName: 'model.gguf' }])

  await swarm.transfers.start({ webseedUrl: `${host.url}/gone.gguf` })
  await expect
    .poll(() => status().torrents?.[0])
    .toMatchObject({ state: 'error', error: expect.stringContaining('404') })
  await swarm.transfers.detach('dl:gone/gone.gguf')
  expect(status().torrents).toHaveLength(1)

  const wantsLogin = host.url.replace('//', '//ada:s%20cret@')
  await swarm.transfers.start({ webseedUrl: `${wantsLogin}/later.gguf` })
  await expect.poll(() => status().torrents?.[0]?.state).toBe('error')
  isLater = true
  expect(swarm.transfers.pause('dl:later/later.gguf', false)).toBe(true)
  expect(status().torrents?.[0]).toMatchObject({ state: 'downloading', error: '' })
  await expect.poll(() => status().torrents?.map(({ state }) => state)).toEqual(['seeding', 'seeding'])
  expect(host.requests.at(-1)!.headers.authorization).toBe(`Basic ${btoa('ada:s cret')}`)
  expect(await swarm.catalogue.search({ query: 'small' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('Driftmark'),
  })
})

const canConnect = (port: number) =>
  new Promise<boolean>((resolve) => {
    const socket = createConnection(port, '127.0.0.1')
    socket.once('connect', () => resolve(true) ?? socket.destroy())
    socket.once('error', () => resolve(false))
  })
