import type { ChildProcess } from 'node:child_process'
import { setWorking, startHelper } from '../helper-process.ts'
import type { CommandNews, CommandStart } from './command-process.ts'

export interface StartedCommand {
  readonly pid: number
  /** Both are null when nobody knows how it has ended. */
  readonly ended: Promise<Pick<Extract<CommandNews, { type: 'ended' }>, 'exit' | 'signal'>>
}

interface Command {
  readonly started: PromiseWithResolvers<StartedCommand>
  readonly ended: PromiseWithResolvers<Awaited<StartedCommand['ended']>>
}

let helper: ChildProcess | undefined
let lastID = 0
const commands = new Map<number, Command>()

/** Starts a command as the leader of a process group of its own. An agent may want hundreds at once. */
export function startByHelper(start: Omit<CommandStart, 'id'>): Promise<StartedCommand> {
  const id = ++lastID
  const command: Command = { started: Promise.withResolvers(), ended: Promise.withResolvers() }
  commands.set(id, command)
  const starter = openStarter()
  setWorking(starter, true)
  starter.send({ id, ...start } satisfies CommandStart)
  return command.started.promise
}

/** The process that starts commands. The first one would wait for it, so it may be opened as soon as one is to come. */
export function openStarter(): ChildProcess {
  helper ??= openHelper()
  return helper
}

function openHelper(): ChildProcess {
  const opened = startHelper(new URL('./command-process.ts', import.meta.url))
  const hear = (news: CommandNews) => {
    const command = commands.get(news.id)
    if (news.type === 'started') return command?.started.resolve({ pid: news.pid, ended: command.ended.promise })
    if (news.type === 'failed') command?.started.reject(new Error(news.message))
    else command?.ended.resolve(news)
    commands.delete(news.id)
    if (commands.size === 0) setWorking(opened, false)
  }
  opened.on('message', hear)
  // Also after an error. Commands that run go on, but nobody will tell how they end.
  opened.once('close', () => {
    if (helper === opened) helper = undefined
    for (const [id, { started }] of commands) {
      started.reject(new Error('what starts commands has ended. Try again.'))
      hear({ id, type: 'ended', exit: null, signal: null })
    }
  })
  opened.on('error', () => {})
  if (commands.size === 0) setWorking(opened, false)
  return opened
}
