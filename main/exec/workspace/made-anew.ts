import path from 'node:path'
import { slashed } from '#platform/engine/tools/resolve-links.ts'
import { isInside } from './paths.ts'

/** Names of what programs make anew, so that it is no loss. */
export const madeAnew =
  /(?:^|\/)(?:node_modules|dist|build|out|target|coverage|te?mp|logs?|venv|__pycache__|\.(?!env)[^/]+)(?:\/|$)|\.(?:log|tmp|pyc|o|map|tsbuildinfo)$/
/** Only programs write there, with git and without. */
const caches = /(?:^|\/)(?:node_modules|__pycache__|\.\w*cache)\//

export const isMadeAnew = (file: string, project: string): boolean =>
  file !== project && madeAnew.test(nameIn(project, file))

export const isCached = (file: string, project: string): boolean => caches.test(nameIn(project, file))

/** The project itself may lie in a folder of any name. */
const nameIn = (project: string, file: string) =>
  isInside(project, file) ? slashed(path.relative(project, file)) : path.basename(file)
