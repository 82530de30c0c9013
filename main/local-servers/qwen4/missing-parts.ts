import { mkdir } from 'node:fs/promises'
import { NO_LOCAL_MODEL } from '#shared/contracts/local-model.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { IncompleteQwen4 } from './paths.ts'

interface Expected {
  /** The file that the environment names. It isn't there. */
  readonly namedFile?: string
  /** A server of the person's own that has answered until now. */
  readonly goneServer?: string
  /** Where one is looked for. */
  readonly port: number
}

const others =
  'Then send your prompt again. For a new chat, a provider key in the settings or a cloud account will do as well.'
const details =
  'Local Qwen4 35B-A3B runtime or GGUF checkpoint not found ' +
  '(expected ~/.vantrel/models/qwen4-35b-a3b and quorlix-qwen4-serve).'

const noServer = 'No model server for this computer'

/** Nothing has failed here: there is no model, or nothing that could run one. */
export const hasNothingLocal = (reason: string): boolean =>
  [NO_LOCAL_MODEL, noServer].some((beginning) => reason.startsWith(beginning))

/** Why no server can be started here, and what to do about it. When only the model is missing, makes its place. */
export async function missingParts(paths: IncompleteQwen4, expected: Expected): Promise<Error> {
  const { binaryPath, kernelsPath, modelDir } = paths
  const modelPlace = binaryPath && kernelsPath ? modelDir : null
  if (modelPlace) {
    await mkdir(modelPlace, { recursive: true }).catch((error) => logNonFatalError('qwen4-local', error, modelPlace))
  }
  return new Error([...adviceOf(expected, modelPlace), others, details].join('\n'))
}

/** The first line has no more than ten words: a failed turn shows no more at once. */
function adviceOf({ namedFile, goneServer, port }: Expected, modelPlace: string | null): string[] {
  const put = `put a GGUF file into ${modelPlace}`
  const orPut = modelPlace ? [`Or ${put}`] : []
  if (goneServer) return [`The model server at ${goneServer} has gone: start it again`, ...orPut]
  if (!modelPlace) return [`${noServer}: run one at port ${port}`]
  if (namedFile) return [`No model at ${namedFile}: correct VX_QUORLIX_QWEN4_MODEL_PATH`, ...orPut]
  return [`${NO_LOCAL_MODEL}: ${put}`]
}
