/*
 * Drives the sync with a fake account, a fake model library and a local backend that records its
 * calls. The first test goes from logged out to registered and then to a later heartbeat, and
 * checks what is sent, what is held back and what lands in the summary file. The closures over
 * mutable variables let it change the login, the preference and the figures while the sync runs.
 * The second test checks the identity by itself.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { decodeLocalModelSnapshot, type LocalModelDownloadView } from '#shared/contracts/local-model.ts'
import { startBackendPeer } from '#test/peers/backend.ts'
import type { CloudSession } from '../../host/account/cloud-account.ts'
import { buildDesktopHostIdentity } from './host-identity.ts'
import { DesktopHostSwarmSync } from './host-swarm-sync.ts'

const session = { accountId: 'account', email: 'a@b.c' } as CloudSession
/**
 * Its id is a full path here, as the helper gives it; the summary has to come out with the bare
 * file name instead.
 */
const torrent = {
  id: '/home/me/models/own.gguf',
  filePath: '/home/me/models/own.gguf',
  displayName: 'own.gguf',
  totalBytes: 100,
  verifiedBytes: 100,
  piecesRoot: 'AB'.repeat(32),
  lanBytes: 5,
}

const download: LocalModelDownloadView = {
  active: true,
  phase: 'verifying',
  variantId: 'q4',
  totalBytes: 7,
  downloadedBytes: 7,
  pct: 100,
  bytesPerSec: 0,
  etaSeconds: null,
  verifyPct: 50,
}

test('a computer that the account does not know is registered, without paths', async () => {
  // The first heartbeat fails with not_found, and registering flips this, so later heartbeats
  // succeed.
  let isKnown = false
  const backend = await startBackendPeer({
    functions: {
      'desktop:heartbeatHost': () => {
        if (!isKnown) throw Object.assign(new Error('Host is not registered.'), { code: 'not_found' })
      },
      'desktop:registerHost': () => {
        isKnown = true
      },
    },
  })
  const rootDir = await mkdtemp(path.join(tmpdir(), 'host-'))
  let tell = (_: CloudSession | null) => {}
  const account = {
    currentSession: null as CloudSession | null,
    onSessionChange(listener: typeof tell) {
      tell = listener
      return () => {}
    },
    // The grant carries the local backend's address and a token for it, so the mutations go there.
    getSyncToken: async () => ({ ok: true, ...backend.grant() }),
  }
  let uploadBytesPerSec = 0
  let isLocalOnly = true
  let notify = () => {}
  const buildSnapshot = () => ({
    ...decodeLocalModelSnapshot({
      modelsRootDir: rootDir,
      hardware: { deviceName: 'RTX' },
      variants: [{ id: 'q4', fileName: 'Qwen4.gguf' }],
      swarmSeeding: { torrents: [torrent], uploadBytesPerSec },
    })!,
    download,
  })
  const sync = new DesktopHostSwarmSync({
    account: () => account,
    models: {
      onPush: (listener) => {
        notify = () => listener(buildSnapshot())
      },
      buildSnapshot,
    },
    isLocalOnly: () => isLocalOnly,
    appVersion: '1.0.0',
    warn: console.warn,
    debounceMs: 10,
  })
  onTestFinished(async () => {
    sync.close()
    await rm(rootDir, { recursive: true })
    await backend.close()
  })
  sync.start()
  notify()
  // Without a session a change sends nothing, not even after the debounce, because no timer is
  // started.
  expect(backend.calls).toEqual([])

  account.currentSession = session
  // The session arrives while local-only mode is still on, so this by itself sends nothing. The
  // change of preference two lines on starts the push.
  tell(session)
  isLocalOnly = false
  sync.onPrefsChange({ localOnlyMode: false }, { localOnlyMode: true })
  const paths = () => backend.calls.map(({ path }) => path.replace('desktop:', ''))
  await expect.poll(paths).toEqual(['heartbeatHost', 'registerHost'])
  expect(backend.calls[1]!.args).toMatchObject({
    label: expect.stringContaining('(RTX)'),
    capabilities: ['local_swarm'],
    swarmSummary: {
      downloadingCount: 1,
      seedingCount: 1,
      torrents: [
        { id: 'q4', displayName: 'Qwen4.gguf', state: 'verifying', merkleVerified: false },
        { id: 'own.gguf', displayName: 'own.gguf', sourceMix: 'lan', merkleVerified: true },
      ],
    },
  })
  // The report is searched as a whole, so a path in any field would be found.
  expect(JSON.stringify(backend.calls)).not.toContain('/home/me')
  await expect.poll(() => readFile(path.join(rootDir, 'swarm-summary.json'), 'utf8')).toContain('own.gguf')

  // The summary equals the one already sent, so the single further heartbeat expected below comes
  // from the new upload speed. The default heartbeat of 30 seconds is too slow to add one.
  notify() // nothing is new
  uploadBytesPerSec = 1000
  notify()
  await expect.poll(paths).toEqual(['heartbeatHost', 'registerHost', 'heartbeatHost'])
})

// 'Desk.LOCAL' loses its suffix and is put in lower case for the hash, which gives the same mark
// as 'desk'. The label keeps the capital letter.
test('a computer keeps its id whatever network it is in', () => {
  const computer = { platform: 'darwin', arch: 'arm64' }
  const [home, away] = ['Desk.LOCAL', 'desk'].map((hostname) => buildDesktopHostIdentity({ ...computer, hostname }))
  expect(home!.hostId).toBe(away!.hostId)
  expect(home!.label).toBe('Desk')
})
