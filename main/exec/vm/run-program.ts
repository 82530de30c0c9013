import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const mostOutput = 8 * 1024 * 1024

/** Fails with what the program said when it fails or takes too long. */
export async function runProgram(program: string, given: readonly string[], limitMs: number): Promise<void> {
  await promisify(execFile)(program, given, { timeout: limitMs, killSignal: 'SIGKILL', maxBuffer: mostOutput })
}
