/*
 * Runs the updater against a local server in place of the cloud and an emitter in place of the
 * shell's updater. Tests of an installed program emit release events and look at the states and at
 * `quitAndInstall`; those of a run from source change the manifest that the server gives.
 * Questions to the person and the agent's work are scripted by each test.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { Events } from '#platform/shell/emitter.ts'
import type { UpdateState } from '#shared/contracts/build.ts'
import { DesktopLogger } from '../../base/logger.ts'
import { classifyUpdateError } from './update-failure.ts'
import { Updater, type UpdaterOptions } from './updater.ts'

const build = {
  channel: 'production',
  version: '1.0.0',
  build: 0,
  commit: '0123abc',
  shortCommit: '0123abc',
  platform: 'linux',
  arch: 'x64',
} as const

/** What the cloud answers when it is asked for the newest commit. */
let manifest: { status: number; latest?: object } = { status: 200 }
/**
 * Reads `manifest` at each request, so a test can change the answer between two checks.
 */
const cloud = createServer((_request, response) => {
  response.writeHead(manifest.status).end(JSON.stringify(manifest))
})
// Port 0 lets the system pick a free one. The server must be listening before `setUp` reads the
// port from it.
beforeAll(() => new Promise<void>((resolve) => cloud.listen(0, '127.0.0.1', resolve)))
afterAll(() => void cloud.close())

interface Program extends Partial<Pick<UpdaterOptions, 'isAgentAtWork' | 'confirmRestart'>> {
  readonly isPackaged: boolean
  readonly channel?: 'dev'
  readonly check?: () => Promise<void>
}

function setUp(program: Program) {
  // Events that the shell's updater would send; a test emits them by hand.
  const releases = new Events<{
    available: [string]
    'not-available': [string]
    downloaded: [string]
    error: [Error]
  }>()
  const quitAndInstall = vi.fn()
  const states: UpdateState[] = []
  const updater = new Updater({
    build: { ...build, ...(program.channel && { channel: program.channel }) },
    isPackaged: program.isPackaged,
    cloudOrigin: `http://127.0.0.1:${(cloud.address() as AddressInfo).port}`,
    shellUpdater: { on: releases.on.bind(releases) as never, check: program.check ?? (async () => {}), quitAndInstall },
    logger: new DesktopLogger(':memory:'),
    onState: (state) => states.push(state),
    isAgentAtWork: program.isAgentAtWork ?? (() => false),
    confirmRestart: program.confirmRestart ?? (async () => false),
  })
  updater.start()
  /** Where a check that a person asked for ends. */
  const check = async () => {
    updater.requestUpdateCheck()
    // Undefined keeps the wait going while the last state is `checking`; the first other state
    // ends it and is returned.
    return vi.waitUntil(() => (states.at(-1)?.status !== 'checking' ? states.at(-1) : undefined))
  }
  return { updater, releases, states, quitAndInstall, check }
}

test('an installed program loads a new version and takes it when the person says so', async () => {
  const { updater, releases, states, quitAndInstall } = setUp({ isPackaged: true })
  updater.requestUpdateCheck()
  releases.emit('available', '1.1.0')
  // Nothing is loaded yet, so this wish leads to another check instead of a restart.
  updater.applyPendingUpdate()
  expect(quitAndInstall).not.toHaveBeenCalled()
  releases.emit('downloaded', '1.1.0')
  updater.requestUpdateCheck()
  // One state for each step above: the request, the found version, the early wish, the finished
  // download, and a request that finds the update ready already.
  expect(states.map(({ status }) => status)).toEqual(['checking', 'updating', 'checking', 'ready', 'ready'])
  expect(updater.currentUpdateState()).toMatchObject({ latestVersion: '1.1.0', canAutoApply: true })
  expect(updater.resolveQuitScope()).toBe('quit')
  updater.applyPendingUpdate()
  expect(quitAndInstall).toHaveBeenCalledOnce()
  // The scope changes with the accepted update, so that the quit that follows is known as a
  // restart.
  expect(updater.resolveQuitScope()).toBe('restart')
})

