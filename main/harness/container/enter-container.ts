import { hash } from 'node:crypto'
import path from 'node:path'
import type { Effect } from 'effect'
import type { EngineToolError, ShellCreateEvent } from '#platform/engine/index.ts'
import { writeFileAtomic } from '../../base/files/atomic-file.ts'
import { quoteForPosixShell } from '../../base/processes/quote-for-posix-shell.ts'
import type { ContainerBinding } from '../host.ts'
import { toolWork } from '../tools/tool-work.ts'
import { dockerCommandEnv } from './docker.ts'
import { mapHostPathToContainer } from './host-mirror.ts'

/** The shell that a container has. */
const innerShell = 'if [ -x /bin/bash ]; then exec /bin/bash "$@"; else exec /bin/sh "$@"; fi'

/** Changes a command that is about to start so that it runs inside the container: its shell becomes a script that goes there. */
export const enterContainer = (
  shell: ShellCreateEvent,
  container: ContainerBinding,
): Effect.Effect<void, EngineToolError> =>
  toolWork(async () => {
    const { containerName, dockerBin, dockerHost, hostMirrorDir, launcherDir } = container
    const folder = await mapHostPathToContainer(container, shell.cwd)
    const command = [dockerBin, 'exec', '-i', '-w', folder, containerName, '/bin/sh', '-c', innerShell, 'sh']
    const variables = Object.entries(dockerCommandEnv(dockerHost))
    const launcher = [
      '#!/bin/sh',
      ...variables.map(([name, value]) => `export ${name}=${quoteForPosixShell(value)}`),
      `exec ${command.map(quoteForPosixShell).join(' ')} "$@"`,
      '',
    ].join('\n')
    // One for each folder, not for each command.
    const file = path.join(launcherDir, `exec-${hash('sha256', launcher).slice(0, 16)}.sh`)
    await writeFileAtomic(file, launcher, { mode: 0o755 })
    shell.cwd = hostMirrorDir
    shell.shell = file
  })
