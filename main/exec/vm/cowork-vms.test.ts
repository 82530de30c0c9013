import { once } from 'node:events'
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, utimes, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startTestEngine } from '#platform/engine/test-engine.ts'
import { installVmHelper } from '#test/peers/vm-helper.ts'
import { personLeaves } from '../../base/person.ts'
import { CoworkVmManager } from './cowork-vms.ts'

const mac = { platform: 'darwin', arch: 'arm64' }

/** A home with a helper and a project in it. */
async function setUp() {
  const home = await mkdtemp(path.join(tmpdir(), 'vantrel-vm-'))
  installVmHelper(home)
  const project = path.join(home, 'project')
  await mkdir(path.join(project, 'src'), { recursive: true })
  const source = path.join(home, 'helper.swift')
  await writeFile(source, '')
  await utimes(source, 0, 0) // older than the helper, which would be compiled anew otherwise
  const warn = vi.fn()
  const vms = new CoworkVmManager({ homeDir: home, source, warn, machine: mac })
  onTestFinished(async () => {
    await vms.close()
    await rm(home, { recursive: true })
  })
  const write = (name: string, text: string) => writeFile(path.join(project, name), text)
  const read = (name: string) => readFile(path.join(project, name), 'utf8')
  return { home, project, read, source, vms, warn, write }
}

test('a machine works on a copy without secrets, and its changes come back', async () => {
  const { project, read, vms, warn, write } = await setUp()
  await write('.env', 'KEY=1')
  await write('mine.txt', 'old')
  await write('src/run.sh', 'old')
  await chmod(path.join(project, 'src/run.sh'), 0o755)
  await symlink('/etc/passwd', path.join(project, 'out'))
  const vm = await vms.bootSessionVm({ sessionId: 's/1', workspaceRoot: project })
  expect(vms.getSessionVm('s/1')).toBe(vm)
  expect(await vms.bootSessionVm({ sessionId: 's/1', workspaceRoot: project })).toBe(vm)
  expect(vm.maskedMount.hiddenPaths).toEqual(['.env', 'out'])
  expect((await readdir(vm.maskedMount.mountPath)).sort()).toEqual(['mine.txt', 'src'])

  const run = (command: string) => vm.router.invokeTool('s/1', 'shell', { command, workdir: 'src' })
  expect(await run('pwd; exit 3')).toMatchObject({ ok: false, exitCode: 3 })
  await run(
    'echo new > run.sh; echo made > made.txt; echo theirs > ../mine.txt; echo KEY=2 > ../.env; ln -s /etc ../etc',
  )
  await write('mine.txt', 'changed by the person')
  const runs = await Promise.all([vm.maskedMount.syncBackToWorkspace(), vm.maskedMount.syncBackToWorkspace()])
  expect(runs).toEqual([
    ['src/made.txt', 'src/run.sh'],
    ['src/made.txt', 'src/run.sh'],
  ])
  expect([await read('src/run.sh'), await read('mine.txt'), await read('.env')]).toEqual([
    'new\n',
    'changed by the person',
    'KEY=1',
  ])
  expect((await stat(path.join(project, 'src/run.sh'))).mode & 0o777).toBe(0o755)
  expect(warn.mock.calls).toEqual([['mine.txt was changed here and in the virtual machine. The one here stays.']])
  expect(await readdir(project)).not.toContain('etc')

  // What nobody has touched in the machine isn't written over the person's later work.
  await write('src/run.sh', 'newer')
  expect(await vm.syncAndStop()).toEqual(['src/made.txt', 'src/run.sh'])
  expect(await read('src/run.sh')).toBe('newer')
  expect(vms.getSessionVm('s/1')).toBeUndefined()
  await expect(run('true')).rejects.toThrow('Cowork vsock guest router is closed.')
})

test('a machine ends when its person leaves, and what it has done is there', async () => {
  const { project, read, vms } = await setUp()
  const vm = await vms.bootSessionVm({ sessionId: 's', workspaceRoot: project })
  await vm.router.invokeTool('s', 'shell', { command: 'echo made > made.txt' })
  personLeaves()
  expect(vms.getSessionVm('s')).toBeUndefined()
  await vms.close()
  expect(await read('made.txt')).toBe('made\n')
  await expect(vm.router.invokeTool('s', 'shell', { command: 'true' })).rejects.toThrow('closed')
})

