import { stat } from 'node:fs/promises'
import { Effect } from 'effect'
import { type EngineSessionMessage, foldToolName } from '#platform/engine/index.ts'
import { editTargets, pathArgument } from '../core/tool-calls.ts'
import { findFile } from '../core/tracked-files.ts'
import type { CallScene } from './call-scene.ts'

/**
 * Whether a file of which the session remembers nothing, as after a restart, has changed since the agent has last read or
 * written it. One that it has done neither with hasn't.
 */
export async function hasChangedSince(scene: CallScene, absPath: string): Promise<boolean> {
  scene.state.lastKnownAt ??= await readTimes(scene)
  const knownAt = scene.state.lastKnownAt.get(absPath)
  if (knownAt === undefined) return false
  // What is copied or moved there brings the time of its own last change along.
  const { ctimeMs, mtimeMs } = await stat(absPath)
  return Math.floor(Math.max(ctimeMs, mtimeMs)) > knownAt
}

async function readTimes({ harness, sessionId, state }: CallScene): Promise<ReadonlyMap<string, number>> {
  const transcript = await Effect.runPromise(harness.engine.session.context({ sessionID: sessionId }))
  const named = new Map(transcript.flatMap(filesIn))
  const places = [...named].map(async ([name, at]) => [(await findFile(state.cwd, name)).absPath, at] as const)
  return new Map((await Promise.all(places)).sort(([, a], [, b]) => a - b))
}

function filesIn(message: EngineSessionMessage): readonly (readonly [string, number])[] {
  if (message.type !== 'assistant') return []
  return message.content.flatMap((part) => {
    if (part.type !== 'tool' || part.state.status !== 'completed' || part.state.metadata?.[leftUnread]) return []
    const { input } = part.state
    const tool = foldToolName(part.name)
    const { completed = 0, created, ran = created } = part.time
    // Somebody may have saved while it was read.
    if (tool === 'read') return [[pathArgument(input), ran] as const]
    return editTargets(tool, input).map((name) => [name, completed] as const)
  })
}

/** In the metadata of a call that has edited a file and knows no more of it than that. */
export const leftUnread = 'leftUnread'
