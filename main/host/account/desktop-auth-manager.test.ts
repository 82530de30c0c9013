/*
 * Runs the account manager against a cloud peer on this machine, with its settings in memory, its
 * session file in a temporary folder and a browser that only notes the addresses it's given. Tests
 * begin with `startAccount`, or with `signIn` when they need a session. Through `intercept` they
 * lose, refuse or hold back single answers of the cloud, which puts racing requests into a fixed
 * order. What must outlast the program is read through `restart`, which builds another manager on
 * the same store and file.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { describe, expect, onTestFinished, test } from 'vitest'
import { type CloudPeerOptions, type CloudReply, startCloudPeer } from '#test/peers/cloud.ts'
import { openDesktopStore } from '../../base/settings/desktop-store.ts'
import { secretSlot } from '../../base/settings/secret-slot.ts'
import { DesktopAuthManager } from './desktop-auth-manager.ts'

/** A program at the cloud peer. `restart` gives the account as the next start finds it. */
async function startAccount(options: CloudPeerOptions = {}) {
  const cloud = await startCloudPeer(options)
  const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-account-'))
  const authFilePath = path.join(folder, 'desktop-auth.json')
  // One store serves all managers of a test, so sealed tokens outlive the manager that wrote them.
  const store = openDesktopStore(':memory:')
  const keyring = {
    isOpen: true,
    // Read at each call, so a test can close the keyring after the manager was built.
    isEncryptionAvailable: () => keyring.isOpen,
    encryptString: (text: string) => Buffer.from(text).reverse(),
    // `reverse` works in place, so the bytes are copied first and the caller's stay as they are.
    // Reversing twice gives the text back: `access-1` is sealed as `1-ssecca`.
    decryptString: (bytes: Uint8Array) => Buffer.from(bytes).reverse().toString(),
  }
  const opened: string[] = []
  // An object, because tests change it after `startAccount` has returned, and `openExternal` must
  // see the change.
  const browser = { isThere: true }
  const restart = () =>
    new DesktopAuthManager({
      secret: (name) => secretSlot(store, name, keyring),
      apiOrigin: cloud.origin,
      authFilePath,
      async openExternal(url) {
        if (!browser.isThere) throw new Error('No browser.')
        opened.push(url)
      },
    })
  onTestFinished(async () => {
    rmSync(folder, { recursive: true })
    await cloud.close()
  })
  return { account: restart(), authFilePath, browser, cloud, keyring, opened, restart }
}

/**
 * Takes the way by mail, as it needs no browser. The tokens of this first session are `access-1`
 * and `refresh-1`; each renewal counts on from there.
 */
async function signIn(options?: CloudPeerOptions) {
  const started = await startAccount(options)
  await started.account.startMagicAuth('ada@example.org')
  // An empty address means the one that `startMagicAuth` was given.
  await started.account.verifyMagicAuth('', '123456')
  expect(started.account.isAuthenticated).toBe(true)
  return started
}

