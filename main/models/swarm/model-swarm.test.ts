/*
 * Tests the model library's sharing with real helper processes, real files in temporary home
 * folders and connections within this computer. Each test opens one or more libraries, and opening
 * a second one on the same home stands for a restart of the app. Much of the work happens in the
 * helper, so the tests poll the status until it shows the expected state; expectations without a
 * poll check what has to hold at once. Clean-ups are gathered in a shared list that is emptied
 * after each test.
 */
import { mkdir, mkdtemp, readFile, rm, stat, symlink, utimes, writeFile } from 'node:fs/promises'
import { createConnection } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { defaultDesktopPrefs } from '#shared/contracts/prefs.ts'
import type { SwarmSeedingStatus } from '#shared/contracts/swarm.ts'
import { startFilesPeer } from '#test/peers/files.ts'
import { writeModelFile } from '#test/peers/model-file.ts'
import { findModelVariant } from '../catalogue/catalogue.ts'
import { openModelLibrary } from '../model-library.ts'

const cleanUps: (() => unknown)[] = []
afterEach(async () => {
  // Last in, first out: a library is closed before the home folder it uses is removed. Taking
  // everything out with splice leaves the list empty for the next test.
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp()
})

/** A person's models, with a helper that talks to this computer alone. */
async function openLibrary(homeDir = '', { VANTREL_SWARM_DISABLE = '' } = {}) {
  // A home folder that is passed in belongs to an earlier library, which has already arranged for
  // its removal.
  if (!homeDir) {
    homeDir = await mkdtemp(path.join(tmpdir(), 'swarm-'))
    cleanUps.push(() => rm(homeDir, { recursive: true }))
  }
  // A copy for each library, so a test can change a preference without touching the defaults. The
  // library reads it through getPrefs and so sees the change.
  const prefs = { ...defaultDesktopPrefs }
  const launcher = path.join(import.meta.dirname, '../../../platform/swarm/testing/vantrel-swarm-alone')
  // The launcher stands first among the places where the helper is sought, so a helper installed
  // on the developer's machine isn't used. The later entries win over those of process.env.
  const env = {
    ...process.env,
    HOME: homeDir,
    VANTREL_SWARM_BIN: launcher,
    VANTREL_SWARM_DISABLE,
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
  return { homeDir, store, swarm, prefs, status, folder: path.join(store.rootDir, 'qwen4-35b-a3b') }
}

/** A file that counts as one of the catalogue's. */
async function writePublishedModel(folder: string) {
  const { fileName, id, sha256 } = findModelVariant('qwen4-35b-a3b-q4km')!
  const { mtimeMs, size } = await stat(await writeModelFile(folder, { fileName }))
  // The manifest vouches for the file by its size and time, so both are taken from the file just
  // written. The time is in whole seconds: 1999 ms becomes 1.
  const checked = { bytes: size, mtime: Math.floor(mtimeMs / 1000), sha256: sha256 || 'ab', weights: fileName }
  await writeFile(
    path.join(folder, `${id}.manifest.json`),
    JSON.stringify({ ...checked, model_id: id, verified: true }),
  )
  return fileName
}

// Follows one model through two libraries: shared by the giver, fetched by the taker, shared again
// by the taker, and at last withdrawn when the giver turns sharing off. The Cyrillic name checks
// that names survive the helper's lines and the magnet link.
test('a model goes from one person to another, and on from there', async () => {
  const [giver, taker] = [await openLibrary(), await openLibrary()]
  const model = await writeModelFile(giver.folder, { fileName: 'Модель.gguf' })
  giver.swarm.start()
  // A model outside the catalogue is listed but not shared until the person adds it.
  await expect.poll(() => giver.status().torrents).toMatchObject([{ state: 'unshared', filePath: model }])
  expect(await giver.swarm.addFile(model)).toBe(true)
  await expect.poll(() => giver.status().torrents).toMatchObject([{ state: 'seeding', filePath: model }])
  const { listenPort, torrents = [] } = giver.status()

  // The x.pe part of a magnet link names a peer directly, so the taker finds the giver without a
  // tracker or any other discovery. The port is read from the status because the helper chooses it
  // when it runs.
  const magnet = `${torrents[0]!.magnet}&x.pe=127.0.0.1:${listenPort}`
  // Both starts run at the same time and have to end in one transfer: equal answers, and a single
  // entry that is downloading.
  const [first, second] = await Promise.all([
    taker.swarm.transfers.startTransfer({ magnet }),
    taker.swarm.transfers.startTransfer({ magnet }),
  ])
  expect(second).toEqual(first)
  const [coming] = taker.status().torrents!
  expect(coming).toMatchObject({ state: 'downloading', displayName: 'Модель.gguf' })
  // Having fetched a model doesn't mean sharing it; the taker has to add it as well.
  await expect.poll(() => taker.status().torrents).toMatchObject([{ state: 'unshared', filePath: coming!.filePath }])
  expect(await readFile(coming!.filePath)).toEqual(await readFile(model))
  await taker.swarm.addFile(coming!.filePath)
  await expect.poll(() => taker.status().torrents).toMatchObject([{ state: 'seeding', filePath: coming!.filePath }])
  giver.swarm.seeding.reannounceAll() // every order is followed by new figures
  await expect.poll(() => giver.status().uploadedBytesTotal).toBeGreaterThan(0)

  giver.prefs.localModelSeedSwarm = false
  giver.swarm.refresh()
  // The status changes at once, while the helper needs a moment to end. That is why the port is
  // polled below.
  expect(giver.status()).toMatchObject({ enabled: false, listenPort: 0, torrents: [] })
  expect(giver.swarm.seeding.files).toEqual([])
  await expect.poll(() => canConnect(listenPort!)).toBe(false)
})

// Covers which files are offered, which are refused and which choices outlive a restart. The
// catalogue's model is shared by default, the two others wait for a choice.
test("others get the catalogue's models and what the person has chosen, nothing else", async () => {
  const before = await openLibrary()
  const { folder, homeDir, status, store, swarm } = before
  const published = await writePublishedModel(folder)
  const imported = await writeModelFile(folder, { fileName: 'Custom-Qwen4-35B-A3B.gguf' })
  const own = await writeModelFile(folder, { fileName: 'own.gguf' })
  // The diary lies beside the models folder, not in it. The link made below leads to it from
  // inside, so judging by the link's own path would let it through.
  const diary = path.join(store.rootDir, '../diary.gguf')
  await writeFile(diary, 'Dear diary, what a day')
  await symlink(diary, path.join(folder, 'link.gguf'))
  // The name ends in .gguf but the content is plain text, so it must not appear in the list at
  // all.
  await writeFile(path.join(folder, 'notes.gguf'), 'These are only notes')
  const statesOf = ({ torrents = [] }: SwarmSeedingStatus) =>
    Object.fromEntries(torrents.map(({ filePath, state }) => [path.basename(filePath), state]))
  const custom = path.basename(imported)
  swarm.start()
  await expect
    .poll(() => statesOf(status()))
    .toEqual({ [published]: 'seeding', [custom]: 'unshared', 'own.gguf': 'unshared' })
  // The link is refused like the file it points to.
  for (const file of [diary, path.join(folder, 'link.gguf')]) expect(await swarm.addFile(file)).toBe(false)
  for (const file of [imported, own]) expect(await swarm.addFile(file)).toBe(true)
  // The three are the published model, which needed no choice, and the two just added.
  await expect.poll(() => status().activeTorrents).toBe(3)
  for (const file of [published, 'own.gguf']) await swarm.unshare(path.join(folder, file))
  // The first library has to be closed before another one opens on the same home.
  await swarm.close()

  const after = await openLibrary(homeDir)
  after.swarm.start()
  // Both kinds of choice are remembered: the published model stays withdrawn although its default
  // is to be shared, and the custom one stays shared although its default is not.
  await expect
    .poll(() => statesOf(after.status()))
    .toEqual({ [published]: 'unshared', [custom]: 'seeding', 'own.gguf': 'unshared' })
  // Another model in its place is another question.
  await writeModelFile(folder, { fileName: custom, answer: 'Only for me' })
  // The name is the same but the content differs, so the earlier consent no longer counts.
  after.swarm.syncSwarmSeeds()
  await expect.poll(() => statesOf(after.status())).toMatchObject({ [custom]: 'unshared' })
})

// Damages a shared model in a way that its size and time don't show, so that nothing short of
// reading the content can find it.
test('a damaged model is found by a check, and no longer shared', async () => {
  const { folder, homeDir, status, store, swarm } = await openLibrary()
  const id = 'qwen4-35b-a3b-custom'
  await store.transfers.importCustomModel(await writeModelFile(homeDir, { fileName: 'mine.gguf' }))
  const model = path.join(folder, 'Custom-Qwen4-35B-A3B.gguf')
  // A fixed time, set before the first check and again after the damage, keeps the file's time the
  // same.
  const time = new Date('2026-01-01')
  await utimes(model, time, time)
  await store.transfers.verifyVariant(id)
  swarm.start()
  await swarm.addFile(model)
  await expect.poll(() => status().torrents).toMatchObject([{ state: 'seeding' }])

  const bytes = await readFile(model)
  // Flips the lowest bit of the last byte, for example 4 to 5. The length stays as it was.
  bytes[bytes.length - 1]! ^= 1
  await writeFile(model, bytes)
  await utimes(model, time, time)
  const message = "mine.gguf is damaged: it isn't what it was. Import or download it again."
  // The second check has to fail as well: a failed one must not leave the file counted as
  // verified.
  for (const _ of ['at first', 'still']) await expect(store.transfers.verifyVariant(id)).rejects.toThrow(message)
  // The model stays in the list with its error, so the person learns why it is no longer shared.
  await expect
    .poll(() => status())
    .toMatchObject({ activeTorrents: 0, torrents: [{ state: 'error', error: expect.stringContaining('damaged') }] })
})

// Three libraries open one after another on the same home: the first pauses one file, the second
// pauses all, and the third lifts the pause.
test('what is paused stays so after a restart, until it may go on', async () => {
  const before = await openLibrary()
  // The answers differ so that the two files have different content and count as two models.
  const files = await Promise.all(
    ['a', 'b'].map((answer) => writeModelFile(before.folder, { answer, fileName: `${answer}.gguf` })),
  )
  // Sorted, because the order of the list doesn't matter here.
  const statesOf = ({ torrents = [] }: SwarmSeedingStatus) => torrents.map(({ state }) => state).sort()
  before.swarm.share(files)
  await expect.poll(() => statesOf(before.status())).toEqual(['seeding', 'seeding'])
  expect(before.swarm.seeding.order('PAUSE_TORRENT', files[0]!)).toBe(true)
  await expect.poll(() => statesOf(before.status())).toEqual(['paused', 'seeding'])
  await before.swarm.close()

  const after = await openLibrary(before.homeDir)
  after.swarm.start()
  await expect.poll(() => statesOf(after.status())).toEqual(['paused', 'seeding'])
  expect(after.swarm.seeding.findTorrentByIdOrPath(files[0]!)?.state).toBe('paused')
  // The library is closed right after this, so the pause has to be kept without waiting for the
  // helper's next figures.
  after.swarm.seeding.pauseAll(true)
  await after.swarm.close()

  const last = await openLibrary(before.homeDir)
  last.swarm.start()
  await expect.poll(() => statesOf(last.status())).toEqual(['paused', 'paused'])
  expect(last.status().pausedAll).toBe(true)
  // Lifting the general pause also lifts the one set on the first file alone, so both are seeding
  // afterwards.
  last.swarm.seeding.pauseAll(false)
  await expect.poll(() => statesOf(last.status())).toEqual(['seeding', 'seeding'])
})

test('a choice that the disk does not take holds, so that nobody publishes a model twice', async () => {
  const { folder, store, swarm } = await openLibrary()
  const model = await writeModelFile(folder, { fileName: 'own.gguf' })
  // A folder where the file of choices belongs makes writing it fail.
  await mkdir(path.join(store.rootDir, 'sharing.json'))
  swarm.share([model])
  // The choice holds in memory, and at once, even though it could not be stored.
  expect(swarm.seeding.files).toEqual([model])
})

test('without the helper nothing is shared or checked', async () => {
  // The same published model is seeding by default in an earlier test; here it stays unshared
  // because no helper is found.
  const { folder, status, swarm } = await openLibrary('', { VANTREL_SWARM_DISABLE: '1' })
  await writePublishedModel(folder)
  swarm.start()
  await expect.poll(() => status().torrents).toMatchObject([{ state: 'unshared' }])
})

// Two addresses end in model.gguf, and their downloads run side by side. Each has to get a file of
// its own and neither may overwrite the other.
test('links that end in the same name bring different models', async () => {
  const { status, store, swarm } = await openLibrary()
  // The answers differ in length, so a mix-up would show in the bytes.
  const [small, large] = await Promise.all(
    ['Yes', 'Certainly'].map(async (answer) =>
      readFile(await writeModelFile(path.join(store.rootDir, answer), { answer })),
    ),
  )
  const host = await startFilesPeer({ files: { '/ada/model.gguf': small!, '/bob/model.gguf': large! } })
  cleanUps.push(() => host.close())
  const started = await Promise.all(
    ['ada', 'bob'].map((name) => swarm.transfers.startTransfer({ webseedUrl: `${host.url}/${name}/model.gguf` })),
  )
  // Ids that begin with dl: belong to transfers under way, so an empty list means that both have
  // finished.
  await expect.poll(() => status().torrents?.filter(({ id }) => id.startsWith('dl:'))).toEqual([])
  const files = started.map((transfer) => (transfer.ok ? transfer.outPath : ''))
  expect(await Promise.all(files.map((file) => readFile(file)))).toEqual([small, large])
})

// Takes three web links through one library: one that works, one that stays missing until it is
// put away, and one that works on the second try.
test('a link to a file on the web is enough, and a failure stays until it is tried again or put away', async () => {
  const { status, store, swarm } = await openLibrary()
  await mkdir(store.rootDir, { recursive: true })
  // Written to the folder above the library, so the library doesn't list this source as a model of
  // its own.
  const bytes = await readFile(await writeModelFile(path.join(store.rootDir, '..')))
  let isLater = false
  const host = await startFilesPeer({
    files: { '/model.gguf': bytes, '/later.gguf': bytes },
    // Decided for each request, so later.gguf answers 404 until isLater is set.
    mishap: ({ path }) => (path === '/gone.gguf' || (path === '/later.gguf' && !isLater) ? { status: 404 } : undefined),
  })
  cleanUps.push(() => host.close())
  swarm.start()
  await swarm.transfers.startTransfer({ webseedUrl: `${host.url}/model.gguf` })
  await expect.poll(() => status().torrents).toMatchObject([{ state: 'unshared', displayName: 'model.gguf' }])

  // Starting gives an answer before the file is known to be missing. The failure then shows in the
  // status, at the head of the list.
  const gone = await swarm.transfers.startTransfer({ webseedUrl: `${host.url}/gone.gguf` })
  await expect
    .poll(() => status().torrents?.[0])
    .toMatchObject({ state: 'error', error: expect.stringContaining('404') })
  // Detaching puts the failed entry away, which leaves the model fetched first.
  await swarm.transfers.detach(gone.ok ? gone.id : '')
  expect(status().torrents).toHaveLength(1)

  // The password is percent-encoded in the address and has to arrive decoded: s%20cret becomes 's
  // cret' in the Basic header checked below.
  const wantsLogin = host.url.replace('//', '//ada:s%20cret@')
  const later = await swarm.transfers.startTransfer({ webseedUrl: `${wantsLogin}/later.gguf` })
  await expect.poll(() => status().torrents?.[0]?.state).toBe('error')
  isLater = true
  // Ending a pause is also how a failed transfer is tried again. The old error has to vanish at
  // once, before the new attempt has an outcome.
  expect(swarm.transfers.pause(later.ok ? later.id : '', false)).toBe(true)
  expect(status().torrents?.[0]).toMatchObject({ state: 'downloading', error: '' })
  await expect.poll(() => status().torrents?.map(({ state }) => state)).toEqual(['unshared', 'unshared'])
  expect(host.requests.at(-1)!.headers.authorization).toBe(`Basic ${btoa('ada:s cret')}`)
  // A search that can't be carried out comes back as an answer with an error text and doesn't
  // reject.
  expect(await swarm.catalogue.searchDriftmark({ query: 'small' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('Driftmark'),
  })
})

/**
 * Tells whether something listens on a port of this computer. A refused connection is the answer
 * false, not a failure.
 */
const canConnect = (port: number) =>
  new Promise<boolean>((resolve) => {
    const socket = createConnection(port, '127.0.0.1')
    // resolve returns undefined, so the part after ?? runs too and closes the socket.
    socket.once('connect', () => resolve(true) ?? socket.destroy())
    socket.once('error', () => resolve(false))
  })
