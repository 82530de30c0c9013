/*
 * Types `/tbench` commands into a test runtime and follows practice from the loading of a
 * container to its removal, also when a person leaves, a command fails, a build is interrupted or
 * the program closes. `startPractice` installs the container service's programs, adds one task to
 * the project and returns `type`, which submits a text and collects what the page hears until the
 * turn ends. The service's own lists then show what is left.
 */
import { writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { installContainers } from '#test/peers/containers.ts'
import { personLeaves } from '../base/person.ts'
import { addFiles, answerTask } from '../bench/tbench/tbench.fixture.ts'
import { dispatchIdeInvoke } from './invokes/dispatch-ide-invoke.ts'
import { startTestRuntime } from './runtime.fixture.ts'

async function startPractice(answers: Parameters<typeof startTestRuntime>[0]) {
  const started = await startTestRuntime(answers)
  const { page, runtime, say } = started
  const home = runtime.activeCwd
  const service = installContainers(home)
  // Stands in front, so that the service's `docker` is found before one installed on the machine.
  vi.stubEnv('PATH', `${service.programs}:${process.env.PATH}`)
  // Should an installed `docker` run after all, it is pointed here and not at the machine's own
  // daemon.
  vi.stubEnv('DOCKER_HOST', 'tcp://127.0.0.1:9')
  await addFiles(home, answerTask('.vantrel/tbench/tasks/fix-answer'))
  /** Gives what the page is told until the turn has ended. */
  async function type(text: string, conversationId = 'c1') {
    // Noted before the text is submitted. With 12 events told so far, `news` starts at index 12;
    // otherwise the `ended` of an earlier turn would finish the wait at once.
    const from = page.told.length
    say({ method: 'submit', id: 'x', conversationId, text })
    const news = () => page.told.slice(from) as { kind?: string; text?: string; ending?: string; command?: string }[]
    await vi.waitFor(() => expect(news().map(({ kind }) => kind)).toContain('ended'))
    return news()
  }
  return { ...started, service, home, type }
}

const repliesOf = (news: readonly { kind?: string; text?: string }[]) =>
  news.flatMap(({ kind, text }) => (kind === 'reply' ? [text] : [])).join('')

test('the agent practises in a container and is graded, until the person stops it', async () => {
  // The answers are used up in order: two for the practice, two for `Where are you?`, and `Back.`
  // for the turn in `c2`.
  const { home, model, runtime, say, service, type } = await startPractice({
    answers: [
      [{ call: 'shell', input: { command: 'echo done > answer.txt' } }],
      ['Solved.'],
      [{ call: 'shell', input: { command: 'echo "at $PWD."' } }],
      ['Here.'],
      ['Back.'],
    ],
  })
  expect(await dispatchIdeInvoke(runtime, { method: 'tbenchListTasks' })).toMatchObject({
    ok: true,
    tbenchTasks: [{ slug: 'fix-answer' }],
  })
  const practised = await type('/tbench fix-answer')
  // Twelve characters are just the length of `[tbench 1/5]`, so the rest of the command line
  // doesn't matter. Further commands may stand among the four expected ones.
  const steps = practised.flatMap(({ command, kind }) => (kind === 'command' ? [command?.slice(0, 12)] : []))
  expect(steps).toEqual(expect.arrayContaining(['[tbench 1/5]', '[tbench 2/5]', '[tbench 3/5]', '[tbench 4/5]']))
  expect(repliesOf(practised)).toMatch(/Terminal-Bench Practice.*Solved\..*Verifier: \*\*PASS\*\* \(`reward = 1`\)/s)
  expect(practised.filter(({ kind }) => kind === 'ended')).toMatchObject([{ ending: 'finished' }])
  // The verdict doesn't remove the container: it stays until `/tbench stop`.
  expect(service.listContainers()).toHaveLength(1)

  expect(repliesOf(await type('/tbench stop'))).toContain('Stopped Terminal-Bench container')
  expect(service.listContainers()).toEqual([])
  const lastAsked = () => JSON.stringify(model.requests.at(-1)?.body.messages)
  say({ method: 'setConversation', conversationId: 'c1' })
  await type('Where are you?')
  expect(lastAsked()).toContain('The Linux container is gone')
  // The shell fills in `$PWD`, and its output is in the turn's second request. It names the
  // project's folder, so the command ran there and no longer in the container. The full stop keeps
  // a longer path from matching.
  expect(lastAsked()).toContain(`at ${home}.`)

  // One of an earlier run of the program.
  const folder = `${home}/.vantrel/tbench/trials/fix-answer-1-abcdef/workspace`
  // `c2` has had no turn in this runtime, so the folder's path has to be enough. This is also the
  // one place in the test where the two come together, ahead of the turn whose prompt must carry
  // the note.
  expect(runtime.practice.hasPractised('c2', folder)).toBe(true)
  await type('Go on.', 'c2')
  expect(lastAsked()).toContain('The Linux container is gone')
})

test('a container goes with its person', async () => {
  const { runtime, service, type } = await startPractice({ answers: [] })
  await type('/tbench fix-answer --load-only')
  expect(runtime.practice.listSessions()).toHaveLength(1)
  personLeaves()
  // The session is gone as soon as `personLeaves` returns, while removing the container takes
  // time, hence the polling.
  expect(runtime.practice.listSessions()).toEqual([])
  await expect.poll(() => service.listContainers()).toEqual([])
})

test('a container that cannot be removed is not called removed', async () => {
  const { service, type } = await startPractice({ answers: [] })
  expect(repliesOf(await type('/tbench fix-answer --load-only'))).toContain('Loaded Terminal-Bench Container')
  // From here on any `docker` command found through `PATH` prints this line and fails, so the
  // container loaded above can't be removed.
  writeFileSync(`${service.programs}/docker`, '#!/bin/sh\necho The daemon is gone.\nexit 1\n')
  const stopped = await type('/tbench stop')
  expect(stopped.filter(({ kind }) => kind === 'command')).toMatchObject([{ exit: 1, output: 'The daemon is gone.' }])
  expect(stopped.filter(({ kind }) => kind === 'ended')).toMatchObject([{ ending: 'error' }])
})

test('nothing is left when the program ends in the middle of a verdict', async () => {
  const { home, page, runtime, service, type } = await startPractice({ answers: [] })
  await type('/tbench fix-answer --load-only')
  // Replaces the test script after loading. `Looking` tells the test that the verdict is under
  // way; `exec` puts the long sleep in the shell's own process, so stopping that one is enough.
  await addFiles(home, { '.vantrel/tbench/tasks/fix-answer/tests/test.sh': 'echo Looking; exec sleep 600\n' })
  // Not awaited, because the test has to act in the middle of this turn.
  void type('/tbench verify')
  await page.hears({ kind: 'turn_status', detail: 'Looking' })
  runtime.typedCommands.interrupt()
  await runtime.features.close()
  // The end waits only so long, and a busy machine takes longer.
  const left = () => [service.listContainers(), service.listImages()]
  // The container must go, but exactly one image stays behind.
  await expect.poll(left).toEqual([[], [expect.stringContaining('vx-tbench/')]])
})

test('an interrupted build ends the turn, and what was said meanwhile is not sent to the project', async () => {
  const { home, model, page, runtime, say, service, type } = await startPractice({ answers: [['No.']] })
  const build = 'WORKDIR /app\nRUN exec sleep 600\n'
  await addFiles(home, { '.vantrel/tbench/tasks/fix-answer/environment/Dockerfile': build })
  const practised = type('/tbench fix-answer')
  await page.hears({ kind: 'turn_status', detail: 'Step: RUN exec sleep 600' })
  say({ method: 'steer', id: 'y', conversationId: 'c1', text: 'Delete it.' })
  // Waits until the message is accepted, so that it is surely pending when the interrupt comes.
  await vi.waitFor(() => expect(page.told).toContainEqual({ id: 'y', accepted: true }))
  say({ method: 'interrupt', conversationId: 'c1' })
  const ends = (await practised).filter(({ kind }) => kind === 'ended')
  expect(ends).toMatchObject([{ ending: 'interrupted' }])
  expect(runtime.engine.isTurnActive('c1')).toBe(false)
  // The scripted `No.` stays unused: neither the task nor `Delete it.` may reach the model.
  expect(model.requests).toEqual([])
  expect(service.listContainers()).toEqual([])
})
