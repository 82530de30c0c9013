/*
 * Runs the log against real files in a temporary folder: line format, the change to a new file,
 * the entries kept in memory and the way in from Effect. The file cases share that folder, and the
 * one about failing writes builds on `desktop.log` being a file, which the case before it leaves
 * there.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Effect } from 'effect'
import { afterAll, expect, test } from 'vitest'
import { DesktopLogger } from './logger.ts'
import { makeDesktopLoggerLayer } from './logger-layer.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-log-'))
afterAll(() => rmSync(folder, { recursive: true }))

test('writes one short line for each entry, without secrets', () => {
  // `new` doesn't exist yet, so the log has to make the folder itself.
  const file = path.join(folder, 'new', 'desktop.log')
  const logger = new DesktopLogger(file)
  logger.warn('boot', `first\r\nsecond authorization: Bearer abcdefgh12345678`)
  logger.info('boot', 'x'.repeat(1000))
  const [first = '', second = ''] = readFileSync(file, 'utf8').split('\n')
  expect(first).toMatch(/^\d{4}-\d\d-\d\dT\S+Z \[WARN\] \[boot\] first second authorization: \[REDACTED\]$/)
  // With the scope directly in front, this holds only when exactly 600 of the 1000 characters are
  // kept.
  expect(second.endsWith(`[boot] ${'x'.repeat(600)}`)).toBe(true)
})

test('a full file becomes the older one', () => {
  const file = path.join(folder, 'desktop.log')
  writeFileSync(`${file}.1`, 'oldest')
  // Exactly the limit of 2 MiB already counts as full, so the next entry moves this file over the
  // `oldest` one.
  writeFileSync(file, Buffer.alloc(2 * 1024 * 1024, 'a'))
  new DesktopLogger(file).info('boot', 'next')
  expect(readFileSync(`${file}.1`, 'utf8')).toMatch(/^a+$/)
  expect(readFileSync(file, 'utf8')).toMatch(/next\n$/)
})

test('a log that can not be written still has its last 200 entries', () => {
  const logger = new DesktopLogger(path.join(folder, 'desktop.log', 'no-folder.log'))
  // One entry more than is kept: `1` drops out, and `2` to `201` remain.
  for (let count = 1; count <= 201; count++) logger.info('boot', String(count))
  expect(logger.getRecentEntries().map((entry) => entry.message)).toEqual(
    Array.from({ length: 200 }, (_, index) => String(index + 2)),
  )
})

test('takes what services log', async () => {
  const logger = new DesktopLogger(':memory:')
  const service = Effect.gen(function* () {
    yield* Effect.log('a', { n: 1 })
    yield* Effect.logWarning('careful')
    // The failure is caught as a cause, so the run still succeeds. Its stack comes on further
    // lines, which the log joins with spaces; hence the space after `lost` in the expected
    // pattern.
    yield* Effect.fail(new Error('lost')).pipe(Effect.catchCause((cause) => Effect.logError('stopped', cause)))
  })
  await Effect.runPromise(service.pipe(Effect.provide(makeDesktopLoggerLayer(logger))))
  expect(logger.getRecentEntries()).toMatchObject([
    { level: 'info', message: 'a {"n":1}' },
    { level: 'warn', message: 'careful' },
    { level: 'error', message: expect.stringMatching(/^stopped Error: lost /) },
  ])
})
