/*
 * Runs the helper as a process of its own against peers on the loopback address and compares what
 * arrives with what was shared, byte by byte. One random file is made before all tests and serves
 * most of them as the model, while results go to the same temporary folder under names of their
 * own. `fetchFile` runs a fetch to its end and collects all it left behind. On the other side
 * stands another program, a sharing peer opened inside the test process, or a bare socket that is
 * fed messages built by hand.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, mkdtemp, readFile, rm, utimes, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import bencode from 'bencode'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startFilesPeer } from '#test/peers/files.ts'
import { type FileHashes, hashFile } from './file-hashes.ts'
import { Pace } from './pace.ts'
import { Network } from './peers/network.ts'
import { SharedFile } from './seed/shared-file.ts'
import { UploadSlots } from './seed/upload-slots.ts'
import { LAUNCHER, startHelper } from './testing/helper.ts'
import { fetchWithOther, shareWithOther } from './testing/other-peer.ts'

/**
 * Not a multiple of the block size: 183 blocks of 16,384 bytes leave 1,728 for a short last one,
 * so the tests cover that case too.
 */
const bytes = randomBytes(3_000_000)
let folder: string
let model: string

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'swarm-'))
  model = join(folder, 'model.bin')
  await writeFile(model, bytes)
})
afterAll(() => rm(folder, { recursive: true }))

const fetchFile = async (out: string, ...flags: string[]) => {
  const path = join(folder, out)
  const { code, error, records } = await startHelper(['fetch', '--out', path, '--final', ...flags]).ended
  // When the fetch left no file, `file` is undefined instead of an error here, so that a test can
  // expect just that.
  return { code, error, records, last: records.at(-1), file: await readFile(path).catch(() => undefined) }
}

test.each(['v1', 'v2', 'hybrid'] as const)('a magnet link brings a file of a %s torrent', async (edition) => {
  const other = await shareWithOther({ path: model, edition, pieceBytes: 32_768, trackers: [] })
  // No tracker is named, so the link itself has to carry the peer's address.
  const magnet = `${other.magnet}&x.pe=127.0.0.1:${other.port}`
  const { code, error, last, file } = await fetchFile(`${edition}.bin`, '--magnet', magnet)
  await other.close()
  expect({ code, error }).toEqual({ code: 0, error: '' })
  expect(file?.equals(bytes)).toBe(true)
  // 3,000,000 / 32,768 is 91.6, which makes 92 pieces with a short last one.
  expect(last).toMatchObject({ source: 'lan', lanBytes: bytes.length, pieceCount: 92 })
  expect([last.btih !== '', last.btmh !== '']).toEqual([edition !== 'v2', edition !== 'v1'])
})

test.each(['v1', 'v2'] as const)('one file comes out of a %s torrent of several', async (edition) => {
  const repository = join(folder, `repository-${edition}`)
  await mkdir(join(repository, 'sub'), { recursive: true })
  // Laid end to end in this order, `sub/b.bin` goes from byte 40,000 to 140,000, so pieces 1 and 4
  // also hold bytes of its neighbours. In the second version each file begins with a piece of its
  // own.
  const files = { 'a.txt': randomBytes(40_000), 'sub/b.bin': randomBytes(100_000), 'z.txt': randomBytes(70_000) }
  for (const [name, content] of Object.entries(files)) await writeFile(join(repository, name), content)
  const other = await shareWithOther({ path: repository, edition, pieceBytes: 32_768, trackers: [] })
  const flags = ['--torrent-file', other.torrent, '--path-in-repo', 'sub/b.bin', '--peer', `127.0.0.1:${other.port}`]
  const { error, file } = await fetchFile(`${edition}-b.bin`, ...flags)
  await other.close()
  expect(error).toBe('')
  expect(file?.equals(files['sub/b.bin'])).toBe(true)
})

