/*
 * Runs the model store against real files in a temporary home and a local peer that serves two
 * small parts. The tests follow a model through download, pause, check, import and deletion, and
 * read the peer's request log to tell resumed or skipped transfers from repeated ones. Each test
 * opens its own store through a shared helper, which registers the clean-up that runs after the
 * test.
 */
import { createHash } from 'node:crypto'
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { type FilesPeerOptions, startFilesPeer } from '#test/peers/files.ts'
import { writeModelFile } from '#test/peers/model-file.ts'
import { modelCompanions } from '../catalogue/companions.ts'
import { qwen4Variants } from '../catalogue/qwen4-variants.ts'
import { zuzuravVariants } from '../catalogue/zuzurav-variants.ts'
import { type ModelStoreOptions, QuorlixModelStore } from './model-store.ts'

const cleanUps: (() => unknown)[] = []
afterEach(async () => {
  vi.unstubAllEnvs()
  // Newest first, so the peer closes before its home folder is removed. Taking everything out with
  // splice leaves the next test an empty list.
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp()
})

/** A store whose catalogue has one small Qwen4, in two parts, and the projector. Both come from a peer. */
async function openStore({
  mishap,
  token,
  ...options
}: Pick<FilesPeerOptions, 'mishap' | 'token'> & Pick<ModelStoreOptions, 'swarmHelper' | 'getLimit'> = {}) {
  const homeDir = await mkdtemp(path.join(tmpdir(), 'models-'))
  cleanUps.push(() => rm(homeDir, { recursive: true }))
  // The first part is a real model file, because its header is checked. The second is plain
  // filler, large enough to be cut midway.
  const first = await readFile(await writeModelFile(homeDir, { architecture: 'qwen4exp', fileName: 'source.gguf' }))
  const second = Buffer.alloc(1_000_000, 'weights ')
  const host = await startFilesPeer({ files: { '/1.gguf': first, '/2.gguf': second }, mishap, token })
  cleanUps.push(() => host.close())
  const shards = [first, second].map((bytes, index) => ({
    fileName: `part-${index + 1}.gguf`,
    downloadURL: `${host.url}/${index + 1}.gguf`,
    expectedBytes: bytes.length,
    sha256: createHash('sha256').update(bytes).digest('hex'),
  }))
  const [large, , , custom] = qwen4Variants
  // The order of the spreads matters: the first part's fields replace those of the catalogue's
  // variant, then expectedBytes is set to the sum of both parts.
  const variant = { ...large!, ...shards[0]!, expectedBytes: first.length + second.length, shards }
  const projector = { ...modelCompanions[2]!, ...shards[1]!, fileName: 'mmproj.gguf', sha256: '' }
  const catalogue = { variants: [variant, custom!, zuzuravVariants.at(-1)!], companions: [projector] }
  // The empty env keeps a token or setting of the computer at hand out of the store, and a delay
  // of 1 ms keeps retries from slowing the tests.
  const store = new QuorlixModelStore({ homeDir, env: {}, catalogue, retryDelayMs: 1, ...options })
  const folder = path.join(store.rootDir, 'qwen4-35b-a3b')
  return { store, transfers: store.transfers, host, homeDir, folder, variant, projector, shards }
}