describe('signing in by mail', () => {
  test('lasts over a restart, with the tokens sealed', async () => {
    const { account, authFilePath, restart } = await startAccount()
    expect(await account.startMagicAuth(' ')).toEqual({ ok: false, message: 'Enter a valid email address.' })
    expect(await account.startMagicAuth(' Ada@example.org ')).toEqual({ ok: true })
    // Spaces are dropped before the digits are counted: `1 2 3` leaves three and is turned down,
    // while `999 999` leaves six and is refused as a wrong code. Neither ends the sign-in, so the
    // right code still works afterwards.
    expect((await account.verifyMagicAuth('', '1 2 3')).ack.message).toMatch(/^Enter the 6-digit/)
    expect((await account.verifyMagicAuth('', '999 999')).ack).toEqual({ ok: false, message: 'Wrong code.' })
    const { ack } = await account.verifyMagicAuth('', '123 456')
    expect(ack).toEqual({ ok: true, accountId: 'acc_ada', email: 'ada@example.org', label: 'Ada' })

    // The new manager knows only what was stored, so equality shows that no part of the session
    // lives in memory alone.
    expect(restart().currentSession).toEqual(account.currentSession)
    expect(readFileSync(authFilePath, 'utf8')).not.toMatch(/access-|refresh-/)
  })

  test('tells when the cloud is out of reach', async () => {
    const { account } = await startAccount({ intercept: () => 'lost' })
    const message = 'Could not reach 127.0.0.1 — check your connection.'
    expect(await account.startMagicAuth('ada@example.org')).toEqual({ ok: false, message })
    expect((await account.verifyMagicAuth('ada@example.org', '123456')).ack).toEqual({ ok: false, message })
  })

  test('fails without a keyring, and changes nothing', async () => {
    const { account, authFilePath, keyring } = await startAccount()
    keyring.isOpen = false
    await account.startMagicAuth('ada@example.org')
    // Asking for the mail works without a keyring; it's needed once the code was accepted and the
    // tokens are to be sealed. That failure rejects instead of giving an `ack`, and neither memory
    // nor file may keep half a session.
    await expect(account.verifyMagicAuth('', '123456')).rejects.toThrow('encryption unavailable')
    expect([account.currentSession, existsSync(authFilePath)]).toEqual([null, false])
  })
})

