#!/usr/bin/env node
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { readCommandLine, type ServerOptions } from './command-line.ts'
import { answerRequest, sendJson } from './http-api.ts'
import type { LocalModel } from './local-model.ts'

const MISSING_PACKAGES = 'missing packages'
/** By these Linux offers graphics cards. */
const CARD_FILES = ['/dev/dri', '/dev/nvidiactl', '/dev/dxg']

// The model's packages are imported late, because they may not be installed.
try {
  const options = readCommandLine(process.argv.slice(2))
  if (options === 'probe-hardware') {
    console.log(JSON.stringify(await hardware()))
    process.exit()
  }
  if ('checkedModel' in options) {
    const { checkModel } = await import('./llama.ts')
    await checkModel(options.checkedModel)
    process.exit()
  }
  await serve(options)
} catch (error) {
  const reason = isIncomplete(error) ? MISSING_PACKAGES : (error as Error).message
  // Whoever started this program looks for these words and shows the rest of the line to the user.
  console.error(`quorlix-qwen4-serve: failed to open session: ${reason}`)
  process.exit(1)
}

function isIncomplete(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === 'ERR_MODULE_NOT_FOUND'
}

/** Without its packages the server sees none; whoever asks can still ask the system. */
async function hardware(): Promise<object> {
  // The program asks at each start, and to load the engine takes seconds.
  const hasNoCard = process.platform === 'linux' && !CARD_FILES.some((file) => existsSync(file))
  if (hasNoCard) return { schema_version: 2, ok: false, backend: 'none' }
  try {
    const { describeHardware } = await import('./hardware.ts')
    return await describeHardware()
  } catch (error) {
    if (!isIncomplete(error)) throw error
    return { schema_version: 2, ok: false, backend: 'none', error: `The model server has ${MISSING_PACKAGES}` }
  }
}

async function serve(options: ServerOptions): Promise<void> {
  let model: LocalModel | undefined
  const server = createServer((request, response) => {
    if (model) void answerRequest(model, request, response)
    else sendJson(response, 503, { ok: false, status: 'loading' })
  })
  // Before the model is loaded, which can take minutes: a port in use must show at once.
  server.listen(options.port, options.host)
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo

  const localModel = await import('./local-model.ts')
  model = await localModel.LocalModel.open(options, reportLoading())
  process.on('SIGTERM', endOnce(model))
  const size = `${model.slotCount} × ${model.contextSize} tokens`
  console.error(`${model.name} is ready on http://${options.host}:${port} (${model.engine}, ${size})`)
}

/** Whoever ends the server may say so twice, and gives it some seconds. */
function endOnce(model: LocalModel) {
  let isEnding = false
  return async () => {
    if (isEnding) return
    isEnding = true
    await model.close().catch(console.error)
    process.exit()
  }
}

/** Writes lines that the program which started this one shows to the user while it waits. */
function reportLoading() {
  let last = 0
  return (share: number) => {
    const percent = Math.floor(share * 20) * 5
    if (percent <= last) return
    last = percent
    console.error(`[quorlix-qwen4-status] ${JSON.stringify({ phase: 'Loading model', detail: `${percent}%` })}`)
  }
}