test('a download survives a broken connection and a pause, and goes on where it was', async () => {
  let cuts = 0
  const { store, transfers, host, folder, variant } = await openStore({
    // The counter moves for the second part alone: its first two requests break off after 200,000
    // bytes, and the third comes through.
    mishap: ({ path }) => (path === '/2.gguf' && cuts++ < 2 ? { cutAfter: 200_000 } : undefined),
  })
  const seen = new Set<string>()
  transfers.on('status-change', () => {
    // Once 'paused' has been seen, the second download below is no longer interrupted.
    seen.add(store.getStatus(variant.id).state)
    // Heard when the last part is being checked: by then everything has come.
    if (store.getStatus(variant.id).state === 'verifying' && !seen.has('paused')) void transfers.pause()
  })
  await expect(transfers.download(variant.id)).rejects.toThrow(`Download paused for "${variant.id}".`)
  // The pause came during the check, so all the bytes are already held although the download was
  // rejected.
  expect(store.getStatus(variant.id)).toMatchObject({ state: 'paused', downloadedBytes: variant.expectedBytes })
  const requests = host.requests.filter(({ path }) => path === '/2.gguf').map(({ start }) => start)
  // What had come when the connection broke isn't always all that was sent.
  expect(requests).toHaveLength(3)
  expect(requests[0]).toBe(0)
  expect(requests[1]).toBeGreaterThan(0)
  // Rising starts show that each new request goes on from what was held instead of from 0.
  expect(requests[2]).toBeGreaterThan(requests[1]!)

  expect(await transfers.download(variant.id)).toMatchObject({ model_id: variant.id, shards: [{}, {}] })
  // One request for the first part and three for the second: going on after the pause fetched
  // nothing more.
  expect(host.requests).toHaveLength(4)
  // A set keeps the order of first sight, so the second round of 'downloading' and 'verifying'
  // doesn't show.
  expect([...seen]).toEqual(['downloading', 'verifying', 'paused', 'ready'])
  expect((await readdir(folder)).sort()).toEqual(['part-1.gguf', 'part-2.gguf', `${variant.id}.manifest.json`])
})

test('what has come outlives another page in its place, and a host that always begins anew', async () => {
  // One mishap is used up for each request of the second part: a cut, a wrong page, a host that
  // sends from the start and breaks off at 100,000 bytes. The fourth request finds the list empty
  // and is served normally.
  const mishaps = [{ cutAfter: 200_000 }, { status: 200 }, { ignoresRange: true, cutAfter: 100_000 }]
  const { transfers, host, variant } = await openStore({
    mishap: ({ path }) => (path === '/2.gguf' ? mishaps.shift() : undefined),
  })
  await transfers.download(variant.id)
  const [, , second, third, last] = host.requests.map(({ start }) => start)
  expect(second).toBeGreaterThan(0)
  // The same start three times means that neither the wrong page nor the restarted answer added to
  // or replaced what was held.
  expect([third, last]).toEqual([second, second])
})

const launcher = path.join(import.meta.dirname, '../../../platform/swarm/testing/vantrel-swarm-alone')
const swarmHelper = { binaryPath: launcher, env: process.env }

test('the helper brings the same files, and its end is no end of the download', async () => {
  const helped = await openStore({ swarmHelper })
  const sources = new Set<string | undefined>()
  helped.transfers.on('progress', () => sources.add(helped.transfers.progress?.source))
  await helped.transfers.download(helped.variant.id)
  expect(helped.store.isInstalled(helped.variant.id)).toBe(true)
  expect(sources).toContain('huggingface')

  // This program doesn't exist, so the helper fails and the files have to come from their web
  // address.
  const alone = await openStore({ swarmHelper: { binaryPath: '/no/helper', env: {} } })
  await alone.transfers.download(alone.variant.id)
  expect(alone.store.isInstalled(alone.variant.id)).toBe(true)
})

test('the helper keeps to the download limit, also when it changes on the way', async () => {
  // At 20,000 bytes a second the second part alone would take 50 seconds. Lifting the limit after
  // two reports lets the test end soon, provided that the limit is asked for again during the
  // transfer.
  let limit = 20_000
  const { transfers, variant } = await openStore({ swarmHelper, getLimit: () => limit })
  const seen: number[] = []
  transfers.on('progress', () => {
    seen.push(transfers.progress?.downloadedBytes ?? 0)
    // -1 stands for no limit, as in the store's default.
    if (seen.length === 2) limit = -1
  })
  await transfers.download(variant.id)
  expect(seen[1]).toBeLessThan(variant.expectedBytes / 2)
})

