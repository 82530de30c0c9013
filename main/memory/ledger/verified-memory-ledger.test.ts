/*
 * Drives the ledger through its public methods on a real file, and looks at both the answers and
 * the text on disk. `makeLedger` gives a test a folder of its own, and an `open` that makes
 * further ledgers over the same file; these share nothing in memory and so must read and verify
 * it. The tests go from revising, refusing and forgetting to damaged files, sealing, accounts and
 * search.
 */
import { mkdirSync, readFileSync, rmdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { VerifiedMemoryLedger } from './verified-memory-ledger.ts'

async function makeLedger(key?: Uint8Array) {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-ledger-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const logPath = path.join(folder, 'memory', 'events.jsonl')
  const open = (otherKey = key) => new VerifiedMemoryLedger({ logPath, key: () => otherKey })
  const lines = () => readFileSync(logPath, 'utf8').trimEnd().split('\n')
  return { folder, logPath, open, lines, ledger: open() }
}

const projectRoot = '/one'
const port = { key: 'dev port', projectRoot }

test('a fact is revised until it is settled', async () => {
  const { ledger, logPath } = await makeLedger()
  expect(await ledger.listActiveFacts()).toEqual({ ok: true, facts: [] })
  expect(await ledger.remember({ ...port, value: ' 3000 ' })).toMatchObject({ version: 1, conflict: false })
  expect([path.dirname(logPath), logPath].map((file) => statSync(file).mode & 0o777)).toEqual([0o700, 0o600])

  expect(await ledger.remember({ ...port, value: '4000' })).toMatchObject({ version: 2, conflict: true })
  // A plain revision doesn't settle the conflict, so both earlier values are still listed until
  // `resolve` clears them below.
  await ledger.revise({ ...port, value: '5000' })
  expect(await ledger.buildActiveMemorySection({ projectRoot })).toBe(`# Active Verified Memory Facts
- [project] dev_port (v3): 5000 [CONFLICT with prior: 3000 | 4000 — call memory_revise(reason="resolve") once confirmed]`)
  await ledger.revise({ ...port, value: '5000', reason: 'resolve' })
  const settled = { key: 'dev_port', version: 4, conflict: false, priorValues: [] }
  expect(await ledger.listActiveFacts({ projectRoot })).toMatchObject({ facts: [settled] })
})

test('what must not be kept is refused, and what is long is cut', async () => {
  const { ledger, open } = await makeLedger(Buffer.alloc(32, 1))
  for (const key of ['a/b', '..', ' ']) {
    expect(await ledger.remember({ key, value: 'x' })).toMatchObject({ error: 'Memory key and value are required.' })
  }
  for (const [value, kind] of [
    [`ghp_${'a'.repeat(30)}`, 'GitHub token'],
    ['vx_loc1:looks:like:it', 'sealed text'],
  ] as const) {
    const refused = await ledger.remember({ key: 'login', value })
    expect(refused).toMatchObject({ ok: false, error: expect.stringContaining(`(${kind})`) })
  }

  // The last sign that fits is half of a smiley.
  const value = `${'x'.repeat(1023)}😀`
  await ledger.remember({ key: 'k'.repeat(200), value })
  expect(await ledger.remember({ key: 'k'.repeat(200), value })).toMatchObject({ version: 2, conflict: false })
  // A new ledger reads this from disk. Half a smiley would not survive UTF-8, so the hash would no
  // longer fit and the search would fail.
  expect(await open().search('')).toMatchObject({ matches: [{ key: 'k'.repeat(96) }] })
})

test('forgetting leaves nothing behind, but for those in other folders', async () => {
  const { folder, ledger, lines } = await makeLedger()
  const [one, two, link] = ['one', 'two', 'link'].map((name) => path.join(folder, name))
  mkdirSync(one!)
  symlinkSync(one!, link!)
  await ledger.remember({ key: 'plan', value: 'first plan', projectRoot: one })
  await ledger.remember({ key: 'plan', value: 'other plan', projectRoot: two })
  await ledger.remember({ key: 'rule', value: 'common rule' })
  // Facts bear the folder's real name, so forgetting by way of the link reaches what was
  // remembered in `one`.
  expect(await ledger.forget({ key: 'plan', projectRoot: link })).toMatchObject({ ok: true, version: 2 })
  // `rule` names no folder, so forgetting it from `one` takes it away in `two` as well.
  await ledger.forget({ key: 'rule', projectRoot: one })

  expect(lines().join()).not.toMatch(/first plan|common rule/)
  expect(await ledger.listActiveFacts({ projectRoot: one })).toMatchObject({ facts: [] })
  expect(await ledger.listActiveFacts({ projectRoot: two })).toMatchObject({ facts: [{ value: 'other plan' }] })
  expect(await ledger.remember({ key: 'plan', value: 'new', projectRoot: one })).toMatchObject({ version: 1 })
})

test('whoever remembers something elsewhere is not looked for: their drive may sleep', async () => {
  const { folder, ledger } = await makeLedger()
  const [elsewhere, here] = ['elsewhere', 'here'].map((name) => path.join(folder, name))
  mkdirSync(elsewhere!)
  mkdirSync(here!)
  // The folder's real name is taken here, while it still exists; later it is compared as plain
  // text.
  await ledger.remember({ key: 'plan', value: 'other plan', projectRoot: elsewhere })
  rmdirSync(elsewhere!)
  symlinkSync(here!, elsewhere!) // whoever looked there would take it for this folder
  expect(await ledger.listActiveFacts({ projectRoot: here })).toMatchObject({ facts: [] })
})

test('a changed line closes the ledger, and it stays as it is', async () => {
  const { ledger, lines, logPath } = await makeLedger()
  await ledger.remember({ key: 'a', value: 'right' })
  await ledger.remember({ key: 'b', value: 'right' })
  const [first = '', second = ''] = lines()
  // In turn: a value changed under its old hash, a first line taken away so that seq 2 stands in
  // place 1, a text that isn't JSON, and JSON that is no object. The blank line in the third isn't
  // counted, so the error still says 2.
  for (const [text, error] of [
    [`${first}\n${second.replace('right', 'wrong')}`, 'Hash-chain verification failed at seq 2; failing closed.'],
    [second, 'Hash-chain verification failed at seq 1; failing closed.'],
    [`${first}\n\n${second.slice(9)}`, 'Corrupted JSON at memory ledger line 2; failing closed.'],
    [`${first}\nnull`, 'Invalid entry object at memory ledger line 2; failing closed.'],
  ] as const) {
    writeFileSync(logPath, text)
    const writes = [ledger.remember({ key: 'c', value: 'x' }), ledger.forget({ key: 'a' }), ledger.search('a')]
    for (const answer of await Promise.all(writes)) expect(answer).toMatchObject({ ok: false, error })
    expect(readFileSync(logPath, 'utf8')).toBe(text)
  }
})

test('with a key everything is sealed, also what was written before', async () => {
  const { ledger, open, lines } = await makeLedger()
  const place = { scope: 'session', sessionId: 'ses_one' } as const
  await ledger.remember({ ...place, key: 'name', value: 'Größe' })
  const sealed = open(Buffer.alloc(32, 1))
  // One write with the key seals the earlier plain event too, because `write` puts out the whole
  // ledger.
  await sealed.remember({ ...port, value: 'port 3000' })
  // Texts that no sealed one can hold by chance.
  expect(lines().join()).not.toMatch(/Größe|"ses_one"|dev.port|port 3000|"\/one"/)
  // `dev_port` scores 4 for `port`, 3 in the key and 1 in the whole text. The other fact has
  // `größe` just in its value and scores 1.
  expect(await sealed.search('größe port')).toMatchObject({ matches: [{ key: 'dev_port' }, { value: 'Größe' }] })
  expect(await open().search('')).toMatchObject({
    error: 'Decryption failed at memory ledger seq 1: Encrypted memory ledger requires localEncryptionKey',
  })
})

test('each account knows its own facts and those of nobody', async () => {
  const { lines, logPath } = await makeLedger()
  let whoIsHere: string | undefined
  // The account is asked for as the calls come, so changing the variable switches the person
  // without a new ledger.
  const own = new VerifiedMemoryLedger({ logPath, key: () => Buffer.alloc(32, 1), whoIsHere: () => whoIsHere })
  const known = async () => {
    const found = await own.listActiveFacts()
    return found.ok && found.facts.map(({ key, value }) => `${key}: ${value}`)
  }
  await own.remember({ key: 'port', value: '3000' })
  await own.remember({ key: 'drink', value: 'tea' })
  whoIsHere = 'ada'
  await own.remember({ key: 'pay', value: 'much' })
  await own.remember({ key: 'port', value: '4000' })
  // `drink` belonged to nobody, so it is gone for bob as well, while ada's own `port` leaves the
  // common 3000 as it was.
  await own.forget({ key: 'drink' })
  expect(await known()).toEqual(['pay: much', 'port: 4000'])

  whoIsHere = 'bob'
  expect(await known()).toEqual(['port: 3000'])
  expect(await own.remember({ key: 'pay', value: 'little' })).toMatchObject({ version: 1, conflict: false })
  await own.forget({ key: 'pay' })
  whoIsHere = 'ada'
  expect(await known()).toEqual(['pay: much', 'port: 4000'])
  expect(lines().join()).not.toMatch(/"ada"|"bob"/)
})

test('a ledger of another installation verifies', async () => {
  const { ledger, logPath } = await makeLedger()
  mkdirSync(path.dirname(logPath))
  const hash = 'f69f110187d7da2903ff385642fe5b12a5b2232e906363a918e733fc47659e96'
  // The quote, the backslash, control characters and signs beyond ASCII must go into the hash just
  // as `JSON.stringify` writes them, or it differs. The order of the fields in the line doesn't
  // matter, as `entryHash` puts them in its own.
  const line = { hash, recordedAt: '2026-01-02T03:04:05.678Z', version: 1, value: 'Ä "\\" \n\u0001\u007f 😀', key: 'ü' }
  const prevHash = '0'.repeat(64)
  writeFileSync(logPath, `${JSON.stringify({ ...line, scope: 'user', op: 'remember', prevHash, seq: 1 })}\r\n`)
  expect(await ledger.search('')).toMatchObject({ ok: true, matches: [{ value: line.value }] })
})

test('the best facts come first', async () => {
  const { ledger } = await makeLedger()
  for (const [key, value] of [
    ['build', 'npm run build'],
    ['tests', 'after the build'],
    ['editor', 'none'],
  ] as const) {
    await ledger.remember({ key, value })
  }
  const keysOf = async (query: string, limit?: number) => {
    const found = await ledger.search(query, { limit })
    return found.ok && found.matches.map(({ key }) => key)
  }
  // `i` is dropped as too short. `build` scores 4, 3 for its key and 1 for the whole text, `tests`
  // scores 1 for its value, and `editor` scores 0 and is left out.
  expect(await keysOf('How do I BUILD?')).toEqual(['build', 'tests'])
  // No word here is longer than one letter, so the facts come in the order of their keys, up to
  // the limit.
  expect(await keysOf('a b', 2)).toEqual(['build', 'editor'])
  await ledger.remember({ key: '端口', value: '3000' })
  // The question has no spaces, so `wordsIn` must cut it up before `端口` can be found by it.
  expect(await keysOf('我们的开发服务器用哪个端口？')).toEqual(['端口'])
})
