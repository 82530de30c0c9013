import { readFile } from 'node:fs/promises'
import { userInfo } from 'node:os'
import { desktopShell } from '../shell.ts'
import { runProgramForText } from './program-text.ts'

/**
 * Whether the program that listens at a port of this computer belongs to the person who runs us. Any user of the computer
 * can take a port that is known, and would be told every prompt.
 */
export async function isOwnListener(port: number): Promise<boolean> {
  if (process.platform === 'win32') return isOwnOnWindows(port)
  const uid = process.getuid?.()
  if (process.platform !== 'linux') {
    const found = await runProgramForText('lsof', ['-nP', `-iTCP:${port}`, '-sTCP:LISTEN', '-Fu'])
    return found.split('\n').some((line) => line === `u${uid}`)
  }
  const tables = await Promise.all(['tcp', 'tcp6'].map((name) => readFile(`/proc/net/${name}`, 'utf8').catch(() => '')))
  const owners = tables.flatMap((table) => listenersIn(table, port))
  return owners.length > 0 && owners.every((owner) => owner === uid)
}

const listening = '0A'

/** The owners of the sockets that listen at a port, as the system's table has them. */
export function listenersIn(table: string, port: number): number[] {
  const place = `:${port.toString(16).toUpperCase().padStart(4, '0')}`
  return table
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .filter(([, local = '', , state]) => local.endsWith(place) && state === listening)
    .map((columns) => Number(columns[7]))
}

async function isOwnOnWindows(port: number): Promise<boolean> {
  const processes = listeningProcessesIn(await runProgramForText('netstat', ['-ano']), port)
  const answers = await Promise.all(processes.map((id) => isOwnProcess(id, port)))
  return answers.length > 0 && answers.every(Boolean)
}

/** The numbers of the processes that listen at a port, as `netstat -ano` tells them in whatever language. */
export function listeningProcessesIn(table: string, port: number): string[] {
  const found = table
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .filter(([, local = '', remote = '']) => local.endsWith(`:${port}`) && /^(0\.0\.0\.0|\[::\]):0$/.test(remote))
  return [...new Set(found.map((columns) => columns.at(-1) ?? ''))]
}

async function isOwnProcess(id: string, port: number): Promise<boolean> {
  const filters = ['/FI', `PID eq ${id}`, '/FI', `USERNAME eq ${userInfo().username}`]
  const found = await runProgramForText('tasklist', [...filters, '/FO', 'CSV', '/NH'])
  return found.trim() ? found.includes(`"${id}"`) : isOwnAsTold(id, port)
}

/** What the person has said, by the process's number. */
const told = new Map<string, Promise<boolean>>()

/** Some systems don't let programs ask whose a process is. */
function isOwnAsTold(id: string, port: number): Promise<boolean> {
  const answer =
    told.get(id) ??
    desktopShell.dialogs
      .message(null, {
        kind: 'warning',
        title: 'Model server',
        message: `Is the program at port ${port} yours?`,
        detail:
          'If it is a model server, agents send it all that you tell them. Another user of this computer may run it.',
        buttons: ['It is mine', "Don't use it"],
        defaultId: 1,
        cancelId: 1,
      })
      .then((button) => button === 0)
  told.set(id, answer)
  return answer
}
