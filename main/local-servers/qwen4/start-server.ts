/*
 * Starts the model server and turns a failure into a message for people. `startServer` plans what
 * to serve, stops the earlier process, launches on a free port and waits for the health report
 * that the returned `ActiveServer` is built from. `startWithoutBadAdapter` wraps it and tries once
 * more without the adapter if that seems to be at fault. Cancelling through `signal` ends both
 * without another attempt.
 */
import path from 'node:path'
import { messageOf } from '#shared/text/message-of.ts'
import type { DesktopLogger } from '../../base/logger.ts'
import { type HttpSidecarSupervisor, localRoot } from '../../base/processes/sidecar.ts'
import type { SearchPlaces } from '../../models/search-places.ts'
import type { ActiveServer } from './active-server.ts'
import type { Qwen4Health } from './health.ts'
import { qwen4Launch } from './launch.ts'
import type { InstalledQwen4 } from './paths.ts'
import { servedModel } from './served-model.ts'
import { planServing, type Qwen4Choices } from './serving.ts'
import { diagnoseQwen4StartupFailure } from './startup-failure.ts'
import { parseRepackProgress, type Qwen4StartupStatus } from './startup-status.ts'

export interface StartOptions {
  readonly sidecar: HttpSidecarSupervisor<Qwen4Health, string>
  readonly places: SearchPlaces
  readonly logger: Pick<DesktopLogger, 'info' | 'warn'>
  /** Otherwise the processor does the work. */
  readonly usesGpu: boolean
  /** What people are told while it starts. */
  readonly phase: string
  readonly onStatus: (status: Qwen4StartupStatus) => void
  readonly onExit: () => void
  readonly signal: AbortSignal
}

const serverNames = { cuda: 'CUDA server', metal: 'Metal 4 server', none: 'server' }

/** Fails with a message for people. */
export async function startServer(
  paths: InstalledQwen4,
  choices: Qwen4Choices,
  options: StartOptions,
): Promise<ActiveServer> {
  const { sidecar, places, logger, phase, usesGpu, onStatus, onExit, signal } = options
  const serving = planServing(paths, choices, logger)
  // The backend is named only when the graphics card is used; otherwise it is plainly "server".
  const server = serverNames[usesGpu ? paths.backend : 'none']
  const size = serving.contextTokens.toLocaleString('en')
  onStatus({ phase, detail: `Launching ${server} (${size} ctx)` })
  // Most uses of a log line end here without a status: only what `parseRepackProgress` understands
  // is passed on.
  const onLogLine = (line: string) => {
    const status = parseRepackProgress(line)
    if (status) onStatus(status)
  }
  try {
    // One that no longer answers may still be there.
    await sidecar.stopProcess()
    const launch = await qwen4Launch(paths, serving, await sidecar.findFreePort(), places)
    const health = await sidecar.spawnAndWaitForHealth({ ...launch, onLogLine, onExit }, signal)
    const root = localRoot(launch.port)
    logger.info('quorlix', `Spawned ${sidecar.name} on ${root}/v1 (pid=${sidecar.savedPid})`)
    // The server may settle on another context than was asked for, and then its own figure holds.
    const contextTokens = health.ctx ?? serving.contextTokens
    return { root, health, model: servedModel(health), contextTokens, adapter: serving.adapter, serving }
  } catch (error) {
    // A cancelled start is no fault of the server, so its error goes on unchanged, without advice
    // or retry.
    if (signal.aborted) throw error
    const message = messageOf(error)
    // With `modelDrafts` set, `planServing` gives no `mtpPath`, so this condition can't hold a
    // second time and the recursion ends after one retry.
    if (serving.mtpPath && /already has a NextN MTP block/i.test(message)) {
      return startServer(paths, { ...choices, modelDrafts: true }, options)
    }
    // The cause keeps the original words, which `blamesAdapter` needs because the advice may leave
    // them out.
    throw new Error(diagnoseQwen4StartupFailure(message), { cause: error })
  }
}

/** The same for an adapter of the settings: if the server can't load it, it starts without, and `onLeftOut` hears why. */
export async function startWithoutBadAdapter(
  paths: InstalledQwen4,
  choices: Qwen4Choices,
  options: StartOptions,
  onLeftOut: (adapterPath: string, notice: string) => void,
): Promise<ActiveServer> {
  try {
    return await startServer(paths, choices, options)
  } catch (error) {
    const { adapter } = choices
    if (!adapter || options.signal.aborted || !blamesAdapter(error, adapter.path)) throw error
    const notice = withoutAdapter(adapter.path, messageOf(error))
    options.onStatus({ phase: options.phase, detail: notice })
    const server = await startServer(paths, { ...choices, adapter: null }, options)
    // Called after the second start has succeeded. If that fails as well, its error is thrown and
    // nobody hears that the adapter was left out.
    onLeftOut(adapter.path, notice)
    return server
  }
}

export const withoutAdapter = (adapterPath: string, reason: string): string =>
  `Running without the adapter ${path.basename(adapterPath)}: ${reason}`

/** The server's last words tell which file it couldn't load. */
function blamesAdapter(error: unknown, adapterPath: string): boolean {
  const text = error instanceof Error ? `${error.message}\n${messageOf(error.cause)}` : ''
  // Words that merely begin so, such as "adapters", count too. The file's name is compared
  // exactly, with upper and lower case.
  return /\b(lora|adapter)/i.test(text) || text.includes(path.basename(adapterPath))
}
