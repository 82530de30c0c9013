/*
 * Runs the practice containers end to end against the container service that installContainers
 * sets up in a test home. The tests share prepare, which writes one task, finds a runtime and
 * hands out a start function. They then look at three things: the session or verdict that comes
 * back, the steps that were recorded, and the containers and images the service still lists.
 */
import { readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, test } from 'vitest'
import { installContainers } from '#test/peers/containers.ts'
import { loadTBenchTask } from '../catalogue/load-task.ts'
import { runTBenchProcess } from '../run-tool.ts'
import { answerTask, createHome, recordSteps } from '../tbench.fixture.ts'
import { ensureContainerRuntime, listDockerSocketCandidates } from './container-runtime.ts'
import { runDocker } from './docker.ts'
import { removeLeftContainers, startTBenchContainer } from './practice-container.ts'
import { ensureTBenchImage } from './task-image.ts'
import { runTBenchVerifier } from './verifier.ts'

/**
 * Entries in files come after those of answerTask, so a test can replace a file of the task by
 * giving the same path.
 */
async function prepare(settings = '', files = {}) {
  const home = await createHome({ ...answerTask('Task', settings), ...files })
  const service = installContainers(home)
  const run = recordSteps()
  const env = { PATH: service.programs, DOCKER_HOST: 'tcp://127.0.0.1:9' }
  const runtime = await ensureContainerRuntime({ ...run, env, homeDir: home })
  const task = (await loadTBenchTask(path.join(home, 'Task')))!
  const trialsDir = path.join(home, 'trials')
  const start = async () => {
    // The image is asked for again at each start, so a second start in the same home finds the one
    // that the first has built.
    const image = await ensureTBenchImage(task, runtime, run)
    return startTBenchContainer({ ...run, conversationId: '', image, runtime, task, trialsDir })
  }
  return { ...run, home, runtime, service, start, task, trialsDir }
}

test('a task runs in a container and is graded in a copy', async () => {
  // The named image can't be pulled here, so the image has to come from the task's own Dockerfile.
  const { runtime, service, start, trialsDir, ...run } = await prepare('[environment]\ndocker_image = "gone/task:1"')
  const session = await start()
  const { containerName, hostMirrorDir } = session
  expect(session).toMatchObject({ containerWorkdir: '/app', initialFiles: ['answer.txt'], image: { source: 'built' } })
  // The empty conversationId became __default__, the slug is in small letters, and the end is
  // three random bytes as six hex digits.
  expect(containerName).toMatch(/^vx-tb-__default__-task-[0-9a-f]{6}$/)
  // Docker takes no capital letters here.
  expect(session.image.tag).toMatch(/^vx-tbench\/task:[0-9a-f]{12}$/)
  expect(await readFile(path.join(hostMirrorDir, 'answer.txt'), 'utf8')).toBe('open\n')

  // Commands start in the container's working folder, so a plain answer.txt is /app/answer.txt.
  const inside = (script: string) =>
    runDocker(runtime, ['exec', containerName, '/bin/sh', '-c', script], { timeoutMs: 9000 })
  // A reward that the agent has given itself counts for nothing.
  await inside('mkdir -p /logs/verifier && echo 1 > /logs/verifier/reward.txt')
  // The copy is made with the forged file in it, but startCopy empties /logs/verifier there before
  // the tests run.
  expect(await runTBenchVerifier(session, run)).toMatchObject({
    passed: false,
    reward: 0,
    testsPassed: 0,
    testsTotal: 1,
    criteria: [{ name: 'answer', status: 'failed', message: 'It says open.' }],
  })
  await inside('echo done > answer.txt')
  expect(await runTBenchVerifier(session, run)).toMatchObject({ passed: true, reward: 1, testsPassed: 1 })
  // The two gradings have removed their containers and copied images; the practice container stays
  // for the agent.
  expect(service.listContainers()).toEqual([containerName])
  expect(service.listImages()).toEqual([session.image.tag])
  // This leaves a second practice container running, which counts in the numbers below.
  expect(await start()).toMatchObject({ image: { source: 'cached' } })
  // Labels are cut after two words, since what follows can hold random marks. The failed verdict
  // is recorded as 1, the passed one as 0.
  expect(run.steps.map(([label, exitCode]) => `${/.*\] \S+ \S+/.exec(label)} ${exitCode}`)).toEqual([
    ...['[tbench 2/5] Verify container 0', '[tbench 3/5] docker pull 1', '[tbench 3/5] docker build 0'],
    ...['[tbench 4/5] Start isolated 0', '[tbench verify] Official Terminal-Bench 1'],
    ...['[tbench verify] Official Terminal-Bench 0', '[tbench 3/5] Inspect cached 0', '[tbench 4/5] Start isolated 0'],
  ])

  // The program ends in the middle of a verdict.
  const docker = (args: readonly string[]) => runDocker(runtime, args, { timeoutMs: 9000 })
  // Names and label have the form the verifier uses: a container ending in a1b2c3 gives the tag
  // a1b2c3-abcdef, and the clean-up finds its trial by the first half.
  const copy = `vx-tbench-snap/task:${containerName.split('-').at(-1)}-abcdef`
  await docker(['commit', containerName, copy])
  await docker(['run', '-d', '--name', `${containerName}-verify-abcdef`, '--label', 'vantrel.tbench=1', copy])
  // That folder doesn't exist, so there are no marks to match and nothing may go.
  await removeLeftContainers(runtime, path.join(trialsDir, 'of-another-home'))
  // Two practice containers and one for grading; the built image and one copy.
  expect([service.listContainers().length, service.listImages().length]).toEqual([3, 2])
  await removeLeftContainers(runtime, trialsDir)
  // The task's image stays, because only images under the copy repository are looked through.
  expect([service.listContainers(), service.listImages()]).toEqual([[], [session.image.tag]])
})

