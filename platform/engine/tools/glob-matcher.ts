import { matchesGlob } from 'node:path'

/**
 * Tells whether a path fits a glob, hidden files and folders too. A pattern without a folder fits names at any depth. A
 * Mac writes "ä" as two characters, which makes no difference.
 */
export function globMatcher(pattern: string): (path: string) => boolean {
  const anywhere = pattern.includes('/') ? pattern.replace(/^\.\//, '') : `**/${pattern}`
  // "[id]" may stand for one character or for itself: web projects have folders with such names.
  const readings = [...new Set([anywhere, anywhere.replaceAll('[', '[[]')])].map(unhide)
  return (path) => readings.some((reading) => matchesGlob(unhide(path), reading))
}

/** Wildcards pass over names that begin with a dot, so in pattern and path alike they begin with something else. */
const unhide = (path: string) => path.normalize('NFC').replace(/(^|[/{,])(?=\.)/g, '$1\x01')
