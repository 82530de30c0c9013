import { homedir } from 'node:os'
import path from 'node:path'
import type { EngineToolResult } from '#platform/engine/index.ts'
import { holdsKeys, kindOfFile, type Places, placesHere } from '../../exec/effects/places.ts'
import { secretFolders } from '../../exec/sandbox/host-shell-sandbox.ts'
import { isInside } from '../../exec/workspace/paths.ts'
import { pathArgument } from '../core/tool-calls.ts'
import type { EndedCall } from './call-outcome.ts'
import { type CallScene, placeOf } from './call-scene.ts'

const note = '(Matches in places with keys or passwords are left out.)'

/** Leaves out what a search has found in places with keys, which a home folder has. */
export function withoutPrivateMatches(scene: CallScene, { input }: EndedCall, result: EngineToolResult) {
  const { container, isRemote, state } = scene
  if (container || isRemote || typeof result.content !== 'string') return result
  const places = placesHere([state.cwd], secretFolders(homedir()))
  if (isAskedAbout(places, state.cwd, placeOf(scene, pathArgument(input)))) return result
  const lines = result.content.split('\n')
  const open = lines.filter((line) => {
    const [, file] = /^(.+?):(?=\d+:| )/.exec(line) ?? []
    return !file || kindOfFile(places, path.resolve(state.cwd, file)) !== 'private'
  })
  return open.length < lines.length ? { ...result, content: [...open, note].join('\n') } : result
}

/** Whoever names such a place, or one around the project with keys in it, has asked the person, and sees all. */
const isAskedAbout = (places: Places, cwd: string, searched: string): boolean =>
  kindOfFile(places, searched) === 'private' ||
  (!isInside(places.follow(cwd), places.follow(searched)) && holdsKeys(places, searched))
