/*
 * Checks how the `fetch` command gets a file over HTTP and what it leaves on disk. The tests start
 * a host that serves bytes from memory and keeps a list of its requests, run the helper against
 * it, and compare exit code, error text, records and files. `fetchModel` does this in one go;
 * tests that send commands during a download, or need another address, start the helper
 * themselves. The temporary folder is shared, so a name that is used twice meets the file of the
 * run before.
 */
import { createHash, randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type FilesPeerOptions, startFilesPeer } from '#test/peers/files.ts'
import { startHelper } from './testing/helper.ts'

/**
 * Random content makes sure that a part that is missing, doubled or misplaced shows in the
 * comparison.
 */
const bytes = randomBytes(2_000_000)
const sha256 = createHash('sha256').update(bytes).digest('hex')
let folder: string

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'swarm-'))
})
afterAll(() => rm(folder, { recursive: true }))

/** Fetches `/model.bin` from a host of its own. */
async function fetchModel(
  name: string,
  options: { host?: Partial<FilesPeerOptions>; flags?: string[]; there?: Uint8Array; env?: NodeJS.ProcessEnv },
) {
  // A test's own `files` replace this map as a whole.
  const host = await startFilesPeer({ files: { '/model.bin': bytes }, ...options.host })
  const out = join(folder, name)
  // With `--final` the helper collects the file under `.part`, so earlier bytes have to lie there
  // to be found.
  const part = options.flags?.includes('--final') ? `${out}.part` : out
  if (options.there) await writeFile(part, options.there)
  // By default the host itself is the endpoint, so a token in `env` belongs to it. A test can name
  // another endpoint to part the two.
  const env = { HF_ENDPOINT: host.url, ...options.env }
  const helper = startHelper(['fetch', '--url', `${host.url}/model.bin`, '--out', out, ...(options.flags ?? [])], env)
  const { code, error, records } = await helper.ended
  await host.close()
  // A missing file becomes `undefined`, so that tests can expect it to be absent.
  const file = existsSync(out) ? await readFile(out) : undefined
  return { code, error, records, file, requests: host.requests, hasPart: existsSync(`${out}.part`) }
}

test('a download goes on where it was left, whatever happens to the connection', async () => {
  let count = 0
  const { code, file, requests, records } = await fetchModel('resumed.bin', {
    there: bytes.subarray(0, 500_000),
    flags: ['--expected-bytes', '2000000'],
    host: { mishap: () => [{ cutAfter: 700_000 }, { status: 503 }, undefined][count++] },
  })
  expect(code).toBe(0)
  expect(file?.equals(bytes)).toBe(true)
  // The end of what is here comes again, to compare it.
  const first = 500_000 - 65_536
  const begun = requests.map(({ start }) => start)
  // The first request starts at 500,000 - 65,536 = 434,464. Where the second starts depends on how
  // much arrived, so it is compared with itself; the third must start at the same place, since the
  // 503 brought no data. This also proves that there were exactly three requests.
  expect(begun).toEqual([first, begun[1], begun[1]])
  // Of what was on its way when the connection broke, some may be lost.
  expect(begun[1]).toBeGreaterThanOrEqual(first)
  expect(records.at(-1)).toMatchObject({ phase: 'downloaded', downloadedBytes: 2_000_000, source: 'huggingface' })
})

test('another file in its place is fetched from its beginning, but no error page', async () => {
  const there = randomBytes(500_000)
  expect((await fetchModel('replaced.bin', { there })).file?.equals(bytes)).toBe(true)
  // Both are shorter than the 500,000 bytes already here. A request from 434,464 still finds
  // something in a file of 490,000 bytes, but lies past the end of one of 100,000.
  for (const length of [490_000, 100_000]) {
    const shorter = bytes.subarray(0, length)
    const { file } = await fetchModel('shorter.bin', { there, host: { files: { '/model.bin': shorter } } })
    expect(file?.equals(shorter)).toBe(true)
  }
  // Here the host ignores the range and sends 13 bytes as the whole file. This looks like an error
  // page rather than a replacement, so what is here must survive.
  const page = { files: { '/model.bin': Buffer.from('Log in first.') }, mishap: () => ({ ignoresRange: true }) }
  const refused = await fetchModel('kept.bin', { there, host: page })
  expect(refused).toMatchObject({ code: 1, error: expect.stringContaining('less than what is already here') })
  expect(refused.file?.equals(there)).toBe(true)
})

