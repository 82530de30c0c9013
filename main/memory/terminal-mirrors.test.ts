/*
 * Writes, rewrites and removes the file of one shell in a temporary folder, and checks its path,
 * its head and where its output is cut.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import type { BackgroundJobDetail } from '#shared/contracts/agent-work.ts'
import { terminalMirrors } from './terminal-mirrors.ts'

const root = mkdtempSync(path.join(tmpdir(), 'vantrel-terminals-'))
afterAll(() => rmSync(root, { recursive: true }))

test('the end of what a shell printed stands in a file, below what the shell is', async () => {
  const shell = {
    id: 'job_1',
    shellId: 'sh_1',
    sessionId: 'ses/1',
    status: 'running',
    title: '',
    command: 'npm run "dev"',
    cwd: '/work',
    pid: 12,
    exitCode: null,
    startedAtMs: 0,
    output: `first\n${'x'.repeat(31_995)}\nlast\n`,
  } as BackgroundJobDetail
  await terminalMirrors.write(shell, root)
  const file = path.join(root, 'ses_1', 'terminals', 'sh_1.txt')
  // The separator takes the quote that closes the last fact, so `started_at` is expected without
  // it.
  const [head, output] = readFileSync(file, 'utf8').split('"\n---\n')
  expect(head?.split('\n')).toEqual([
    '---',
    'shell_id: "sh_1"',
    'pid: 12',
    'cwd: "/work"',
    'active: true',
    'last_command: "npm run \\"dev\\""',
    'last_exit_code: null',
    'started_at: "1970-01-01T00:00:00.000Z',
  ])
  // The output has 6 + 31,995 + 6 characters, 7 more than the 32,000 that are kept: `first`, its
  // line break and one x are gone.
  expect(output).toMatch(/^x+\nlast\n$/)

  await terminalMirrors.write({ ...shell, output: '' }, root)
  expect(readFileSync(file, 'utf8')).toMatch(/"\n---\n$/)
  await terminalMirrors.remove(shell, root)
  expect(existsSync(file)).toBe(false)
})