test("an agent's tools work in the machine, but never against a rule", async () => {
  const { vms } = await setUp()
  const [tools] = await vms.plugins({ resolveConversationId: () => null })
  const calls = [
    { call: 'shell', input: { command: 'echo made > made.txt; exit 2' } },
    { call: 'read', input: { path: 'made.txt' } },
    { call: 'read', input: { path: '../made.txt' } },
    { call: 'write', input: { path: 'no.txt', content: '' } },
    { call: 'patch', input: { patch: '*** Begin Patch\n*** End Patch' } },
  ]
  const engine = await startTestEngine({
    answers: [...calls.map((call) => [call]), ['Done.']],
    plugin(handle) {
      handle.permission.hook('evaluate', (event) => {
        if (event.action === 'write') event.effect = 'deny'
      })
      return tools?.effect(handle).pipe(Effect.orDie)
    },
  })
  onTestFinished(() => engine.close())
  const vm = await vms.bootSessionVm({ sessionId: engine.sessionID, workspaceRoot: engine.folder })
  await engine.ask('Work.')
  const results = engine.model.requests.at(-1)?.body.messages.filter(({ role }) => role === 'tool')
  expect(results?.map(({ content }) => content)).toEqual([
    '[exit code: 2]',
    'made\n',
    expect.stringContaining('escapes mounted workspace'),
    expect.stringMatching(/denied|allowed|permission/i),
    expect.stringContaining("`patch` can't reach the virtual machine"),
  ])
  await vm.syncAndStop()
  expect(await readFile(path.join(engine.folder, 'made.txt'), 'utf8')).toBe('made\n')
})

test('a machine reaches the network only as far as its policy allows', async () => {
  const { project, vms } = await setUp()
  const server = createServer((request, response) => response.end(`${request.url} ${request.headers.connection}`))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/a?b=1`
  const ask = async (sessionId: string, allowPrivateNetwork: boolean) => {
    const vm = await vms.bootSessionVm({ sessionId, workspaceRoot: project, egressPolicy: { allowPrivateNetwork } })
    const { output } = await vm.router.invokeTool(sessionId, 'shell', { command: `curl ${url}` })
    return { output, ...vm.egressProxy }
  }
  const refused = await ask('closed', false)
  expect(refused.output).toContain('X-VX-Egress-Verdict: blocked_loopback_ipv4')
  expect(refused.blockedRequests).toEqual([{ host: '127.0.0.1', reason: 'blocked_loopback_ipv4' }])
  expect((await ask('open', true)).output).toContain('/a?b=1 close')
})

test('what was only half made does not count as there, and goes', async () => {
  const { home, project, source, vms } = await setUp()
  const [programs, images] = [path.join(home, 'programs'), path.join(home, '.vantrel', 'vm')]
  await mkdir(programs)
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`)
  onTestFinished(() => void vi.unstubAllEnvs())
  const install = (name: string, script: string) =>
    writeFile(path.join(programs, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  const boot = () => vms.bootSessionVm({ sessionId: 's', workspaceRoot: project })
  await install('zstd', 'echo half > "$5"; echo No room. >&2; exit 1')
  await expect(boot()).rejects.toMatchObject({
    _tag: 'CoworkVmOperationError',
    message: expect.stringContaining('No room.'),
  })
  expect((await readdir(images)).sort()).toEqual(['rootfs.img.zst', 'vmlinuz'])
  await rm(path.join(programs, 'zstd'))

  // The helper is built anew, but isn't signed.
  await writeFile(source, 'changed')
  await install('xcrun', 'while [ "$1" != -o ]; do shift; done; echo unsigned > "$2"')
  await install('codesign', 'echo No identity. >&2; exit 1')
  for (const _ of [1, 2]) await expect(boot()).rejects.toThrow('No identity.')
})

test('says what a machine lacks, and why it did not start', async () => {
  const { home, project, source, vms, warn } = await setUp()
  const boot = (given: CoworkVmManager) =>
    given.bootSessionVm({ sessionId: 's', workspaceRoot: project, bootTimeoutMs: 1 })
  const elsewhere = new CoworkVmManager({ homeDir: home, source, warn, machine: { platform: 'linux', arch: 'x64' } })
  await expect(boot(elsewhere)).rejects.toThrow(
    'Cowork VM missing darwin-arm64 Virtualization.framework (found linux-x64) in',
  )
  const program = path.join(home, '.vantrel', 'bin', 'vx-cowork-vz')
  await writeFile(program, '#!/bin/sh\necho No memory. >&2\nexit 4\n')
  await expect(boot(vms)).rejects.toThrow('Cowork VM exited before handshake (code=4, sig=null) — No memory.')
  await writeFile(program, '#!/bin/sh\necho Waiting >&2\nexec sleep 20\n')
  await expect(boot(vms)).rejects.toThrow('Cowork VM boot timed out (1000 ms) — Waiting')
  await writeFile(path.join(home, '.vantrel', 'vm', 'vmlinuz'), '')
  await expect(boot(vms)).rejects.toMatchObject({
    _tag: 'CoworkVmImageMissingError',
    missingArtifacts: ['vmlinuz'],
    message: expect.stringContaining('Cowork VM missing vmlinuz in'),
  })
})
