import { basename } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import {
  getLlama,
  type Llama,
  LlamaLogLevel,
  type LlamaModel,
  type LlamaModelOptions,
  NoBinaryFoundError,
} from 'node-llama-cpp'

/** Only prebuilt libraries: a server that starts must neither compile nor download. */
export async function openLlama(): Promise<Llama> {
  try {
    return await getLlama({ build: 'never', progressLogs: false, logLevel: LlamaLogLevel.error, logger: () => {} })
  } catch (error) {
    if (!(error instanceof NoBinaryFoundError)) throw error
    throw new Error('missing packages: there is no library for this machine')
  }
}

/** Fails as a start with this model would, but doesn't read its weights. */
export async function checkModel(path: string): Promise<void> {
  const model = await loadModel(path, { vocabOnly: true })
  await model.dispose()
}

/** Fails with a sentence that says what is wrong with the file. */
export async function loadModel(path: string, options: Omit<LlamaModelOptions, 'modelPath'>): Promise<LlamaModel> {
  const llama = await openLlama()
  const complaints: string[] = []
  llama.logger = (_, message) => void complaints.push(message.trim())
  try {
    return await llama.loadModel({ ...options, modelPath: path })
  } catch (error) {
    const { message, code } = error as NodeJS.ErrnoException
    if (code) throw new Error(`failed to open ${path}: ${message}`)
    // The library tells the reason only to its log, and there a moment after the call has failed.
    await setTimeout(100)
    const reason = complaints[0]?.replace(/^\w+: (error loading model: )?/, '') ?? message
    const isFault = !/out of memory|allocat/i.test(reason)
    throw new Error(`${basename(path)} ${isFault ? 'is not a valid GGUF model' : 'failed to load'}: ${reason}`)
  }
}