describe('signing in with the browser', () => {
  test('ends in the browser with what became of it', async () => {
    const { account, cloud, opened } = await startAccount()
    // Not awaited, since it settles only when the browser has come back. The poll below waits
    // until the address was opened.
    const waiting = account.startOAuth('GoogleOAuth', ' ada@example.org ')
    await expect.poll(() => opened).toHaveLength(1)
    const asked = new URL(opened[0]!).searchParams
    expect(Object.fromEntries(asked)).toMatchObject({ provider: 'GoogleOAuth', login_hint: 'ada@example.org' })
    // The state carries the port of the local listener behind a colon: `abc:49152` would give
    // `49152`.
    const port = asked.get('state')?.split(':')[1]
    // A call without state gets an answer but doesn't use up the sign-in, which still succeeds
    // below.
    expect(await (await fetch(`http://127.0.0.1:${port}/callback`)).text()).toBe('Ignored non-callback request.')

    expect(await cloud.browse(opened[0]!)).toContain('Logged in to Vantrel')
    expect((await waiting).ack).toMatchObject({ ok: true, accountId: 'acc_ada' })
    expect(account.currentSession?.accessToken).toBe('access-1')
  })

  // The provider's own description goes before the general sentence. In the last row the provider
  // agrees, but the cloud refuses the code.
  test.each<[Record<string, string>, string]>([
    [{ error: 'access_denied' }, 'Login was denied.'],
    [{ error: 'access_denied', error_description: 'Not in your team.' }, 'Not in your team.'],
    [{ code: '654321' }, 'Wrong code.'],
  ])('%o from the provider means: %s', async (result, message) => {
    const { account, cloud, opened } = await startAccount()
    const waiting = account.startOAuth('GoogleOAuth')
    await expect.poll(() => opened).toHaveLength(1)
    expect(await cloud.browse(opened[0]!, result)).toContain('Log-in incomplete')
    expect(await waiting).toEqual({ ack: { ok: false, message }, session: null })
  })

  test('what a foreign website sends is neither used nor shown, and the sign-in goes on', async () => {
    const { account, cloud, opened } = await startAccount()
    const waiting = account.startOAuth('GoogleOAuth')
    await expect.poll(() => opened).toHaveLength(1)
    const port = new URL(opened[0]!).searchParams.get('state')?.split(':')[1]
    // The port is right and the state is wrong, so the state alone must tell this call from the
    // real one. The plus sign is read as a space, hence the check for the number only.
    const foreign = `http://127.0.0.1:${port}/callback?state=guess&error=x&error_description=Call+555-0100`
    expect(await (await fetch(foreign)).text()).not.toContain('555-0100')
    await cloud.browse(opened[0]!)
    expect((await waiting).ack).toMatchObject({ ok: true, accountId: 'acc_ada' })
  })

  test('says what keeps it from beginning', async () => {
    let isAway = true
    const { account, browser } = await startAccount({ intercept: () => (isAway ? 'lost' : undefined) })
    // Hides the outer `signIn`, which goes by mail. Both failures arrive as an answer, not as a
    // rejection.
    const signIn = async () => (await account.startOAuth('GoogleOAuth')).ack.message
    expect(await signIn()).toBe('Could not reach 127.0.0.1 — try again.')
    isAway = false
    browser.isThere = false
    expect(await signIn()).toBe('Could not open your browser.')
  })

  test('one at a time; the system may call the program instead', async () => {
    const { account, cloud, opened } = await startAccount()
    const first = account.startOAuth('GoogleOAuth')
    await expect.poll(() => opened).toHaveLength(1)
    const second = account.startOAuth('AppleOAuth')
    expect((await first).ack).toEqual({ ok: false, cancelled: true })
    await expect.poll(() => opened).toHaveLength(2)
    const state = new URL(opened[1]!).searchParams.get('state')
    // Takes the place of the call to the local port: the host `auth` leads to the same waiting
    // sign-in, found by its state. The unknown code shows that it got as far as the exchange.
    account.handleDeepLink(`vantrel://auth?${new URLSearchParams({ state: state!, code: 'unknown' })}`)
    expect((await second).ack.message).toBe('Wrong code.')
    // Only the second sign-in reached the exchange; the cancelled one never asked for tokens.
    expect(cloud.routes().filter((route) => route.endsWith('/exchange'))).toHaveLength(1)
  })

  test('who goes on without it, or by mail, is not logged in by a page that was left open', async () => {
    const { account, cloud, opened } = await startAccount()
    // Mail counts as leaving too, because `startMagicAuth` cancels a waiting browser sign-in
    // before it does anything else.
    for (const leave of [() => account.cancelOAuth(), () => account.startMagicAuth('ada@example.org')]) {
      const waiting = account.startOAuth('GoogleOAuth')
      await expect.poll(() => opened).toHaveLength(1)
      await leave()
      // `pop` empties the list, so that the next round can wait for a length of one again. The
      // visit may fail, as nobody has to be listening any more.
      await cloud.browse(opened.pop()!).catch(() => {})
      expect([(await waiting).ack.cancelled, account.currentSession]).toEqual([true, null])
    }
  })

  test('a newer one succeeds although the older hears of the cloud later', async () => {
    const { promise: isLate, resolve: answer } = Promise.withResolvers<undefined>()
    const waits = [isLate]
    // The first request takes the promise and hangs on it; later ones find the list empty, get
    // undefined and are answered as usual.
    const intercept = () => waits.pop()
    const { account, cloud, opened } = await startAccount({ intercept })
    const first = account.startOAuth('GoogleOAuth')
    // The first request must have taken the promise before the second sign-in starts, or the wrong
    // one would be late.
    await expect.poll(() => waits).toEqual([])
    const second = account.startOAuth('AppleOAuth')
    await expect.poll(() => opened).toHaveLength(1)
    answer(undefined)
    expect((await first).ack).toEqual({ ok: false, cancelled: true })
    await cloud.browse(opened[0]!)
    expect((await second).ack).toMatchObject({ ok: true })
  })
})

