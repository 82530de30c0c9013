import type { ChildProcess } from 'node:child_process'
import { setWorking, startHelper } from '#platform/engine/helper-process.ts'
import type { GitAnswer, GitCommand, GitEnd, GitQuestion } from './git-process.ts'

let helper: ChildProcess | undefined
let lastID = 0
const open = new Map<number, PromiseWithResolvers<GitEnd>>()

/** Runs git by a helper: one look at a repository starts it several times, and submodules want a look each. */
export function startGit({ options, ...command }: GitCommand): Promise<GitEnd> {
  const id = ++lastID
  const call = Promise.withResolvers<GitEnd>()
  open.set(id, call)
  helper ??= openHelper()
  setWorking(helper, true)
  // The login shell may have told of more folders with programs since the helper began.
  const env = { PATH: process.env.PATH, ...options.env }
  helper.send({ id, command: { ...command, options: { ...options, env } } } satisfies GitQuestion)
  return call.promise
}

function openHelper(): ChildProcess {
  const opened = startHelper(new URL('./git-process.ts', import.meta.url))
  opened.on('message', ({ id, end }: GitAnswer) => {
    open.get(id)?.resolve(end)
    open.delete(id)
    if (open.size === 0) setWorking(opened, false)
  })
  // Also after an error.
  opened.once('close', () => {
    helper = undefined
    for (const { reject } of open.values()) reject(new Error('What runs git has ended. Try again.'))
    open.clear()
  })
  opened.on('error', () => {})
  return opened
}
