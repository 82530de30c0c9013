import path from 'node:path'
import { slashed } from '#platform/engine/tools/resolve-links.ts'
import { isInside } from './paths.ts'

export interface Surroundings {
  readonly workspace: string
  readonly home: string
  /** The system asks the person before a program looks into the folders of the table below. */
  readonly guardsPrivateFolders: boolean
}

/** Whoever walks through them reads the whole computer. */
const broadFolders = ['/', '/Users', '/Volumes', '/System/Volumes/Data']
/** From the home folder, in lower case. */
const privateFolders = [
  ...['desktop', 'documents', 'downloads', 'photos', 'pictures', 'movies', 'music'],
  ...[
    ...['mail', 'messages', 'calendars', 'contacts', 'reminders', 'safari', 'homekit', 'identityservices'],
    ...['personalizationportrait', 'suggestions', 'cookies', 'photos', 'containers', 'group containers'],
    'mobile documents',
  ].map((name) => `library/${name}`),
  ...[...['addressbook', 'callhistorydb', 'mobilesync', 'com.apple.tcc', 'fileprovider', 'clouddocs']].map(
    (name) => `library/application support/${name}`,
  ),
]
/** Their other folders are free. */
const privateParents = ['library', 'library/application support']

/** What a call or command names, when that is the whole computer, the home folder or a private folder outside the workspace. */
export function findBroadPath(named: string, around: Surroundings): string | undefined {
  const text = withoutQuotes(named)
  if (!text) return
  const { home } = around
  // Spelled out, they are meant as a whole, also in a workspace that holds them.
  const isWhole = /^(~\/?|\$HOME|\$\{HOME\})$/.test(text) || [...broadFolders, home, `${home}/`].includes(text)
  return isWhole || isBroad(path.resolve(around.workspace, withHome(text, home)), around) ? text : undefined
}

function isBroad(file: string, { workspace, home, guardsPrivateFolders }: Surroundings): boolean {
  const homeFolder = path.resolve(home)
  if (isInside(path.resolve(workspace), file)) return false
  // On Windows each drive has a root.
  if (broadFolders.includes(file) || file === path.dirname(file) || file === homeFolder) return true
  if (!guardsPrivateFolders || !isInside(homeFolder, file)) return false
  const fromHome = slashed(path.relative(homeFolder, file)).toLowerCase()
  return privateParents.includes(fromHome) || privateFolders.some((folder) => `${fromHome}/`.startsWith(`${folder}/`))
}

export const withoutQuotes = (text: string): string => text.trim().replace(/^['"]|['"]$/g, '')

/** As a command line reads it. */
export const withHome = (text: string, home: string): string =>
  text.replace(/^(~|\$HOME|\$\{HOME\})(?=\/|$)/, () => home)