test('a tracker tells who has the file', async () => {
  // The tracker's address goes into the torrent, so the tracker has to run before the other peer
  // has a port. The handler reads this variable only when it answers.
  let port = 0
  let asked = 0
  // Thirty days are 2,592,000,000 ms, more than the 2,147,483,647 a Node timer can hold. A plain
  // timer would fire almost at once, and `asked` would pass 1.
  const interval = 30 * 86_400
  const tracker = createServer(({ url }, response) => {
    // The other program knows this tracker too, so only requests whose peer id begins like this
    // are counted.
    if (url!.includes('peer_id=%2d%56%53')) asked++
    // The compact form: four bytes of address, then the port with its high byte first. Port 6881
    // becomes 26, 225.
    const peers = Buffer.from([127, 0, 0, 1, port >> 8, port & 255])
    response.end(bencode.encode({ interval, complete: 7, peers }))
  })
  await once(tracker.listen(0, '127.0.0.1'), 'listening')
  const trackers = [`http://127.0.0.1:${(tracker.address() as AddressInfo).port}/announce`]
  const other = await shareWithOther({ path: model, edition: 'v1', pieceBytes: 32_768, trackers })
  port = other.port
  const path = join(folder, 'tracked.bin')
  // Without DHT, local discovery and `--peer`, the tracker is the only way to find the other side.
  const flags = ['--out', path, '--final', '--magnet', other.magnet, '--bind', '127.0.0.1', '--no-dht', '--no-lsd']
  const { code, records } = await startHelper(['fetch', ...flags], {}, LAUNCHER).ended
  expect(code).toBe(0)
  // The 7 is what the tracker claims as `complete`, though a single peer is there.
  expect(records.at(-1)).toMatchObject({
    seeders: 7,
    trackers: [{ url: trackers[0], status: 'ok', intervalSec: interval }],
  })
  expect(asked).toBe(1)
  expect((await readFile(path)).equals(bytes)).toBe(true)
  await other.close()
  tracker.close()
})

test('web server and peers share the work, and what is there stays', async () => {
  const other = await shareWithOther({ path: model, edition: 'v2', pieceBytes: 32_768, trackers: [] })
  const host = await startFilesPeer({ files: { '/model.bin': bytes } })
  // The last of these pieces is damaged.
  const there = Buffer.concat([bytes.subarray(0, 1_000_000), randomBytes(500_000)])
  // The 1,000,000 right bytes hold 30 whole pieces of 32,768, which end at 983,040. Everything
  // after that has to be fetched.
  await writeFile(join(folder, 'both.bin.part'), there)
  const flags = ['--magnet', other.magnet, '--peer', `127.0.0.1:${other.port}`, '--url', `${host.url}/model.bin`]
  // At this pace the missing two megabytes take about two seconds. Without a limit, one source
  // could bring them all before the other delivers anything.
  const { error, file, records, last } = await fetchFile('both.bin', ...flags, '--max-download-bps', '1000000')
  await Promise.all([other.close(), host.close()])
  expect(error).toBe('')
  expect(file?.equals(bytes)).toBe(true)
  expect(last.source).toBe('swarm+hf')
  // Fewer bytes than the file has: the right pieces on disk weren't fetched again.
  expect(last.hfBytes + last.lanBytes).toBeLessThan(bytes.length)
  const { peers, seeders } = records.find((record) => record.lanBytes > 0)
  expect({ peers, seeders }).toMatchObject({ seeders: 1, peers: [{ client: expect.stringContaining('libtorrent') }] })
})

/** Shares what lies at this path as the model. */
async function shareAs(hashes: FileHashes, path: string, slots: Pick<UploadSlots, 'add'> = new UploadSlots()) {
  // Nothing announces this peer, so it is only found by the address returned below. Port 0 lets
  // the system choose a free one.
  const network = await Network.open({ port: 0, host: '127.0.0.1', dht: false, lsd: false, trackers: false })
  const sharing = { network, uploads: new Pace(), slots, onUpload() {}, onChange() {} }
  // The hashes needn't come from the file at `path`: that is how a peer can promise one content
  // and send another.
  const shared = await SharedFile.open(path, hashes, sharing)
  shared.share()
  const close = () => Promise.all([shared.close(), network.close()])
  return { btmh: shared.btmh, peer: ['--peer', `127.0.0.1:${network.port}`], close }
}

test('a peer that sends wrong data is sent away, and the file still comes whole', async () => {
  const time = new Date('2026-01-01')
  // Has to come before `hashFile`, which records the time along with the hashes. The damaged file
  // gets the same length and time, so only its bytes give it away.
  await utimes(model, time, time)
  const hashes = await hashFile(model)
  const damaged = join(folder, 'damaged', 'model.bin')
  await mkdir(join(folder, 'damaged'))
  await writeFile(damaged, randomBytes(bytes.length))
  await utimes(damaged, time, time)
  const [liar, honest] = await Promise.all([shareAs(hashes, damaged), shareAs(hashes, model)])
  const alone = await fetchFile('liar.bin', '--btmh', liar.btmh, ...liar.peer)
  // With nobody else to ask, the fetch has to give up by itself and leave no file.
  expect(alone).toMatchObject({ code: 1, error: 'Nobody is there who has the file.', file: undefined })
  // Both peers share under the same hashes, so one `btmh` stands for both.
  const both = await fetchFile('honest.bin', '--btmh', liar.btmh, ...liar.peer, ...honest.peer)
  expect(both.file?.equals(bytes)).toBe(true)
  await Promise.all([liar.close(), honest.close()])
})

