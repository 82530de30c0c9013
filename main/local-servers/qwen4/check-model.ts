import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { runTool } from '../../models/hardware/run-tool.ts'
import { diagnoseQwen4StartupFailure } from './startup-failure.ts'

const limitMs = 30_000

/**
 * Lets the server's program look at a model file. Fails for one that it can't run, with a message for people. A program of
 * another make may not know the question, and then only a start can tell.
 */
export async function refuseUnknownModel(file: string, program: string | null, env: NodeJS.ProcessEnv): Promise<void> {
  if (!program) return
  try {
    await runTool(program, ['--check-model', file], { timeout: limitMs, env })
  } catch (error) {
    const said = (error as { readonly stderr?: string }).stderr ?? messageOf(error)
    if (said.includes('is not a valid GGUF model')) throw new Error(diagnoseQwen4StartupFailure(said))
    logNonFatalError('qwen4-local', error, 'check-model')
  }
}