test('nobody is asked to restart while an agent works, or restarts one that works again by then', async () => {
  // One entry for each time the updater asks whether an agent works.
  const states = ['works', 'rests', 'works', 'works', 'rests', 'rests']
  const seen: string[] = []
  const { quitAndInstall, releases } = setUp({
    isPackaged: true,
    // `push` returns the new length, which is above 0, so the first half merely records the entry
    // and the second gives the answer.
    isAgentAtWork: () => seen.push(states.shift()!) > 0 && seen.at(-1) === 'works',
    confirmRestart: async () => seen.push('says yes') > 0,
  })
  releases.emit('downloaded', '1.1.0')
  await vi.waitFor(() => expect(quitAndInstall).toHaveBeenCalledOnce(), 10_000)
  // The first yes is followed by "works", so it lapses: the updater waits for rest and asks again.
  // After the second yes the agent still rests, and the restart goes ahead.
  expect(seen).toEqual(['works', 'rests', 'says yes', 'works', 'works', 'rests', 'says yes', 'rests'])
})

test('who has said "Later" and then wants the newer version is asked once, when no agent works', async () => {
  const answers = [false, true]
  let isAgentAtWork = false
  const confirmRestart = vi.fn(async () => answers.shift()!)
  const { quitAndInstall, releases, updater } = setUp({
    isPackaged: true,
    isAgentAtWork: () => isAgentAtWork,
    confirmRestart,
  })
  releases.emit('downloaded', '1.1.0')
  // The first answer, "Later", has been taken once `true` is the one left.
  await vi.waitFor(() => expect(answers).toEqual([true]))
  isAgentAtWork = true
  updater.applyPendingUpdate()
  // Wishing twice while the agent works must not lead to two questions.
  updater.applyPendingUpdate()
  isAgentAtWork = false
  await vi.waitFor(() => expect(quitAndInstall).toHaveBeenCalledOnce(), 10_000)
  // Once for the "Later" and once for both wishes together.
  expect(confirmRestart).toHaveBeenCalledTimes(2)
})

test('a newer version that a person wants while an agent works is loaded, and nothing restarts', () => {
  const { updater, releases, states, quitAndInstall } = setUp({ isPackaged: true, isAgentAtWork: () => true })
  // With nothing loaded, the wish starts a check even though an agent works; the work holds back
  // just the restart.
  updater.applyPendingUpdate()
  expect(states.at(-1)).toMatchObject({ status: 'checking' })
  releases.emit('downloaded', '1.1.0')
  updater.applyPendingUpdate()
  expect(quitAndInstall).not.toHaveBeenCalled()
})

// A missing channel is no error for the person: it reads as being up to date, with no detail.
test.for([
  ['ENOTFOUND', { status: 'error', detail: 'Unable to reach update server.' }],
  ['Cannot find channel', { status: 'up_to_date', detail: '' }],
] as const)('a check that fails with "%s" says what it means', async ([message, outcome]) => {
  const { check } = setUp({ isPackaged: true, check: () => Promise.reject(new Error(message)) })
  expect(await check()).toMatchObject(outcome)
})

test('a run from source follows only the commits of its channel', async () => {
  // Without the dev channel a run from source has nothing to follow, and says so instead of
  // comparing versions.
  expect(await setUp({ isPackaged: false }).check()).toMatchObject({ detail: 'Local dev build' })

  const { check } = setUp({ isPackaged: false, channel: 'dev' })
  manifest = { status: 200, latest: { commit: 'fedcba9' } }
  expect(await check()).toMatchObject({ status: 'available', latestCommit: 'fedcba9', canAutoApply: false })
  manifest = { status: 200, latest: { commit: build.commit } }
  expect(await check()).toMatchObject({ status: 'up_to_date' })
  // The server answers well but names no commit, so nothing can be compared and the check counts
  // as failed.
  manifest = { status: 200 }
  expect(await check()).toMatchObject({ status: 'error', detail: 'Update check failed.' })
  // A bad status becomes the message itself, and differs from the 404 that means nothing was
  // published.
  manifest = { status: 500 }
  expect(await check()).toMatchObject({ status: 'error', detail: 'HttpError: 500' })
})

// One row for each rule: address and stack, headers, length, missing feed. In the third, 18 words
// with their spaces make 90 characters, "wor" fills up to 93 and the dots to 96.
test.for([
  ['Download of https://feed.example/a failed\n    at check (x.js)', 'Download of failed'],
  ['no answer Headers: {"a":1}', 'no answer'],
  [`${'word '.repeat(40)}`, `${'word '.repeat(18)}wor...`],
  ['HttpError: 404 nothing there', 'No update published for this channel yet.'],
])('tells a failure without its technical parts', ([text, message]) => {
  expect(classifyUpdateError(text).message).toBe(message)
})