test('peers that let everybody wait hold up nobody', async () => {
  const hashes = await hashFile(model)
  // An `add` that does nothing never gives anyone a slot, so of thirteen peers only the last
  // delivers.
  const busy = await Promise.all(Array.from({ length: 12 }, () => shareAs(hashes, model, { add() {} })))
  const generous = await shareAs(hashes, model)
  const peers = [...busy, generous].flatMap(({ peer }) => peer)
  const { file } = await fetchFile('waited.bin', '--btmh', generous.btmh, ...peers)
  expect(file?.equals(bytes)).toBe(true)
  await Promise.all([...busy, generous].map(({ close }) => close()))
})

/** A message of the protocol, of bytes and whole numbers. */
function message(type: number, ...parts: readonly (Uint8Array | number)[]) {
  // The high byte comes first, and the array keeps the lowest eight bits of each number: 16,384
  // becomes 0, 0, 64, 0.
  const whole = (number: number) => new Uint8Array([number >> 24, number >> 16, number >> 8, number])
  const body = Buffer.concat([Buffer.of(type), ...parts.map((part) => (typeof part === 'number' ? whole(part) : part))])
  // The length counts the type byte as well, so `message(2)` is 0, 0, 0, 1, 2.
  return Buffer.concat([whole(body.length), body])
}

test('strangers who send nonsense, or ask without end, are sent away, and others still get the file', async () => {
  const helper = startHelper(['seed', '--control-stdin', '--port', '0', model], { HOME: folder })
  const { btmh, listenPort, piecesRoot } = await helper.record(({ event }) => event === 'added')
  const greet = () => {
    // The helper may reset the connection, and a socket error without a listener would be thrown.
    const stranger = connect(listenPort, '127.0.0.1').on('error', () => undefined)
    // The handshake has room for 20 bytes, so the 32 of the second version are cut.
    const infoHash = Buffer.from(btmh, 'hex').subarray(0, 20)
    // The 16 announces the extension protocol, the 4 the fast extension.
    const able = Buffer.of(0, 0, 0, 0, 0, 16, 0, 4)
    stranger.write(Buffer.concat([Buffer.from('\x13BitTorrent protocol'), able, infoHash, randomBytes(20)]))
    return stranger
  }
  // A request for 256 hashes of the lowest layer, starting with the first.
  const askForHashes = message(21, Buffer.from(piecesRoot, 'hex'), 0, 0, 256, 0)
  // An extension handshake whose `m` should map names to numbers. Here `x` is a dictionary with a
  // number as its `toString`, so turning it into text throws.
  const nonsense = message(20, Buffer.from('\0d1:md1:xd8:toStringi1eeee'))
  for (const sent of [nonsense, Buffer.concat(Array(2000).fill(askForHashes))]) {
    const stranger = greet()
    stranger.write(sent)
    // Data has to be drained with `resume`, or the socket might never report its end. If the
    // helper kept the connection, the test would run into its time limit.
    await new Promise((done) => stranger.resume().once('close', done))
  }

  // Nobody reads from this socket, so the answers pile up on the helper's side.
  const deaf = greet()
  deaf.write(message(2))
  // The file's pieces are one block long, so each request is for a whole piece, and a round asks
  // for 2,457,600 bytes.
  const blocks = Buffer.concat(Array.from({ length: 150 }, (_, piece) => message(6, piece, 0, 16_384)))
  // Keeps fresh records coming, which the loop below waits for.
  const askingHowItStands = setInterval(() => helper.say('STATUS'), 20)
  for (let sent = 150, isThere = true; isThere; sent += 150) {
    // Caps the loop: the helper has to drop the connection before 5000 blocks have been asked for.
    expect(sent).toBeLessThan(5000)
    deaf.write(blocks)
    // Looks only at records from now on. In the first round no connected peers may just mean that
    // the stranger hasn't been counted yet, so that ends the wait only from the second round.
    const { connectedPeers } = await helper.record(
      (record) => record.uploadedBytesTotal >= sent * 16_384 || (sent > 150 && record.connectedPeers === 0),
      helper.records.length,
    )
    isThere = connectedPeers > 0
  }
  clearInterval(askingHowItStands)
  const { error, file } = await fetchFile('after.bin', '--btmh', btmh, '--peer', `127.0.0.1:${listenPort}`)
  expect(error).toBe('')
  expect(file?.equals(bytes)).toBe(true)
  await helper.quit()
})

