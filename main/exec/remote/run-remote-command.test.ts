import { afterEach, expect, test, vi } from 'vitest'
import type { ExecPoll } from './remote-host-client.ts'
import { runRemoteCommand } from './run-remote-command.ts'

afterEach(() => void vi.useRealTimers())

const running = { status: 'running', exitCode: undefined, stdout: '', stderr: '', cursor: 0, stderrCursor: 0 } as const
const ended = (end: Partial<ExecPoll>): ExecPoll => ({ ...running, hasMore: false, eof: true, ...end })
const atWork: ExecPoll = { ...running, hasMore: false, eof: false }

test('a command that has ended while this computer slept tells what it did', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const execKill = vi.fn(async () => true)
  const answers = [atWork, ended({ status: 'completed', exitCode: 0, stdout: 'built\n' })]
  const host = {
    isClosed: false,
    execStart: async () => 'handle',
    execKill,
    async execPoll() {
      vi.setSystemTime(Date.now() + 8 * 60 * 60 * 1000)
      return answers.shift()!
    },
  }
  expect(await runRemoteCommand(host, 'make')).toMatchObject({ exitCode: 0, stdout: 'built\n', timedOut: false })
  expect(execKill).not.toHaveBeenCalled()
})

test('a command is stopped as soon as its computer can be reached again', async () => {
  const stop = new AbortController()
  const execKill = vi.fn(async () => true).mockRejectedValueOnce(new Error('Nobody answers.'))
  const host = {
    isClosed: false,
    execStart: async () => 'handle',
    execKill,
    async execPoll() {
      stop.abort()
      return execKill.mock.calls.length > 1 ? ended({ status: 'killed' }) : atWork
    },
  }
  expect(await runRemoteCommand(host, 'deploy', { signal: stop.signal })).toMatchObject({ exitCode: 137 })
  expect(execKill).toHaveBeenCalledTimes(2)
})