test('files that were touched are checked again, not fetched again, and deleted as a whole', async () => {
  const { store, transfers, host, folder, variant, shards } = await openStore()
  await transfers.download(variant.id)
  // Only the times change, not the content. That is enough for the earlier check to count no
  // longer.
  await utimes(path.join(folder, 'part-2.gguf'), 1, 1)
  expect(store.isInstalled(variant.id)).toBe(false)
  await transfers.download(variant.id)
  // Still one request for each part: the files on disk were checked again and kept.
  expect(host.requests).toHaveLength(2)

  // The size stays right and the bytes are all zero, so the digest alone can tell the difference.
  await writeFile(path.join(folder, 'part-2.gguf'), Buffer.alloc(shards[1]!.expectedBytes))
  await expect(transfers.verifyVariant(variant.id)).rejects.toThrow('SHA-256 mismatch for part-2.gguf')
  await transfers.download(variant.id)
  // Only the damaged part is fetched again, which makes two requests into three.
  expect(host.requests).toHaveLength(3)
  await writeFile(path.join(folder, 'part-2.gguf'), '')
  const checked = transfers.verifyVariant(variant.id)
  await expect(checked).rejects.toThrow('Model shard "part-2.gguf" is missing or empty.')

  const stopServer = vi.fn(async () => {})
  const refused = transfers.deleteVariant(variant.id, { isTurnActive: () => true, stopServer })
  await expect(refused).rejects.toThrow('while an inference turn is active')
  await transfers.deleteVariant(variant.id, { isTurnActive: () => false, stopServer })
  // Once over both attempts: the deletion refused during an active turn must not have stopped the
  // server.
  expect(stopServer).toHaveBeenCalledOnce()
  expect(await readdir(store.rootDir)).toEqual([])
})

test('an overlay can not be checked without its model', async () => {
  const { homeDir } = await openStore()
  const { id, baseVariantId } = zuzuravVariants.find(({ overlayKind }) => overlayKind)!
  // A second store over the same home, without the small catalogue. Nothing has been downloaded
  // there, so the overlay's base is missing.
  const { transfers } = new QuorlixModelStore({ homeDir, env: {} })
  await expect(transfers.verifyVariant(id)).rejects.toThrow(`Base checkpoint "${baseVariantId}" is not downloaded yet.`)
})

test('a folder that can not be read is no end of everything', async () => {
  const { store, transfers, folder, variant } = await openStore()
  await mkdir(store.rootDir, { recursive: true })
  // A link to itself makes access fail with an error other than "not found", so the folder can't
  // pass for one that is merely absent.
  await symlink(folder, folder)
  // Asking for the status inside the listener shows that reading it doesn't throw while the folder
  // is unreadable.
  transfers.on('status-change', () => store.getStatus(variant.id))
  await expect(transfers.download(variant.id)).rejects.toThrow(folder)
  expect(store.getStatus(variant.id)).toMatchObject({ state: 'error', installed: false })
  // A failed download must free its place, or no other could start.
  expect(transfers.isBusy()).toBe(false)
})

// A 404 fails with its own message, while a 503 is reported after three retries. In the last case
// the peer wants a token and the store has none.
test.each([
  [{ mishap: () => ({ status: 404 }) }, 'Unexpected HTTP 404 while downloading part-1.gguf.'],
  [{ mishap: () => ({ status: 503 }) }, 'after 3 retries (HTTP 503)'],
  [{ token: 'secret' }, 'Access denied (HTTP 401) for part-1.gguf.'],
])('a host that refuses: %j', async (refusal, message) => {
  const { store, transfers, variant } = await openStore(refusal)
  await expect(transfers.download(variant.id)).rejects.toThrow(message)
  expect(store.getStatus(variant.id)).toMatchObject({ state: 'error', error: expect.stringContaining(message) })
  expect(transfers.isBusy()).toBe(false)
})

