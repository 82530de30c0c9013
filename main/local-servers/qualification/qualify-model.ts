/*
 * Chooses how a model is tested and returns the receipt. With a `baseUrl` the server may first be
 * asked to test itself; if that gives nothing, its /props are read and the live probes run.
 * Without one, an engine's program is started and its report parsed. All requests to a server
 * share one deadline. Trouble with /qualify or /props is logged and passed over, while a failing
 * program ends in a ModelQualificationError.
 */
import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { booleanOf, type JsonRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { serverRoot } from '../../base/processes/sidecar.ts'
import { postJson, runWithinDeadline, type TestedServer, timeLeft } from './ask-model.ts'
import { parseQualifyJsonReceipt } from './engine-report.ts'
import { probeModel } from './live-probes.ts'
import { ModelQualificationError } from './qualification-error.ts'
import { type QualificationReceipt, type QualifiedSystem, writeReceipt } from './receipt.ts'

/** What is tested: the model of a server that runs, or one that an engine's program tests by itself. */
export interface QualifyOptions extends Partial<Omit<QualifiedSystem, 'weightsSha256'>> {
  readonly weightsSha256: string
  /** For the whole test, at most 90 seconds. */
  readonly timeoutMs?: number

  /**
   * Wins over `sidecarBin` when both are given.
   */
  readonly baseUrl?: string
  /** Whether the model thinks when it's told not to. */
  readonly thinkingMode?: ThinkingMode
  /** The server can read images. */
  readonly visionReady?: boolean
  /** Takes the server's own word when it can test itself. */
  readonly preferSidecarQualifyEndpoint?: boolean
  readonly fetchFn?: typeof fetch

  readonly sidecarBin?: string
  /**
   * This and the paths below go to the engine's program as flags; a running server isn't told of
   * them.
   */
  readonly weightsPath?: string
  readonly loraPath?: string
  readonly mmprojPath?: string
  readonly chatTemplatePath?: string
}

/**
 * Also the words accepted from the server's `thinking_control`. Of these, just 'always' changes
 * how the probes are run.
 */
const thinkingModes = ['enable_thinking', 'always', 'tags', 'none'] as const
type ThinkingMode = (typeof thinkingModes)[number]

const longestTestMs = 90_000

/** Tests a model with this engine and GPU. What it can't do stands in the receipt; only a test that can't be held fails. */
export async function qualifyLocalModel(options: QualifyOptions): Promise<QualificationReceipt> {
  const { baseUrl, sidecarBin, timeoutMs = longestTestMs, fetchFn = fetch } = options
  // Keeps the budget between half a second and 90 seconds: 100 becomes 500, and 200000 becomes
  // 90000.
  const budgetMs = Math.min(Math.max(Math.floor(timeoutMs), 500), longestTestMs)
  // Hashes are trimmed and put in lower case, so that two spellings of one hash describe the same
  // system. Blank texts count as not given.
  const system: QualifiedSystem = {
    weightsSha256: options.weightsSha256.trim().toLowerCase(),
    loraSha256: options.loraSha256?.trim().toLowerCase() || null,
    engineBuild: options.engineBuild?.trim() || 'quorlix-local',
    gpuId: options.gpuId?.trim() || 'gpu0',
    modelId: options.modelId?.trim() || 'qwen4-35b-a3b',
  }
  if (baseUrl) {
    // The deadline is a fixed moment, not a duration for each request. Time spent on a self-test
    // is therefore gone for the probes that follow it.
    const server = { v1Url: ensureV1Suffix(baseUrl), fetch: fetchFn, deadline: performance.now() + budgetMs }
    const told = options.preferSidecarQualifyEndpoint ? await askServerToTestItself(server, system) : null
    return told ?? testServer(server, system, options)
  }
  if (sidecarBin) return runEngineTest(sidecarBin, options, system, budgetMs)
  throw new ModelQualificationError('qualifyLocalModel requires either baseUrl or sidecarBin.')
}

export const ensureV1Suffix = (baseUrl: string): string => `${serverRoot(baseUrl.trim())}/v1`

/** Null when it can't. */
async function askServerToTestItself(server: TestedServer, system: QualifiedSystem) {
  const limit = Math.max(250, timeLeft(server))
  try {
    return await runWithinDeadline(limit, 'Qualification deadline exceeded during /v1/qualify.', async (signal) => {
      // A refusal gives null and bad JSON throws, but both lead the caller to the live probes.
      const response = await postJson(server, `${server.v1Url}/qualify`, {}, signal)
      return response.ok ? parseQualifyJsonReceipt(await response.json(), system) : null
    })
  } catch (error) {
    logNonFatalError('modelQualification.sidecarQualifyFallback', error)
    return null
  }
}

async function testServer(server: TestedServer, system: QualifiedSystem, options: QualifyOptions) {
  const start = performance.now()
  const props = await readProps(server)
  // `system` already holds a default build, so the option is read again to tell a given build from
  // that default. Otherwise the default would hide what the server reports.
  const tested = {
    ...system,
    engineBuild: options.engineBuild?.trim() || textOf(props.engine_build) || system.engineBuild,
  }
  // An unknown word from the server leaves this undefined, and the model is then treated as one
  // that doesn't always think.
  const thinkingMode = options.thinkingMode ?? thinkingModes.find((mode) => mode === props.thinking_control)
  const findings = await probeModel(server, {
    modelId: system.modelId,
    alwaysThinks: thinkingMode === 'always',
    visionReady: options.visionReady ?? booleanOf(props.vision_ready) ?? false,
  })
  // The time includes the reading of /props, as the clock starts before it.
  return writeReceipt(tested, { ...findings, durationMs: performance.now() - start })
}

/** What the server says of itself; nothing when it says nothing. */
async function readProps(server: TestedServer): Promise<JsonRecord> {
  // Between 200 ms and 2 s, so a silent /props can't use up the budget: with 90 s left it gets 2
  // s, with 50 ms left still 200 ms.
  const limit = Math.min(2000, Math.max(200, timeLeft(server)))
  try {
    return await runWithinDeadline(limit, 'Qualification /props introspection deadline exceeded.', async (signal) => {
      const response = await server.fetch(`${serverRoot(server.v1Url)}/props`, { signal })
      return (response.ok && recordOf(await response.json())) || {}
    })
  } catch (error) {
    logNonFatalError('modelQualification.propsFallback', error)
    return {}
  }
}

/** The program writes its report into a file, or else says it. */
async function runEngineTest(program: string, options: QualifyOptions, system: QualifiedSystem, timeout: number) {
  // Process id and random bytes keep tests that run at once from sharing a file.
  const reportFile = path.join(tmpdir(), `vx-qualify-${process.pid}-${randomBytes(6).toString('hex')}.json`)
  // A path that isn't given drops its flag too, so the program doesn't see a flag without a value.
  const flag = (name: string, value: string | undefined) => (value ? [name, value] : [])
  const args = [
    ...flag('--qualify-json', reportFile),
    ...flag('--model', options.weightsPath),
    ...flag('--lora', options.loraPath),
    ...flag('--mmproj', options.mmprojPath),
    ...flag('--chat-template-file', options.chatTemplatePath),
  ]
  try {
    // Rejects when the program exits with an error or is stopped at the timeout, so a report
    // written before that isn't read.
    const { stdout } = await promisify(execFile)(program, args, { timeout, windowsHide: true })
    return parseQualifyJsonReceipt(await readFile(reportFile, 'utf8').catch(() => stdout), system)
  } catch (cause) {
    throw new ModelQualificationError(messageOf(cause), { cause })
  } finally {
    // Runs after the report has been read. `force` accepts that there may be no file, and other
    // errors are just logged, since a rejection in `finally` would replace the receipt or the real
    // error.
    await rm(reportFile, { force: true }).catch((error) => logNonFatalError('modelQualification.rmTmpOut', error))
  }
}