test("a verifier with an image of its own gets the task's artifacts", async () => {
  const settings = 'artifacts = ["/app/answer.txt", "/app/gone"]\n[verifier]\nenvironment_mode = "separate"'
  const { start, ...run } = await prepare(settings, {
    'Task/tests/Dockerfile': 'WORKDIR /tests\nCOPY . /tests\nRUN mkdir -p /logs/verifier\n',
    'Task/tests/test.sh': 'grep -q open /app/answer.txt && exit 0 || exit 2',
  })
  const session = await start()
  // The script writes no reward, so its exit code 0 counts as 1. It finds the answer only if the
  // artifact was copied over; the artifact that doesn't exist is passed over.
  expect(await runTBenchVerifier(session, run)).toMatchObject({ mode: 'separate', reward: 1, passed: true })
})

test('what an interrupted run has started is gone', async () => {
  const { home, progress, runtime, service, task } = await prepare()
  const dockerfile = path.join(home, 'Task/environment/Dockerfile')
  // The shell prints its process id, and exec lets sleep take over that same id, so the number
  // names the process that must end.
  await writeFile(dockerfile, 'WORKDIR /app\nRUN echo $$; exec sleep 600\n')
  const control = new AbortController()
  let pid = 0
  const watched = {
    ...progress,
    // Lines of the build arrive as the detail; the first that is nothing but digits is the process
    // id, and the build is interrupted right then.
    status(_phase: string, detail = '') {
      if (!/^\d+$/.test(detail)) return
      pid = Number(detail)
      control.abort()
    },
  }
  const building = ensureTBenchImage(task, runtime, { progress: watched, signal: control.signal })
  await expect(building).rejects.toThrow('aborted')
  expect(pid).toBeGreaterThan(0)
  // Signal 0 only asks whether the process exists, and ESRCH says that it doesn't.
  expect(() => process.kill(pid, 0)).toThrow('ESRCH')
  expect([...service.listContainers(), ...service.listImages()]).toEqual([])
})

test('how a tool ends', async () => {
  const lines: string[] = []
  const run = (script: string, timeoutMs = 9000) =>
    runTBenchProcess('/bin/sh', ['-c', script], { timeoutMs, onLine: (line) => lines.push(line) })
  expect(await run(String.raw`printf 'one\rtwo\r\n\nlast'; exit 3`)).toMatchObject({ exitCode: 3, timedOut: false })
  // A lone carriage return ends a line too, the empty line is dropped, and the last one counts
  // without a line break.
  expect(lines).toEqual(['one', 'two', 'last'])
  // A tool that runs out of time gets 124, and one that can't be found gets 127 as in a shell.
  expect(await run('exec sleep 9', 50)).toMatchObject({ exitCode: 124, timedOut: true })
  expect(await runTBenchProcess('/no/such', [], { timeoutMs: 9000 })).toMatchObject({ exitCode: 127 })
})

test('where a container service may answer', async () => {
  const home = await createHome({ '.colima/work/a': '', '.colima/default/a': '', '.colima/_lima/a': '' })
  const desktop = `unix://${home}/.docker/run/docker.sock`
  // DOCKER_HOST holds the address in desktop, and the list below has it once, under the label of
  // the variable.
  const endpoints = await listDockerSocketCandidates(home, { DOCKER_HOST: desktop, XDG_RUNTIME_DIR: '/run/me' })
  // The order is compared too: the default Colima profile comes before work, and _lima is no
  // profile.
  expect(endpoints.map(({ label }) => label)).toEqual([
    ...[`env DOCKER_HOST (${desktop})`, 'OrbStack', 'Rancher Desktop', 'Rootless Docker', 'Podman'],
    ...['System Docker (/var/run/docker.sock)', 'Colima (default)', 'Colima (work)', 'default docker context'],
  ])
})
