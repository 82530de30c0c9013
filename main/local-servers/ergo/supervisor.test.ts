/*
 * Checks when the Ergo supervisor starts a server, using a temporary home folder and a small fake
 * program. `supervise` gives each caller a folder and a free port of its own, so a server that
 * already runs on the usual port can't disturb the result. The platform is passed in, so both
 * tests run on any system that can run the fake.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { findFreeLocalPort } from '../../base/processes/free-port.ts'
import { writeServerProgram } from '../server-program.fixture.ts'
import { ErgoLocalSupervisor } from './supervisor.ts'

async function supervise(platform: NodeJS.Platform, env: NodeJS.ProcessEnv = {}) {
  const homeDir = mkdtempSync(path.join(tmpdir(), 'ergo-'))
  const supervisor = new ErgoLocalSupervisor({
    places: { platform, arch: 'arm64', env, homeDir },
    logger: { info() {} },
    defaultPort: await findFreeLocalPort(),
  })
  onTestFinished(async () => {
    // The process goes before the folder that holds its program.
    await supervisor.stop()
    rmSync(homeDir, { recursive: true })
  })
  const write = (file: string) => {
    mkdirSync(path.dirname(path.join(homeDir, '.vantrel', file)), { recursive: true })
    writeFileSync(path.join(homeDir, '.vantrel', file), 'content')
  }
  return { supervisor, homeDir, write }
}

test('the server starts when program, kernels and a whole checkpoint are there', async () => {
  const { supervisor, homeDir, write } = await supervise('darwin')
  // The fake is healthy only if it was given `--serve`, so a successful start also proves that
  // flag.
  writeServerProgram(path.join(homeDir, '.vantrel/bin/quorlix-ergo-metal'), (flags) => ({ ok: '--serve' in flags }))
  write('bin/ergo-kernels.metal')
  // A shard without `qz_card.json` is half a checkpoint and has to count as none.
  write('models/ergo-e32-maya-s/shard-00.qpack')
  await expect(supervisor.ensureServerBaseUrl()).rejects.toThrow('runtime or checkpoint not found')

  // The first folder stays incomplete, so the search must pass over it and take the second name.
  write('models/ergo-32l-e48-maya-s/shard-00.qpack')
  write('models/ergo-32l-e48-maya-s/qz_card.json')
  expect(supervisor.resolvePaths()).toMatchObject({ installed: true, duzezePresent: false })
  const baseUrl = await supervisor.ensureServerBaseUrl()
  expect(baseUrl).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/v1$/)
  // The same address shows that the running server was found again, not replaced.
  expect(await supervisor.ensureServerBaseUrl()).toBe(baseUrl)
})

test('elsewhere only a server whose address is set can be used', async () => {
  const { supervisor } = await supervise('linux')
  expect(supervisor.resolvePaths().supported).toBe(false)
  await expect(supervisor.ensureServerBaseUrl()).rejects.toThrow('runtime or checkpoint not found')
  // The slash at the end must not lead to a double one before `v1`.
  const named = await supervise('linux', { VX_QUORLIX_ERGO_LOCAL_URL: 'http://127.0.0.1:4000/' })
  expect(await named.supervisor.ensureServerBaseUrl()).toBe('http://127.0.0.1:4000/v1')
})
