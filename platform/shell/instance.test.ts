import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { claimInstance, type InstanceClaim, type StartArguments } from './instance.ts'

let folder: string
let first: InstanceClaim | null
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vantrel-instance-'))
})
afterEach(() => {
  if (first?.first) first.release()
  first = null
  rmSync(folder, { recursive: true })
})

const second = { argv: ['node', 'main.ts', 'vantrel://open/1'], cwd: '/projects' }

test.each([
  ['in the folder itself', ''],
  ['below a path that is too long for a socket', 'long-name'.repeat(12)],
])('a second start hands over its arguments %s', async (_, name) => {
  const received: StartArguments[] = []
  const place = join(folder, name)
  first = claimInstance(place, { argv: [], cwd: '/' }, (other) => received.push(other))
  const late = claimInstance(place, second, () => {})
  expect(first.first).toBe(true)
  expect(late.first || (await late.handedOver)).toBe(true)
  expect(received).toEqual([second])
})

test('a killed process and a damaged file leave the lock free', async () => {
  writeFileSync(join(folder, 'instance.lock'), 'no database '.repeat(50))
  const module = new URL('./instance.ts', import.meta.url).href
  const script = `
    const { claimInstance } = await import('${module}')
    const { first } = claimInstance(process.argv[1], { argv: [], cwd: '' }, () => {})
    gc()
    console.log(first)
    setInterval(() => {}, 1000)`
  const other = spawn(process.execPath, ['--expose-gc', '--input-type=module', '-e', script, folder])
  const [answer] = await once(other.stdout, 'data')
  expect(String(answer)).toBe('true\n')

  const late = claimInstance(folder, second, () => {})
  expect(late.first || (await late.handedOver)).toBe(true)

  other.kill('SIGKILL')
  await once(other, 'exit')
  first = claimInstance(folder, second, () => {})
  expect(first.first).toBe(true)
})