// The address ends in a folder, for which the host answers with an HTML index. The run has to fail
// instead of saving that page.
test('the list of files in a folder is not taken for the file', async () => {
  const host = await startFilesPeer({ files: { '/models/': Buffer.from('<h1>Index of /models</h1>') } })
  const magnet = `magnet:?xt=urn:btih:${'0'.repeat(40)}&ws=${host.url}/models/`
  const helper = startHelper(['fetch', '--magnet', magnet, '--out', join(folder, 'listed.bin'), '--final'])
  expect(await helper.ended).toMatchObject({ code: 1, error: 'Nobody is there who has the file.' })
  await host.close()
})

test('a file that was replaced during a pause comes whole', async () => {
  // Kept in a variable because the entry is exchanged below while the host is running.
  const files = { '/model.bin': randomBytes(3_000_000) }
  const host = await startFilesPeer({ files })
  const out = join(folder, 'replaced-in-pause.bin')
  // The limit keeps the download from finishing before the pause arrives.
  const flags = ['--final', '--control-stdin', '--max-download-bps', '400000']
  const helper = startHelper(['fetch', '--url', `${host.url}/model.bin`, '--out', out, ...flags])
  await helper.record(({ downloadedBytes }) => downloadedBytes > 0)
  helper.say('PAUSE')
  // Only when the pause is confirmed may the file change; by then some bytes of the old one are
  // here. The new file is also shorter, 2,000,000 bytes instead of 3,000,000, so leftovers would
  // show.
  await helper.record(({ paused }) => paused)
  files['/model.bin'] = bytes
  helper.say('DL_LIMIT -1')
  helper.say('RESUME')
  expect(await helper.ended).toMatchObject({ code: 0, error: '' })
  await host.close()
  expect((await readFile(out)).equals(bytes)).toBe(true)
})

// The answer starts at byte 0 although a later part was asked for. Appending it to the 500,000
// bytes already here would spoil the file.
test('a server that knows no ranges gives the whole file again', async () => {
  const whole = await fetchModel('whole.bin', {
    there: bytes.subarray(0, 500_000),
    host: { mishap: () => ({ ignoresRange: true }) },
  })
  expect(whole.file?.equals(bytes)).toBe(true)
})

test('only the asked beginning of a file is fetched', async () => {
  // The end is inclusive: 99999 gives 100,000 bytes.
  const { file } = await fetchModel('head.bin', { flags: ['--http-range-end', '99999'] })
  expect(file?.equals(bytes.subarray(0, 100_000))).toBe(true)
})

test('a finished file comes under its name only when it is the right one', async () => {
  const good = await fetchModel('good.bin', { flags: ['--final', '--sha256', sha256] })
  expect(good).toMatchObject({ code: 0, hasPart: false })
  expect(good.file?.equals(bytes)).toBe(true)
  // The finished file is found under its name: no request is made, and a single record tells its
  // full size.
  const again = await fetchModel('good.bin', { flags: ['--final', '--sha256', sha256] })
  expect(again).toMatchObject({ code: 0, requests: [], records: [{ downloadedBytes: 2_000_000 }] })

  // After a mismatch the `.part` file must be gone too, or the next run would go on from the wrong
  // bytes.
  const wrong = await fetchModel('wrong.bin', { flags: ['--final', '--sha256', '0'.repeat(64)] })
  expect(wrong).toMatchObject({ code: 1, file: undefined, hasPart: false })
  expect(wrong.error).toBe(`SHA-256 mismatch for wrong.bin (expected ${'0'.repeat(64)}, got ${sha256}).`)

  // Random bytes under a `.gguf` name fail the check of the header. The single request shows that
  // this isn't tried again.
  const page = await fetchModel('page.gguf', { flags: ['--final'] })
  expect(page).toMatchObject({ code: 1, file: undefined, hasPart: false })
  expect(page.error).toContain('piece-0 header gate')
  expect(page.requests).toHaveLength(1)

  const longer = await fetchModel('longer.bin', { flags: ['--expected-bytes', '5'] })
  expect(longer).toMatchObject({ error: 'longer.bin has 2000000 bytes, expected 5.', file: undefined })
})

