import { readlink, stat } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { type EngineSessionMessage, foldToolName, resolveLinks } from '#platform/engine/index.ts'
import { numberOf } from '#shared/json/fields.ts'
import { isInside } from '../../exec/workspace/paths.ts'
import { editTargets, pathArgument } from '../core/tool-calls.ts'
import type { FilePlace } from '../core/tracked-files.ts'
import type { CallScene } from './call-scene.ts'

/**
 * Whether a file of which the session remembers nothing, as after a restart, has changed since the agent last knew all of it.
 * One that it has neither read nor written hasn't.
 */
export async function hasChangedSince(scene: CallScene, { absPath, relPath }: FilePlace): Promise<boolean> {
  const { state } = scene
  state.lastKnownAt ??= await readTimes(scene)
  const timeOf = (file: string) => state.lastKnownAt?.get(folded(file))
  const knownAt = timeOf(absPath) ?? timeOf(path.resolve(state.cwd, relPath))
  if (knownAt === undefined) return false
  // What is copied or moved there brings the time of its own last change along.
  const { ctimeMs, mtimeMs } = await stat(absPath)
  return Math.floor(Math.max(ctimeMs, mtimeMs)) > knownAt
}

/** On Windows `d:\a.txt` and `D:\A.txt` are one file. */
const folded = (file: string) => (process.platform === 'win32' ? file.toLowerCase() : file)

async function readTimes({ harness, sessionId, state }: CallScene): Promise<ReadonlyMap<string, number>> {
  const transcript = await Effect.runPromise(harness.engine.session.context({ sessionID: sessionId }))
  const looks = transcript.flatMap(looksIn)
  const home = await resolveLinks(state.cwd)
  const find = async (name: string) => [name, folded(await placeNamed(state.cwd, home, name))] as const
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

/**
 * Where a file lies that the transcript names. Outside the project its name has to do: it may be on a drive that is gone, and
 * a few who wait there for an answer hold up the whole program. `home` is the real path of the folder.
 */
async function placeNamed(folder: string, home: string, name: string): Promise<string> {
  const named = path.resolve(folder, name)
  const file = isInside(folder, named) ? path.join(home, path.relative(folder, named)) : named
  return (await leadsOut(home, file)) ? named : resolveLinks(file)
}

const mostLinks = 20

/** Reads where links lead, and never looks behind one that leaves the project. */
async function leadsOut(home: string, file: string, passed = 0): Promise<boolean> {
  if (!isInside(home, file) || passed === mostLinks) return true
  let place = home
  for (const name of path.relative(home, file).split(path.sep)) {
    place = path.join(place, name)
    const target = await readlink(place).catch(() => '')
    if (target) {
      return leadsOut(home, path.resolve(path.dirname(place), target, path.relative(place, file)), passed + 1)
    }
  }
  return false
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
