import { stat } from 'node:fs/promises'
import { Effect } from 'effect'
import { type EngineSessionMessage, foldToolName } from '#platform/engine/index.ts'
import { numberOf } from '#shared/json/fields.ts'
import { editTargets, pathArgument } from '../core/tool-calls.ts'
import { findFile } from '../core/tracked-files.ts'
import type { CallScene } from './call-scene.ts'

/**
 * Whether a file of which the session remembers nothing, as after a restart, has changed since the agent last knew all of it.
 * One that it has neither read nor written hasn't.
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
  const looks = transcript.flatMap(looksIn)
  const find = async (name: string) => [name, (await findFile(state.cwd, name)).absPath] as const
  const places = new Map(await Promise.all([...new Set(looks.map(({ name }) => name))].map(find)))
  const times = new Map<string, number>()
  for (const { at, isWhole, name } of looks) {
    const file = places.get(name)!
    const before = times.get(file) ?? 0
    // Who has read a part may still not know what has come into the others.
    times.set(file, isWhole ? Math.max(at, before) : before)
  }
  return times
}

interface Look {
  readonly name: string
  readonly at: number
  /** The agent then knew all that the file held. */
  readonly isWhole: boolean
}

function looksIn(message: EngineSessionMessage): readonly Look[] {
  if (message.type !== 'assistant') return []
  return message.content.flatMap((part) => {
    if (part.type !== 'tool' || part.state.status !== 'completed') return []
    const { input, metadata } = part.state
    const tool = foldToolName(part.name)
    const { completed = 0, created, ran = created } = part.time
    const isWhole = !metadata?.[leftUnread] && !metadata?.truncated && (numberOf(input.offset) ?? 1) <= 1
    // Somebody may have saved while it was read.
    if (tool === 'read') return [{ name: pathArgument(input), at: ran, isWhole }]
    return editTargets(tool, input).map((name) => ({ name, at: completed, isWhole }))
  })
}

/** In the metadata of a call that has edited a file of which the agent doesn't know all. */
export const leftUnread = 'leftUnread'
