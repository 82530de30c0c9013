import { homedir } from 'node:os'
import type { MatchesFoundEvent } from '#platform/engine/index.ts'
import { holdsKeys, kindOfFile, type Places, placesHere } from '../../exec/effects/places.ts'
import { secretFolders } from '../../exec/sandbox/host-shell-sandbox.ts'
import { isInside } from '../../exec/workspace/paths.ts'
import type { HarnessPluginContext } from '../context.ts'

const note = '(Matches in places with keys or passwords are left out.)'

/** Leaves out what a search has found in places with keys, which a home folder has. */
export function leaveOutPrivateMatches(harness: HarnessPluginContext, event: MatchesFoundEvent): void {
  const { cwd } = harness.sessionState(event.sessionID)
  const places = placesHere([cwd], secretFolders(homedir()))
  if (isAskedAbout(places, cwd, event.searched)) return
  const open = event.files.filter((file) => kindOfFile(places, file) !== 'private')
  if (open.length < event.files.length) event.note = note
  event.files = open
}

/** Whoever names such a place, or one around the project with keys in it, has asked the person, and sees all. */
const isAskedAbout = (places: Places, cwd: string, searched: string): boolean =>
  kindOfFile(places, searched) === 'private' ||
  (!isInside(places.follow(cwd), places.follow(searched)) && holdsKeys(places, searched))
