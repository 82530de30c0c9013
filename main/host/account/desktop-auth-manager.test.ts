import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { describe, expect, onTestFinished, test } from 'vitest'
import { type CloudPeerOptions, startCloudPeer } from '#test/peers/cloud.ts'
import { secretSlot } from '../base/secret-slot.ts'
import { openDesktopStore } from '../base/settings/desktop-store.ts'
import { DesktopAuthManager } from './desktop-auth-manager.ts'

/** A program at the cloud peer. `restart` gives the account as the next start finds it. */
async function startAccount(options: CloudPeerOptions & { origin?: string } = {}) {
  const cloud = await startCloudPeer(options)
  const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-account-'))
  const authFilePath = path.join(folder, 'desktop-auth.json')
  const store = openDesktopStore(':memory:')
  const keyring = {
    isOpen: true,
    isEncryptionAvailable: () => keyring.isOpen,
    encryptString: (text: string) => Buffer.from(text).reverse(),
    decryptString: (bytes: Uint8Array) => Buffer.from(bytes).reverse().toString(),
  }
  const opened: string[] = []
  const restart = () =>
    new DesktopAuthManager({
      secret: (name) => secretSlot(store, name, keyring),
      apiOrigin: options.origin ?? cloud.origin,
      authFilePath,
      openExternal: async (url) => void opened.push(url),
    })
  onTestFinished(async () => {
    rmSync(folder, { recursive: true })
    await cloud.close()
  })
  return { account: restart(), authFilePath, cloud, keyring, opened, restart }
}

async function signIn(options?: CloudPeerOptions) {
  const started = await startAccount(options)
  await started.account.startMagicAuth('ada@example.org')
  await started.account.verifyMagicAuth('', '123456')
  expect(started.account.isAuthenticated).toBe(true)
  return started
}

describe('signing in by mail', () => {
  test('lasts over a restart, with the tokens sealed', async () => {
    const { account, authFilePath, restart } = await startAccount()
    expect(await account.startMagicAuth(' ')).toEqual({ ok: false, message: 'Enter a valid email address.' })
    expect(await account.startMagicAuth(' Ada@example.org ')).toEqual({ ok: true })
    expect((await account.verifyMagicAuth('', '1 2 3')).ack.message).toMatch(/^Enter the 6-digit/)
    expect((await account.verifyMagicAuth('', '999 999')).ack).toEqual({ ok: false, message: 'Wrong code.' })
    const { ack } = await account.verifyMagicAuth('', '123 456')
    expect(ack).toEqual({ ok: true, accountId: 'acc_ada', email: 'ada@example.org', label: 'Ada' })

    expect(restart().currentSession).toEqual(account.currentSession)
    expect(readFileSync(authFilePath, 'utf8')).not.toMatch(/access-|refresh-/)
  })

  test('fails without a keyring, and changes nothing', async () => {
    const { account, authFilePath, keyring } = await startAccount()
    keyring.isOpen = false
    await account.startMagicAuth('ada@example.org')
    await expect(account.verifyMagicAuth('', '123456')).rejects.toThrow('encryption unavailable')
    expect([account.currentSession, existsSync(authFilePath)]).toEqual([null, false])
  })
})
