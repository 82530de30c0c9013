import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startTailnetPeer } from '#test/peers/tailnet.ts'
import { OwnComputers } from '../routing/own-computers.ts'
import { createRemoteHostExecutionWorld } from './execution-world.ts'

async function startWorld() {
  const rootCwd = await mkdtemp(path.join(tmpdir(), 'vantrel-world-'))
  const peer = await startTailnetPeer()
  const bundle = createRemoteHostExecutionWorld({
    hostIp: '100.100.0.1',
    rootCwd,
    ownComputers: new OwnComputers(peer.tailnetStatus),
  })
  onTestFinished(async () => {
    bundle.close()
    await peer.close()
    await rm(rootCwd, { recursive: true })
  })
  return { ...bundle, peer }
}

test('files are read and written whole, and programs get their arguments as they are', async () => {
  const { world } = await startWorld()
  const long = Array.from({ length: 10_500 }, (_, line) => `${line}\u2028é\n`).join('')
  await world.fs.writeText("new/it's.txt", long)
  expect(await world.fs.readText("new/it's.txt")).toBe(long)
  expect(await Promise.all(['new', "new/it's.txt", 'old'].map((name) => world.fs.exists(name)))).toEqual([
    true,
    true,
    false,
  ])
  expect(await world.fs.listDir('new')).toEqual(["it's.txt"])
  expect(await world.subprocess.exec('printf', ['%s', "a 'b' $HOME"])).toMatchObject({
    exitCode: 0,
    stdout: "a 'b' $HOME",
  })
  await expect(world.worktrees.createIsolated('HEAD', 'copy')).rejects.toThrow('Remote git worktree add failed: fatal')
})

test('a command survives a lost connection, and ends when it is stopped', async () => {
  const { client, peer } = await startWorld()
  const { promise: began, resolve } = Promise.withResolvers<string>()
  const running = client.execStreaming('echo begun; sleep 0.3; echo done', { onStdout: resolve })
  await began
  peer.cutConnections()
  expect(await running).toMatchObject({ exitCode: 0, stdout: 'begun\ndone\n' })

  const stop = new AbortController()
  const stopped = client.execStreaming('sleep 60', { signal: stop.signal })
  await vi.waitFor(() => expect(peer.workspaceRequests.at(-1)?.op).toBe('ExecPoll'))
  stop.abort()
  expect(await stopped).toMatchObject({ exitCode: 137, timedOut: false })
  expect(await client.execStreaming('echo a; sleep 60', { timeoutMs: 200 })).toMatchObject({
    exitCode: 124,
    stdout: 'a\n',
    timedOut: true,
  })
})

test('a host that was started anew is asked again, and a busy one loses no file', async () => {
  const { client, peer, world } = await startWorld()
  await world.fs.writeText('new/a', 'a')
  peer.forgetGrants()
  peer.cutConnections()
  await expect(world.fs.readText('new/a')).rejects.toThrow('Direct socket closed')
  expect(await world.fs.readText('new/a')).toBe('a')

  peer.beBusy()
  await expect(client.exists('new')).rejects.toThrow("lab doesn't say whether new is there.")
})

test('only the tailnet is spoken to, and refusals say why', async () => {
  for (const hostIp of ['10.0.0.5', '100.128.0.1', 'example.org']) {
    expect(() => createRemoteHostExecutionWorld({ hostIp, rootCwd: '/' })).toThrow('refused non-Tailscale address')
  }
  const { client } = await startWorld()
  await expect(client.fsRead('nothing')).rejects.toMatchObject({
    _tag: 'RemoteExecutionWorldError',
    code: 'failed',
    message: expect.stringContaining('[lab] FsRead refused (failed): ENOENT'),
  })
  client.close()
  await expect(client.fsRead('x')).rejects.toThrow('RemoteHostTailnetRpcClient is closed')
})
