import { homedir } from 'node:os'
import path from 'node:path'
import { slashed } from '#platform/engine/tools/resolve-links.ts'
import { isInside } from './paths.ts'

/** Names of what programs make anew, so that it is no loss. A history of commits isn't, though it is hidden, too. */
export const madeAnew =
  /(?:^|\/)(?:node_modules|dist|build|out|target|coverage|te?mp|logs?|venv|__pycache__|\.(?!env|(?:git|hg|jj|svn)(?:\/|$))[^/]+)(?:\/|$)|\.(?:log|tmp|pyc|o|map|tsbuildinfo)$/
/** Only programs write there, with git and without. */
export const caches = /(?:^|\/)(?:node_modules|__pycache__|\.(?:\w*cache|next|nuxt|svelte-kit|angular|turbo))(?:\/|$)/

/** Where programs keep what is theirs in a home folder, and write at any time. Elsewhere such folders are hidden. */
const ofPrograms: Partial<Record<NodeJS.Platform, string>> = { darwin: 'Library', win32: 'AppData' }

export const isOfPrograms = (folder: string): boolean =>
  path.relative(homedir(), folder) === ofPrograms[process.platform]

export const isMadeAnew = (file: string, project: string): boolean =>
  file !== project && madeAnew.test(nameIn(project, file))

/** Of it, what only programs write: builds and logs. People keep settings of their own in `.vscode` and the like. */
export const isOutput = (file: string, project: string): boolean =>
  isCached(file, project) || (isMadeAnew(file, project) && !/(?:^|\/)\./.test(nameIn(project, file)))

export const isCached = (file: string, project: string): boolean => caches.test(nameIn(project, file))

/** The project itself may lie in a folder of any name. */
const nameIn = (project: string, file: string) =>
  isInside(project, file) ? slashed(path.relative(project, file)) : path.basename(file)
