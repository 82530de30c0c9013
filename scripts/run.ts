import { type ChildProcess, spawn } from 'node:child_process'
import { constants } from 'node:os'
import path from 'node:path'
import { root } from './project.ts'

export interface Ended {
  /** As a shell counts it: 0 when all went well. */
  code: number
  /** Standard output and error, unless they were only shown. */
  output: string
}

const running = new Set<ChildProcess>()

/** Runs a script, named from the project's root, on the Node that runs this, and tells how it ended. */
export function run(script: string, args: string[], show: 'show' | 'keep' | 'both'): Promise<Ended> {
  const child = spawn(process.execPath, [path.join(root, script), ...args], {
    cwd: root,
    stdio: show === 'show' ? 'inherit' : ['ignore', 'pipe', 'pipe'],
  })
  running.add(child)
  const output: string[] = []
  for (const stream of [child.stdout, child.stderr]) {
    stream?.setEncoding('utf8').on('data', (text) => {
      output.push(text)
      if (show === 'both') process.stdout.write(text)
    })
  }
  return new Promise((resolve, reject) => {
    child.on('error', reject)
    child.on('close', (code, signal) => {
      running.delete(child)
      resolve({ code: code ?? 128 + constants.signals[signal!], output: output.join('') })
    })
  })
}

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.on(signal, () => {
    if (running.size === 0) process.exit(128 + constants.signals[signal])
    for (const child of running) child.kill(signal)
  })
}
