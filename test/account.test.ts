/*
 * Follows a login through restarts, outages, revocation and local work, in the real program
 * against a cloud peer. Home folder and cloud are shared by the tests, while each start makes a
 * new program that finds the login the last one kept. The page records the login states it is
 * told, and the tests compare that whole history since the start.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type CloudPeer, type CloudPeerOptions, startCloudPeer } from '#test/peers/cloud.ts'
import { type RunningProgram, startProgram } from './program.ts'

let home: string
let cloud: CloudPeer
let program: RunningProgram
/**
 * What the cloud does instead of answering: a status, or a promise that keeps the request waiting.
 * Undefined, at once or from the promise, lets the request through.
 */
let outage: CloudPeerOptions['intercept']
beforeAll(async () => {
  home = await mkdtemp(path.join(tmpdir(), 'vantrel-account-'))
  cloud = await startCloudPeer({
    // Looks the variable up at each request, so a test can change the outage while the program
    // runs.
    intercept: (request) => outage?.(request),
    routes: { 'GET /api/credits/status': { balance: 7 } },
  })
})
// The outage ends first, so that quitting doesn't have to wait for a cloud that is silent.
afterEach(async () => {
  outage = undefined
  await program.quit()
})
afterAll(async () => {
  await cloud.close()
  await rm(home, { recursive: true, maxRetries: 5 })
})

/**
 * Listens before it asks for the state, or the answer could be missed. `states` leaves out repeats
 * and `timesTold` counts them: signed_in, signed_in, signed_out gives two states and three times.
 */
async function start() {
  program = await startProgram(home, { VANTREL_API_ORIGIN: cloud.origin, VX_CLOUD_ORIGIN: cloud.origin })
  await program.run(`(() => {
    window.states = []
    window.timesTold = 0
    VantrelDesktop.agent.onEvent(({ kind, state }) => {
      if (kind !== 'auth') return
      timesTold++
      if (state !== states.at(-1)) states.push(state)
    })
    VantrelDesktop.agent.postMessage({ method: 'getAuth' })
  })()`)
}

/**
 * Sends a request into the program and waits for the result with the same id. The method's name is
 * the id, so two calls of one method must not overlap, or both would take the first answer.
 */
const call = (method: string, params = {}) =>
  program.run<Record<string, unknown>>(`new Promise((resolve) => {
    VantrelDesktop.agent.onRpc(({ id, result }) => id === '${method}' && resolve(result))
    VantrelDesktop.agent.postMessage({ method: '${method}', id: '${method}', ...${JSON.stringify(params)} })
  })`)

const accountChecks = () => cloud.routes().filter((route) => route === 'GET /api/auth/account').length

const menu = '[data-testid="app-account-menu-trigger"]'
const menuText = () =>
  program.run<string | undefined>(`document.querySelector('[data-testid="sidebar-account-menu-popup"]')?.innerText`)
const isMenuOpen = async () => Boolean(await menuText())
const openMenu = async () => {
  await expect.poll(() => program.run(`document.querySelector('${menu}') !== null`)).toBe(true)
  await program.run(`document.querySelector('${menu}').click()`)
  await expect.poll(isMenuOpen).toBe(true)
}

/** Waits until the page was told this. */
const hears = (...expected: string[]) => expect.poll(() => program.run<string[]>('states')).toEqual(expected)

test('an account stays signed in over restarts and outages, until the person signs out', async () => {
  await start()
  expect(await call('creditsStatus')).toEqual({ ok: false, error: 'Not logged in.' })
  await call('authMagicStart', { email: 'ada@example.org' })
  expect(await call('authMagicVerify', { code: '123456' })).toMatchObject({ ok: true, accountId: 'acc_ada' })
  await hears('local_only', 'signed_in')
  await program.quit()

  // Keeps every request of the next start waiting until the test resolves it, after which the
  // cloud answers normally.
  const silence = Promise.withResolvers<undefined>()
  outage = () => silence.promise
  await start()
  await hears('signed_in') // nobody waits for a cloud that says nothing
  await openMenu()
  // A confirmed login doesn't change the state, so only this count can show that the cloud's
  // answer has arrived.
  const timesTold = await program.run<number>('timesTold')
  silence.resolve(undefined)
  // While the cloud is asked, nobody asks it once more.
  await expect.poll(() => program.run<number>('timesTold')).toBeGreaterThan(timesTold)
  // The model's route denies the login while the account check merely fails. Only a clear answer
  // about the account may end it, so the person stays signed in.
  outage = ({ route }) => ({ status: route.endsWith('/inference') ? 401 : 503 })
  await program.run(`VantrelDesktop.agent.postMessage({ method: 'networkOnline' })`)
  // One check from the start, one from being online again; opening the menu added none.
  await expect.poll(accountChecks).toBe(2)
  await program.run(`VantrelDesktop.agent.postMessage({ method: 'submit', id: '1', text: 'Hi.' })`)
  // The 401 for the prompt makes the program ask about the account a third time.
  await expect.poll(accountChecks).toBe(3)
  outage = undefined
  expect(await call('creditsStatus')).toEqual({ ok: true, balance: 7 })
  expect(await isMenuOpen()).toBe(true) // nor is disturbed by its answer
  await call('authLogout')
  await hears('signed_in', 'signed_out', 'local_only')
  await program.quit()
  expect(cloud.routes()).toContain('POST /api/auth/logout')

  // Read after the program has quit, so that the log is complete.
  const log = await readFile(path.join(home, '.config/vantrel/logs/desktop.log'), 'utf8')
  expect(log).toContain('Session verified')
  expect(log).not.toMatch(/access-|refresh-/)
})

test('a login that the cloud has ended is gone at the start, and at the next one', async () => {
  await start()
  await call('authMagicStart', { email: 'ada@example.org' })
  await call('authMagicVerify', { code: '123456' })
  await program.quit()

  cloud.revoke()
  const late = Promise.withResolvers<undefined>()
  // Held back so that the page first shows the stored login, and the refusal comes visibly later.
  outage = () => late.promise
  await start()
  await hears('signed_in')
  late.resolve(undefined)
  await hears('signed_in', 'signed_out')
  const text = () => program.run<string>('document.body.innerText')
  await expect.poll(text).toContain('Your session has ended.')
  await program.quit()
  await start()
  // No "signed_in" comes before it this time: the ended login was not kept.
  await hears('signed_out')
})

test('who has chosen to work locally does so after a restart, and can go back to the account', async () => {
  await start()
  await call('authMagicStart', { email: 'ada@example.org' })
  await call('authMagicVerify', { code: '123456' })
  await call('enterLocalOnly')
  await program.quit()

  // The number of requests so far; a start in local mode must add none.
  const asked = cloud.requests.length
  await start()
  await hears('local_only')
  expect(cloud.requests.length).toBe(asked)
  await openMenu()
  expect(await menuText()).toContain('Log out') // or the next person at the computer would be in the account
  await call('exitLocalOnly')
  await hears('local_only', 'signed_in')
  cloud.revoke()
  // Any call that needs the account may be the one that discovers the revocation.
  await call('creditsStatus')
  await hears('local_only', 'signed_in', 'signed_out')
})
