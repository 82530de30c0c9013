import { execFile } from 'node:child_process'

/** What a small program of the system prints; "" when it isn't there, fails or takes long. */
export const runProgramForText = (program: string, args: readonly string[], timeout = 3000): Promise<string> =>
  new Promise((resolve) => {
    execFile(program, args, { timeout, windowsHide: true }, (_, output) => resolve(output ?? ''))
  })