test('only Hugging Face sees the token', async () => {
  const { store, homeDir, host, projector } = await openStore()
  await mkdir(store.rootDir, { recursive: true })
  // The line break at the end must not reach the header, which is compared exactly below.
  await writeFile(path.join(homeDir, '.vantrel/hf-token'), 'hf_secret\n')
  expect(store.transfers.hasHFToken).toBe(true)
  await store.transfers.downloadCompanion(projector.id)
  const deletion = { isTurnActive: () => false, stopServer: async () => {} }
  // Without this deletion the file would already be there, and the second download would have no
  // need to ask the peer.
  await store.transfers.deleteCompanion(projector.id, deletion)
  // Makes the peer count as Hugging Face. This works on a running store because the host is worked
  // out anew at each comparison.
  vi.stubEnv('HF_ENDPOINT', host.url)
  await store.transfers.downloadCompanion(projector.id)
  expect(host.requests.map(({ headers }) => headers.authorization)).toEqual([undefined, 'Bearer hf_secret'])
})

test('a cancelled download leaves nothing, and only one runs at a time', async () => {
  const { store, transfers, folder, projector, variant } = await openStore()
  const first = transfers.download(variant.id)
  await expect(transfers.downloadCompanion(projector.id)).rejects.toThrow('A download is already in progress')
  // Both are awaited together because the download is rejected by the cancel, and that rejection
  // has to be caught.
  const [outcome] = await Promise.allSettled([first, transfers.cancel()])
  expect(outcome).toMatchObject({ reason: { message: `Download canceled for "${variant.id}".` } })
  expect(store.getStatus(variant.id)).toMatchObject({ state: 'not_installed', downloadedBytes: 0 })
  expect(await readdir(folder)).toEqual([])

  const second = transfers.download(variant.id)
  await Promise.allSettled([second, transfers.pause()])
  expect(store.getStatus(variant.id).state).toBe('paused')
  const other = transfers.downloadCompanion(projector.id)
  // Cancelling by id drops what the paused variant held while the projector's download is running,
  // and that one must still finish.
  await transfers.cancel(variant.id)
  expect(store.getStatus(variant.id)).toMatchObject({ state: 'not_installed', downloadedBytes: 0 })
  await other
  expect((await readdir(folder)).sort()).toEqual(['mmproj.gguf', `${projector.id}.manifest.json`])
})

test('any model that chats can be imported, and nothing else', async () => {
  const { store, transfers, folder, homeDir } = await openStore()
  const model = await writeModelFile(homeDir, { architecture: 'llama' })
  // A named slot insists on its own architecture; the same file is accepted just below without a
  // name.
  await expect(transfers.importCustomModel(model, 'qwen4-35b-a3b-custom')).rejects.toThrow("got 'llama'")
  expect(await transfers.importCustomModel(model)).toMatchObject({
    model_id: 'qwen4-35b-a3b-custom',
    gguf_meta: { architecture: 'llama' },
  })
  // The source can still be read afterwards: an import copies the file and doesn't move it.
  expect(await readFile(path.join(folder, 'Custom-Qwen4-35B-A3B.gguf'))).toEqual(await readFile(model))
  await transfers.verifyVariant('qwen4-35b-a3b-custom')
  const sourceName = path.basename(model)
  expect(store.getStatus('qwen4-35b-a3b-custom')).toMatchObject({ state: 'ready', error: null, sourceName })

  const part = await writeModelFile(homeDir, { fileName: 'model-00001-of-00002.gguf' })
  await expect(transfers.importCustomModel(part)).rejects.toThrow("one of 2 parts of a model and can't run alone")
  // A web page saved under a model's name: the ending alone doesn't make it a model.
  await writeFile(path.join(homeDir, 'page.gguf'), '<html>Not found, whatever you may have wanted</html>')
  await expect(transfers.importCustomModel(path.join(homeDir, 'page.gguf'))).rejects.toThrow(
    'page.gguf is no model file (GGUF).',
  )
})