test('a file that is saved anew is no longer shared, and its owner hears why', async () => {
  const path = join(folder, 'trained.bin')
  await writeFile(path, bytes)
  const helper = startHelper(['seed', '--control-stdin', '--port', '0'], { HOME: folder })
  helper.say(`ADD ${path}`)
  const { btmh, listenPort } = await helper.record(({ event }) => event === 'added')
  // The length stays the same, so it can't reveal the change.
  await writeFile(path, randomBytes(bytes.length))
  const out = join(folder, 'old.bin')
  const other = startHelper(['fetch', '--btmh', btmh, '--peer', `127.0.0.1:${listenPort}`, '--out', out])
  // No `STATUS` is sent: the record with the error has to come unasked.
  const { torrents } = await helper.record(({ torrents }) => torrents?.[0]?.error)
  expect(torrents).toMatchObject([{ state: 'error', error: 'The file has changed since it was shared.' }])
  helper.say(`VERIFY ${path}`)
  await helper.record(({ event }) => event === 'verified')
  // Nobody has the old content any more, so the fetch is ended rather than waited for.
  process.kill(other.pid)
  await Promise.all([other.ended, helper.quit()])
})

test('an adapter is handed from one helper to another', async () => {
  const adapter = join(folder, 'adapter.safetensors')
  const tensors = Buffer.from('{"lora_A":{}}')
  // A safetensors file begins with the length of its JSON header in eight bytes, here 13. The
  // array uses the machine's byte order, which must be little-endian for this.
  const length = Buffer.from(BigUint64Array.of(BigInt(tensors.length)).buffer)
  await writeFile(adapter, Buffer.concat([length, tensors, bytes.subarray(0, 50_000)]))
  const home = { HOME: join(folder, 'home') }
  const seed = ['seed', '--port', '0', '--no-lsd', '--no-trackers', '--control-stdin', '--json', adapter]
  const giver = startHelper(seed, home)
  const { btmh, piecesRoot, listenPort } = await giver.record(({ event }) => event === 'added')
  const pins = ['--btmh', btmh, '--pieces-root', piecesRoot, '--gate', 'lora', '--json']
  const taken = await fetchFile('taken.safetensors', '--swarm-only', '--peer', `127.0.0.1:${listenPort}`, ...pins)
  // 8 + 13 + 50,000 bytes are 50,021, which take four pieces of 16,384.
  expect(taken).toMatchObject({ code: 0, last: { headerGate: 'admitted', piecesRoot, pieceCount: 4 } })
  expect(taken.file?.equals(await readFile(adapter))).toBe(true)
  await giver.quit()
})

test('another program fetches what is shared, until sharing is paused', async () => {
  const home = { HOME: join(folder, 'home') }
  const helper = startHelper(['seed', '--control-stdin', '--max-upload-bps', '-1'], home)
  helper.say(`ADD ${model}`)
  const added = await helper.record(({ event }) => event === 'added')
  // 3,000,000 bytes make 184 pieces of the smallest length, far below the number at which
  // `pieceLengthFor` doubles it.
  expect(added).toMatchObject({ path: model, bytes: bytes.length, pieceLength: 16_384, activeTorrents: 1 })
  const target = join(folder, 'fetched')
  await mkdir(target)
  // The prefix 1220 says that a SHA-256 hash of 32 bytes follows.
  const magnet = `magnet:?xt=urn:btmh:1220${added.btmh}`
  const other = await fetchWithOther({ magnet, folder: target, port: added.listenPort })
  expect((await readFile(join(target, 'model.bin'))).equals(bytes)).toBe(true)
  helper.say('STATUS')
  const isServing = ({ event, uploadedBytesTotal }: { event: string; uploadedBytesTotal: number }) =>
    event === 'telemetry' && uploadedBytesTotal >= bytes.length
  const { torrents } = await helper.record(isServing)
  expect(torrents).toMatchObject([{ id: added.btmh, state: 'seeding', verifiedBytes: bytes.length }])
  await other.close()

  helper.say(`PAUSE_TORRENT ${model}`)
  await helper.record(({ event }) => event === 'paused_torrent')
  helper.say('STATUS')
  // Records without `torrents` are passed over, hence the `?.`.
  await helper.record((record) => record.torrents?.[0].state === 'paused')
  helper.say(`DETACH ${model}`)
  expect(await helper.record(({ event }) => event === 'detached')).toMatchObject({ path: model, activeTorrents: 0 })
  expect(await helper.quit()).toMatchObject({ code: 0, error: '' })
})