test('the saved token goes to the host that gave it out, and nowhere else', async () => {
  const env = { HF_TOKEN: 'hf_secret' }
  const host = { token: 'hf_secret' }
  expect(await fetchModel('gated.bin', { env, host })).toMatchObject({ code: 0 })

  // The token now belongs to another origin than the host that is asked, so it must stay out of
  // the request, even though this host refuses without it.
  const mirror = await fetchModel('mirror.bin', { env: { ...env, HF_ENDPOINT: 'https://huggingface.co' }, host })
  expect(mirror.requests[0]!.headers.authorization).toBeUndefined()
  expect(mirror).toMatchObject({ code: 1, error: expect.stringContaining('Access denied by 127.0.0.1') })

  const elsewhere = await startFilesPeer({ files: { '/model.bin': bytes } })
  // The same machine under another name, so the redirect changes the host name and not just the
  // port.
  const location = `${elsewhere.url.replace('127.0.0.1', 'localhost')}/model.bin`
  const redirected = await fetchModel('redirected.bin', {
    env,
    host: { mishap: () => ({ status: 302, headers: { location } }) },
  })
  expect(redirected.code).toBe(0)
  expect(elsewhere.requests[0]!.headers.authorization).toBeUndefined()

  // A mirror may want a login of its own.
  const url = `${elsewhere.url.replace('//', '//ada:s%20cret@')}/model.bin`
  const named = startHelper(['fetch', '--url', url, '--out', join(folder, 'named.bin'), '--final'])
  expect((await named.ended).code).toBe(0)
  // The redirect above made the first request here, so this is the second. The login's `%20` has
  // to be decoded to a space before it is encoded for the header.
  expect(elsewhere.requests[1]!.headers.authorization).toBe(`Basic ${btoa('ada:s cret')}`)
  await elsewhere.close()
})

test('a download can be slowed down, paused and ended', async () => {
  const host = await startFilesPeer({ files: { '/model.bin': bytes } })
  const out = join(folder, 'slow.bin')
  const flags = ['--final', '--control-stdin', '--max-download-bps', '400000']
  const slow = startHelper(['fetch', '--url', `${host.url}/model.bin`, '--out', out, ...flags])
  await slow.record(({ downloadedBytes }) => downloadedBytes > 0)
  slow.say('PAUSE')
  const { downloadedBytes } = await slow.record(({ paused }) => paused)
  expect(downloadedBytes).toBeLessThan(bytes.length)
  const seen = slow.records.length
  // Waits for a later record that still says paused. An unchanged count then shows that nothing
  // more came in meanwhile.
  await slow.record(({ paused }) => paused, seen + 1)
  expect(slow.records.at(-1).downloadedBytes).toBe(downloadedBytes)
  slow.say('RESUME')
  await slow.record((record) => record.downloadedBytes > downloadedBytes)
  slow.say('PAUSE')
  await slow.record(({ paused }) => paused, slow.records.length)
  // Ending a paused download is no success: the code is 1, and nothing lies under the final name.
  expect((await slow.quit()).code).toBe(1)
  expect(existsSync(out)).toBe(false)

  const next = startHelper(['fetch', '--url', `${host.url}/model.bin`, '--out', out, ...flags])
  next.say('DL_LIMIT -1')
  expect((await next.ended).code).toBe(0)
  expect((await readFile(out)).equals(bytes)).toBe(true)
  // The new run goes on from what the first one left. The count from the first pause is a lower
  // bound, since more came after it, and up to 65,536 bytes are fetched again for comparison.
  expect(host.requests.at(-1)!.start).toBeGreaterThanOrEqual(downloadedBytes - 65_536)
  await host.close()
})
