/*
 * Runs real background shells in a test host whose model gives scripted answers, and checks the
 * job records, the updates that pages hear and the replies to a stop. Listeners are set up before
 * the action that triggers them, so that no event is missed. Each test assigns the shared host,
 * which is closed after it.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import type { BackgroundJobDetail } from '#shared/contracts/agent-work.ts'
import { heard, startTestHost } from '../engine-host.fixture.ts'
import { revertLastTurn } from '../operations/shown-session.ts'
import { setConversation } from '../selection.ts'
import { getJobDetail, hydrateJobsForConversation, stopJob } from './job-operations.ts'

let host: Awaited<ReturnType<typeof startTestHost>>
afterEach(() => host.close())

const { runPromise } = Effect
const shell = (command: string) => ({ call: 'shell', input: { command, background: true } })

test('a shell in the background is followed to its end, and remembered', async () => {
  const print = `printf '\\033[32m'; head -c 70000 /dev/zero | tr '\\0' x; echo; echo ready; echo`
  // The shell waits for a file, which lets the test decide when it prints and when it ends.
  const wait = (file: string) => `until [ -e ${file} ]; do sleep 0.1; done`
  const command = `${wait('go')}; echo up; ${wait('end')}; ${print}; exit 2`
  host = await startTestHost({ answers: [[shell(command)], ['It runs.'], ['It failed.']] })
  const begun = heard(host.ctx, 'job_update')
  // Two ends: the turn that starts the shell, and the one that the shell's end sets off.
  const wokenUp = heard(host.ctx, 'ended', 2)
  await host.ask('Serve', { conversationId: 'one' })
  expect((await begun).job).toMatchObject({ status: 'running', title: command, cwd: host.folder, exitCode: null })
  const told = heard(host.ctx, 'job_update')
  await writeFile(join(host.folder, 'go'), '')
  expect((await told).job).toMatchObject({ status: 'running', outputPreview: 'up' })
  await writeFile(join(host.folder, 'end'), '')
  await wokenUp

  const { id } = (await begun).job
  const ended = { id, status: 'failed', exitCode: 2, outputPreview: 'ready', conversationId: 'one' }
  // Polled, because the output is read in the background after the job's end is known.
  await expect.poll(() => host.ctx.jobs.get(id)).toMatchObject(ended)
  // After the restart the list has to come from what the engine remembers.
  await host.restart()
  setConversation(host.ctx, 'one')
  const listed = heard(host.ctx, 'jobs_sync')
  expect(await runPromise(hydrateJobsForConversation(host.ctx))).toMatchObject([ended])
  expect(await listed).toMatchObject({ conversationId: 'one' }) // windows with another chat keep their list
  const detail = (await runPromise(getJobDetail(host.ctx, id)))!
  // 3 bytes for “up” and its newline, 5 for the colour code, 70,000 x, a newline, 6 for “ready”
  // and its newline, and a last newline make 70,016.
  expect(detail).toMatchObject({ outputTruncated: true, outputBytes: 70_016 })
  // The kept 65,536 bytes begin after “up” and the colour code, so the output starts with x.
  expect(detail.output).toMatch(/^x{60000,}\nready\n\n$/)
})

test('a person stops a shell; agents can still read what it printed', async () => {
  const mirrored: BackgroundJobDetail[] = []
  const terminals = { write: async (job: BackgroundJobDetail) => void mirrored.push(job), remove: async () => {} }
  host = await startTestHost({ answers: [[shell('echo up; sleep 60')], ['It runs.']], host: { terminals } })
  const begun = heard(host.ctx, 'command')
  await host.ask('Serve', { conversationId: 'one' })
  expect((await begun).output).toBe('Started in the background. The chat info shows and stops it, under “Active Work”.')
  expect((await host.model.request(2)).body.messages.at(-1).content).toMatch(/To end it: kill -- -\d+\nOutput is/)
  const [id] = host.ctx.jobs.keys()
  const stillRuns = 'Something still runs in the background. Stop it to revert.'
  // Has to be tried before the stop, while the shell still runs.
  expect(await runPromise(revertLastTurn(host.ctx))).toEqual({ ok: false, error: stillRuns })
  expect(await runPromise(stopJob(host.ctx, id!))).toEqual({ ok: true })
  // The stop returns before the job's end has been recorded, hence the poll.
  await expect.poll(() => mirrored.at(-1)).toMatchObject({ status: 'stopped', output: 'up\n' })
  // A blank ID is refused before the engine is asked.
  expect(await runPromise(stopJob(host.ctx, ' '))).toEqual({ ok: false, error: 'Background job ID is required.' })
  expect(await runPromise(stopJob(host.ctx, 'sh_none'))).toMatchObject({ ok: false })
})