describe('a session', () => {
  test.each<CloudReply>([
    { status: 503 },
    { status: 429 },
    { status: 200 }, // of a hotel's network
    { status: 403 }, // of an office that blocks the cloud
    'lost',
  ])('survives a cloud that is away: %o', async (outage) => {
    let isAway = false
    // Each token ends within the time in which it's renewed before use.
    const { account, restart } = await signIn({ tokenLifetime: 60, intercept: () => (isAway ? outage : undefined) })
    const session = account.currentSession
    isAway = true
    // Null says only that the session couldn't be confirmed; `offline` tells this apart from a
    // session that has ended.
    expect(await account.verifyOrRefreshSessionWithStatus()).toEqual({ session: null, offline: true })
    // The old token hasn't run out yet, so it's still given when renewal fails. With `force` the
    // caller has no use for it and gets null.
    expect(await account.getFreshAuthHeader()).toBe('Bearer access-1')
    expect(await account.getFreshAuthHeader({ force: true })).toBeNull()
    expect(account.currentSession).toBe(session)

    isAway = false
    expect(await account.verifyOrRefreshSessionWithStatus()).toMatchObject({ session: { accessToken: 'access-2' } })
    // The refresh token changes along with the access token, so both must be stored, or the next
    // start would come with a spent one.
    expect(restart().currentSession).toMatchObject({ accessToken: 'access-2', refreshToken: 'refresh-2' })
  })

  test('ends when the cloud has ended it', async () => {
    const { account, authFilePath, cloud, restart } = await signIn()
    const heard: unknown[] = []
    // Added after the sign-in, so the end of the session is the one change it can hear.
    account.onSessionChange((session) => heard.push(session))
    cloud.revoke()
    expect(await account.verifyOrRefreshSessionWithStatus()).toEqual({ session: null, offline: false })
    expect(heard).toEqual([null])
    expect([restart().currentSession, existsSync(authFilePath)]).toEqual([null, false])
  })

  test('is renewed once for all who need it, also for one whose refusal comes late', async () => {
    const late = Promise.withResolvers<undefined>()
    const { account, cloud } = await signIn({
      routes: { 'GET /api/teams': { teams: [] }, 'GET /api/projects': { projects: [] } },
      async intercept({ route, token }) {
        // Refuses only the first token. The answer about projects is held until the renewal is
        // over, so its 401 speaks of a token that has already been replaced.
        if (token !== 'access-1') return
        if (route === 'GET /api/projects') await late.promise
        return { status: 401 }
      },
    })
    const projects = account.cloudApiRequest('GET', '/api/projects', undefined, 'key')
    // The refused request and the forced header need a new token at the same time and must share
    // one renewal.
    const teams = [account.cloudApiRequest('GET', '/api/teams'), account.getFreshAuthHeader({ force: true })]
    expect(await Promise.all(teams)).toEqual([{ ok: true, status: 200, data: { teams: [] } }, 'Bearer access-2'])
    late.resolve(undefined)
    expect(await projects).toMatchObject({ ok: true })
    const keys = cloud.requests
      .filter(({ route }) => route === 'GET /api/projects')
      .map((asked) => asked.idempotencyKey)
    // Sent twice, refused and then repeated, under the same key, by which a server can tell a
    // repeat from a new request.
    expect(keys).toEqual(['key', 'key'])
    expect(cloud.routes().filter((route) => route === 'POST /api/auth/refresh')).toHaveLength(1)
  })

  test.each(['/api/auth/account', '/api/auth/refresh'])(
    'stays ended after a logout while %s is asked',
    async (path) => {
      const asked = Promise.withResolvers<void>()
      const [answered, told] = [Promise.withResolvers<undefined>(), Promise.withResolvers<undefined>()]
      const { account, authFilePath } = await signIn({
        tokenLifetime: path.endsWith('refresh') ? 60 : 3600,
        async intercept({ route }) {
          if (route.endsWith('/logout')) return told.promise
          if (!route.endsWith(path)) return
          asked.resolve()
          return answered.promise
        },
      })
      const check = account.verifyOrRefreshSessionWithStatus()
      await asked.promise
      // Not awaited, as the cloud's answer to the logout is held back until the end. Session and
      // file must be gone already when the call returns its promise.
      const logout = account.logout()
      expect([account.currentSession, existsSync(authFilePath)]).toEqual([null, false])
      answered.resolve(undefined)
      // The answer to the check comes after the logout and must not bring the session back.
      // `offline` is false, because the cloud did answer.
      expect(await check).toEqual({ session: null, offline: false })
      expect([account.currentSession, existsSync(authFilePath)]).toEqual([null, false])
      told.resolve(undefined)
      await logout
    },
  )

  test('sends nothing in the account of the next person', async () => {
    const [asked, answered] = [Promise.withResolvers<void>(), Promise.withResolvers<undefined>()]
    const { account, cloud } = await signIn({
      tokenLifetime: 60,
      async intercept({ body, route }) {
        // Holds only the renewal of the first person's token, so the second person can sign in
        // meanwhile.
        if (!route.endsWith('/refresh') || body.refresh_token !== 'refresh-1') return
        asked.resolve()
        return answered.promise
      },
    })
    const saved = account.cloudApiRequest('POST', '/api/projects', { name: 'Mine' })
    await asked.promise
    await account.startMagicAuth('bob@example.org')
    await account.verifyMagicAuth('', '123456')
    answered.resolve(undefined)
    expect(await saved).toMatchObject({ ok: false })
    // A request that waited for the renewal would now find the second person's token. It has to
    // fail rather than create the project in that account.
    expect(cloud.routes()).not.toContain('POST /api/projects')
  })

  test('is taken over from the file of an earlier version, without its tokens', async () => {
    const { authFilePath, cloud, restart } = await startAccount()
    const older = { origin: cloud.origin, accountId: 'acc_old', accessToken: 'a', refreshToken: 'r', expiresAtMs: 5 }
    writeFileSync(authFilePath, JSON.stringify(older))
    // An expiry long past doesn't keep the session from being loaded; the tokens move from the
    // file to the sealed store.
    expect(restart().currentSession).toMatchObject(older)
    expect(Object.keys(JSON.parse(readFileSync(authFilePath, 'utf8')))).not.toContain('accessToken')
    // The file no longer holds the access token, so this start has to get it from the store.
    expect(restart().currentSession).toMatchObject(older)
  })
})

