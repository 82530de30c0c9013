import { Effect } from 'effect'
import { EngineToolError, type ShellCreateEvent } from '#platform/engine/index.ts'
import type { ContainerBinding } from '../host.ts'

/** Changes a command that is about to start so that it runs inside the container. */
export const enterContainer = (
  _shell: ShellCreateEvent,
  { containerName }: ContainerBinding,
): Effect.Effect<void, EngineToolError> =>
  Effect.fail(new EngineToolError({ message: `Commands can't be run in the container ${containerName} yet.` }))
