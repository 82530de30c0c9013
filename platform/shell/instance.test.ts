/*
 * Checks that one process at a time holds a folder through `claimInstance`, and that a later start
 * gets null while its arguments reach the holder. The tests use real temporary folders and, for a
 * killed program, a real child process. A claim that outlives its test is kept in `first`, which
 * is released before the folder is removed.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { claimInstance, type InstanceClaim, type StartArguments } from './instance.ts'

let folder: string
let first: InstanceClaim | null
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vantrel-instance-'))
})
afterEach(() => {
  first?.release()
  first = null
  rmSync(folder, { recursive: true })
})

const second = { argv: ['node', 'main.ts', 'vantrel://open/1'], cwd: '/projects', screen: { DISPLAY: ':9' } }

// Twelve times nine letters make 108 characters, which alone fills the space that Linux has for a
// socket's address.
test.each([
  ['in the folder itself', ''],
  ['below a path that is too long for a socket', 'long-name'.repeat(12)],
])('a second start hands over its arguments %s', async (_, name) => {
  const received: StartArguments[] = []
  const place = join(folder, name)
  first = await claimInstance(place, { argv: [], cwd: '/' }, (other) => received.push(other))
  expect(await claimInstance(place, second, () => {})).toBe(null)
  expect(received).toEqual([second])
})

test('a program ends also when the system has tidied up the folder of its socket', async () => {
  const place = join(folder, 'long-name'.repeat(12))
  const claim = await claimInstance(place, { argv: [], cwd: '/' }, () => {})
  // Reading throws until the address file is there, so `waitFor` tries again. The file names the
  // socket, whose folder lies elsewhere and is removed here while the claim is still held.
  await vi.waitFor(() => rmSync(dirname(readFileSync(join(place, 'instance.address'), 'utf8')), { recursive: true }))
  expect(() => claim!.release()).not.toThrow()
})

test('a start while the program is about to end waits, and is the next one', async () => {
  const received: StartArguments[] = []
  const leaving = await claimInstance(folder, { argv: [], cwd: '/' }, (other) => received.push(other))
  // The claim is still held but no longer takes arguments, so the next start can neither hand over
  // nor win yet.
  leaving!.stopListening()
  const next = claimInstance(folder, second, () => {})
  // Gives the second start time to meet the held claim before it is released.
  await sleep(100)
  leaving!.release()
  first = await next
  expect(first).not.toBe(null)
  expect(received).toEqual([])
})

test('a folder that can not be written is named, with what helps', async () => {
  const file = join(folder, 'file')
  writeFileSync(file, '')
  await expect(claimInstance(file, second, () => {})).rejects.toThrow(/can't keep its data in .*file .*may write there/)
})

test('a killed process and a damaged file leave the lock free', async () => {
  writeFileSync(join(folder, 'instance.lock'), 'no database '.repeat(50))
  const module = new URL('./instance.ts', import.meta.url).href
  // `gc()` runs while the claim is held, so a lock that lived only as long as some unreferenced
  // object would be lost here. The interval keeps the process alive until it is killed.
  const script = `
    const { claimInstance } = await import('${module}')
    const claim = await claimInstance(process.argv[1], { argv: [], cwd: '' }, () => {})
    gc()
    console.log(claim !== null)
    setInterval(() => {}, 1000)`
  const other = spawn(process.execPath, ['--expose-gc', '--input-type=module', '-e', script, folder])
  const [answer] = await once(other.stdout, 'data')
  expect(String(answer)).toBe('true\n')

  expect(await claimInstance(folder, second, () => {})).toBe(null)

  // SIGKILL leaves the process no chance to release anything. Its exit is awaited, since until
  // then it may still hold the lock.
  other.kill('SIGKILL')
  await once(other, 'exit')
  first = await claimInstance(folder, second, () => {})
  expect(first).not.toBe(null)
})
