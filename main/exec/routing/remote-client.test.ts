import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startTailnetPeer } from '#test/peers/tailnet.ts'
import { OwnComputers } from './own-computers.ts'
import { RemoteQwen4Client } from './remote-client.ts'

const lab = 'http://100.100.0.1:47110'

test('a grant is asked for once, kept sealed, and renewed when the host has forgotten it', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-grants-'))
  const peer = await startTailnetPeer()
  onTestFinished(async () => {
    await peer.close()
    await rm(folder, { recursive: true })
  })
  const ownComputers = new OwnComputers(peer.tailnetStatus)
  const sealingKey = () => Buffer.alloc(32, 1)
  const grantsAsked = () => peer.asked.filter((route) => route.endsWith('/grant')).length
  const first = new RemoteQwen4Client({ folder, ownComputers, sealingKey })
  const { grantSecretHex, devicePubkey } = await first.ensureInferGrant(lab)
  expect(await readFile(path.join(folder, 'infer-grants.json'), 'utf8')).not.toContain(grantSecretHex)

  const second = new RemoteQwen4Client({ folder, ownComputers, sealingKey })
  expect(await second.fetchRemoteProps(lab)).toEqual({ model: 'qwen4' })
  expect(await second.describeDevice()).toMatchObject({ device: devicePubkey })
  expect(grantsAsked()).toBe(1)
  peer.forgetGrants()
  expect(await second.cancelRemoteRequest(lab, 'r1')).toBe(false)
  expect(await second.fetchRemoteProps(lab)).toEqual({ model: 'qwen4' })
  expect(await second.cancelRemoteRequest(lab, 'r1')).toBe(true)
  expect(grantsAsked()).toBe(2)

  // Without a keyring the secret never reaches the disk, and what is sealed there can't be read.
  await new RemoteQwen4Client({ folder, ownComputers }).ensureInferGrant(lab)
  expect(grantsAsked()).toBe(3)
  await expect(second.ensureInferGrant('https://example.org')).rejects.toThrow('refused disallowed endpoint')
})

test('a host that does not measure itself is asked a short question', async () => {
  const peer = await startTailnetPeer({ answers: [['OK']] })
  onTestFinished(() => peer.close())
  const measured = await new RemoteQwen4Client({
    ownComputers: new OwnComputers(peer.tailnetStatus),
  }).qualifyRemoteHost(lab)
  expect(measured).toMatchObject({ ok: true, mode: 'signed_chat_probe', completionTokens: 5 })
  expect(measured.tokPerSec).toBeGreaterThan(0)
})
