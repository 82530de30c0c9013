/*
 * Runs the helper as a program of its own and judges it by its records, exit code and error text.
 * The tests use one random file in a temporary folder, which is also the helper's HOME, so that
 * what one run remembers is there for the next. They depend on their order: the first needs the
 * original bytes, which a later one overwrites.
 */
import { spawn } from 'node:child_process'
import { createHash, randomBytes } from 'node:crypto'
import { mkdtemp, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { ALONE, startHelper } from './testing/helper.ts'

/**
 * No multiple of the piece length: six full pieces of 16,384 bytes and a seventh of 1,696.
 */
const bytes = randomBytes(100_000)
let folder: string
let model: string
let env: { HOME: string }

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'swarm-'))
  model = join(folder, 'model.gguf')
  env = { HOME: folder }
  await writeFile(model, bytes)
})
afterAll(() => rm(folder, { recursive: true }))

test('publishing is tried out with a real torrent', async () => {
  const args = ['submit', '--repo', 'org/model', model, '--license', 'mit', '--dry-run', '--json']
  const { code, records } = await startHelper(args, env).ended
  expect(code).toBe(0)
  const [{ torrentPath, btmh, files }] = records
  expect(records).toMatchObject([
    { ok: true, submitted: false, license: 'mit', totalBytes: 100_000, pieceLength: 16_384 },
  ])
  const sha256 = createHash('sha256').update(bytes).digest('hex')
  // Adapters and models are known by the hash of exactly these bytes.
  const root = Buffer.from(files[0].piecesRoot, 'hex')
  // Bencoded by hand, with the keys in byte order, because a single different byte would give
  // another hash. The three e's after the root close the file's facts, its name and the file tree.
  // The root itself is taken from the helper's answer.
  const file = ['d9:file treed10:model.ggufd0:d6:lengthi100000e11:pieces root32:', root, 'eee12:meta versioni2e']
  const info = Buffer.concat([...file, '4:name10:model.gguf12:piece lengthi16384ee'].map((part) => Buffer.from(part)))
  expect(btmh).toBe(createHash('sha256').update(info).digest('hex'))
  // Seven blocks are filled up to eight leaves, and those lie three levels below the root.
  expect(files).toMatchObject([{ path: model, sha256, merkleProofDepth: 3, merkleProofVerified: true }])

  const inspected = await startHelper(['inspect-torrent', torrentPath, '--json']).ended
  const [{ piecesRoot }] = files
  expect(inspected.records).toEqual([
    {
      ok: true,
      name: 'model.gguf',
      edition: 'v2',
      pieceLength: 16_384,
      totalBytes: 100_000,
      hasPieceLayers: true,
      btih: '',
      btmh,
      files: [{ path: 'model.gguf', bytes: 100_000, piecesRoot }],
    },
  ])

  // A download that has ended just before its file got its name needs nobody.
  const out = join(folder, 'again.bin')
  await writeFile(`${out}.part`, bytes)
  expect(await startHelper(['fetch', '--torrent-file', torrentPath, '--out', out, '--final']).ended).toMatchObject({
    code: 0,
    records: [{ phase: 'downloaded', verifiedBytes: 100_000 }],
  })
})

test.each([
  [['search', 'qwen', '--json'], "The Driftmark catalogue can't be reached by this version."],
  [['submit', '--repo', 'org/model', 'x', '--json'], "The Driftmark catalogue can't be reached by this version."],
  [['inspect-torrent', '/dev/null', '--json'], 'not a bencoded dictionary'],
  [['fetch', '--out', 'x', '--magnet', 'magnet:?dn=x'], 'The magnet link names no torrent.'],
])('%j says in one sentence why there is no result', async (args, error) => {
  // Even with --json a failure leaves no record: the sentence comes on stderr, and the code is 1.
  expect(await startHelper(args, env).ended).toEqual({ code: 1, records: [], error })
})

test('a damaged file is noticed when somebody asks, and from then on not shared', async () => {
  // A fixed time can be set again after the file is overwritten.
  const time = new Date('2026-01-01')
  await utimes(model, time, time)
  const first = startHelper(['seed', '--control-stdin'], env)
  first.say(`ADD ${model}`)
  const added = await first.record(({ event }) => event === 'added')
  await first.quit()

  // Nobody can notice this without reading.
  await writeFile(model, randomBytes(bytes.length))
  // Size and time are now as they were, so the remembered hashes still seem to fit and ADD gives
  // the old btmh. Only VERIFY reads the bytes again.
  await utimes(model, time, time)
  const second = startHelper(['seed', '--control-stdin', '--paused'], env)
  second.say(`ADD ${model}`)
  expect(await second.record(({ event }) => event === 'added')).toMatchObject({ btmh: added.btmh, activeTorrents: 0 })
  second.say(`VERIFY ${added.btmh}`)
  // Records without torrents get one with an empty error, so that they are passed over instead of
  // failing here.
  const isDamaged = ({ torrents = [{ error: '' }] }) => torrents[0]!.error.includes('damaged')
  expect(await second.record(isDamaged)).toMatchObject({ activeTorrents: 0, torrents: [{ state: 'error' }] })
  await second.quit()

  // The damage is known beyond the run that found it: this one tells it after a plain ADD, without
  // VERIFY.
  const third = startHelper(['seed', '--control-stdin'], env)
  third.say(`ADD ${model}`)
  await third.record(isDamaged)
  // Whoever saves a file anew means it.
  await utimes(model, time, new Date('2026-01-02'))
  third.say(`ADD ${model}`)
  // The first ADD of this run ended in an error, so the only added record comes from the second.
  expect((await third.record(({ event }) => event === 'added')).btmh).not.toBe(added.btmh)
  await third.quit()
})

test('a file that is taken back at once is not shared', async () => {
  const other = join(folder, 'other.bin')
  await writeFile(other, bytes)
  const helper = startHelper(['seed', '--control-stdin'], env)
  // All three orders go out in one write, so that DETACH can arrive while the first file is still
  // being read. The first added record has to be that of the other file.
  helper.say(`ADD ${model}\nDETACH ${model}\nADD ${other}`)
  expect(await helper.record(({ event }) => event === 'added')).toMatchObject({ path: other, activeTorrents: 1 })
  await helper.quit()
})

test('a file is shared also when its hashes can not be kept for the next run', async () => {
  const home = join(folder, 'full')
  // HOME is a file here, so nothing can be stored below it. The helper warns on stderr and shares
  // all the same.
  await writeFile(home, '')
  const helper = startHelper(['seed', '--control-stdin'], { HOME: home })
  helper.say(`ADD ${model}`)
  await helper.record(({ activeTorrents }) => activeTorrents === 1)
  expect((await helper.quit()).error).toContain("can't be kept")
})

test('the helper ends with the program that started it', async () => {
  // The shell starts the helper in the background, prints its pid and then waits in read, so that
  // it is still there to be killed.
  const parent = spawn('sh', ['-c', '"$0" seed "$1" & echo $!; read x', ALONE, model], {
    env: { ...process.env, ...env },
  })
  const lines = createInterface(parent.stdout)[Symbol.asyncIterator]()
  const { value: pid } = await lines.next()
  // It has started.
  await lines.next()
  // Signal 0 reaches nobody: it only tells whether the process exists, and throws once it is gone.
  const look = () => process.kill(Number(pid), 0)
  expect(look()).toBe(true)
  // SIGKILL leaves the shell no chance to end its child, so the helper has to notice by itself.
  parent.kill('SIGKILL')
  await vi.waitFor(() => expect(look).toThrow(), { timeout: 10_000 })
})
