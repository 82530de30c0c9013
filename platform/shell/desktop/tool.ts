import { spawn } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

/** Whether the desktop has this program on its path. */
export function hasTool(name: string, env: NodeJS.ProcessEnv): boolean {
  const extension = process.platform === 'win32' ? '.exe' : ''
  return (env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, name + extension), constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}

export interface ToolResult {
  /** null when the program could not be started or was ended by a signal. */
  code: number | null
  output: string
  error: string
}

/** Runs a program of the desktop to its end, or until `signal`. Its arguments never pass a command shell. */
export function runTool(
  program: string,
  args: string[],
  env: NodeJS.ProcessEnv,
  signal?: AbortSignal,
): Promise<ToolResult> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { env, signal, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true })
    const result = { code: null, output: '', error: '' }
    child.stdout.setEncoding('utf8').on('data', (text) => {
      result.output += text
    })
    child.stderr.setEncoding('utf8').on('data', (text) => {
      result.error += text
    })
    child.on('error', (error) => resolve({ ...result, error: error.message }))
    child.on('close', (code) => resolve({ ...result, code }))
  })
}
