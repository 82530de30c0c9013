import { homedir } from 'node:os'
import path from 'node:path'
import type { ContainerBinding } from '../host.ts'
import { type ProgramEnd, type ProgramOptions, runProgram } from './run-program.ts'

/** Programs that are started from the desktop don't know where people install such tools. */
const usualFolders = ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin', '/bin']

/** What the program that talks to the container service needs to find in its environment. */
export function dockerCommandEnv(dockerHost = ''): Readonly<Record<string, string>> {
  const folders = [process.env.PATH, ...usualFolders, path.join(homedir(), '.local', 'bin')]
  const service = dockerHost.trim()
  return {
    PATH: folders.filter(Boolean).join(':'),
    ...(service && { DOCKER_HOST: service, DOCKER_CONTEXT: 'default' }),
  }
}

/** Runs a shell script in a container. Its arguments stand apart from it, so that no path can become a command. */
export function runInContainer(
  { containerName, dockerBin, dockerHost }: ContainerBinding,
  script: string,
  args: readonly string[],
  options: Pick<ProgramOptions, 'input' | 'signal'> = {},
): Promise<ProgramEnd> {
  const withInput = options.input === undefined ? [] : ['-i']
  const command = ['exec', ...withInput, containerName, '/bin/sh', '-c', script, 'sh', ...args]
  return runProgram(dockerBin, command, { ...options, env: { ...process.env, ...dockerCommandEnv(dockerHost) } })
}
