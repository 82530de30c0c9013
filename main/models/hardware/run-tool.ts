import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

/** What a program prints. Fails when it doesn't end in time, or ends badly. */
export async function runTool(
  program: string,
  args: readonly string[],
  options: { readonly timeout: number; readonly env: NodeJS.ProcessEnv },
): Promise<string> {
  const { stdout } = await promisify(execFile)(program, args, { ...options, windowsHide: true })
  return stdout
}