test('pages get a sync token, and a new one only when it ends', async () => {
  let minted = 0
  // The count goes up before the expiry is worked out: the first token lasts 50 seconds, the
  // second 100, the third 150.
  const mint = () => ({ token: `sync-${++minted}`, accountId: 'acc_ada', expiresAtMs: Date.now() + minted * 50_000 })
  const { account } = await signIn({ routes: { 'POST /api/auth/sync-token': mint } })
  const tokens = []
  for (const force of [false, false, false, true]) tokens.push((await account.getSyncToken(force)).token)
  // With a margin of 60 seconds `sync-1` is too short to be given twice, while `sync-2` is reused.
  // The last call forces `sync-3`, although `sync-2` would still do.
  expect(tokens).toEqual(['sync-1', 'sync-2', 'sync-2', 'sync-3'])
  await account.logout()
  // `sync-3` would last long enough, but the change of session has cleared it.
  expect(await account.getSyncToken(false)).toEqual({ ok: false, message: 'Not logged in.' })
})

test('the browser connects GitHub and calls the program back', async () => {
  const authorizeUrl = 'https://github.example/authorize'
  // The peer names the address `url`; the manager reads that when `authorizeUrl` is absent, and
  // hands it on as `authorizeUrl`.
  const route = { 'POST /api/auth/github/connect': { url: authorizeUrl } }
  const { account, browser, opened } = await signIn({ routes: route })
  let isConnected = false
  account.setGitHubCallbackHandler(() => {
    isConnected = true
  })
  expect(await account.startGitHubConnect()).toEqual({ ok: true, authorizeUrl })
  expect(opened).toEqual([authorizeUrl])
  // The host `github` is enough to call the handler.
  account.handleDeepLink('vantrel://github/callback')
  expect(isConnected).toBe(true)
  browser.isThere = false
  // The cloud gave a good address here too; a browser that fails to open still makes the whole
  // attempt a failure.
  expect(await account.startGitHubConnect()).toEqual({ ok: false, message: 'Could not open your browser.' })
})
