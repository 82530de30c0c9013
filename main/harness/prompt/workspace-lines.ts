/*
 * Shrinks markdown sections to a byte budget by taking lines or list items out of their text. A
 * budget under 48 bytes, or a section with nothing that fits, gives "".
 */
import { cutUtf8Prefix, shortened } from './short-text.ts'

/** Sections on the working folder, each in one line for a small window. Sizes are in bytes. */

const smallestBudget = 48
const smallestRoom = 16

export const gitSnapshotTitle = '# Workspace Git Snapshot'

export function summarizeGitSnapshotForSmallContext(section: string, budget: number): string {
  const lines = section.split('\n')
  const commits = lines.findIndex((line) => line.startsWith('Recent commits:'))
  // The title is matched by its beginning, since the section adds a remark behind it. Without a
  // line of commits everything below the title stays.
  const state = lines.slice(0, commits < 0 ? undefined : commits).filter((line) => !line.startsWith(gitSnapshotTitle))
  const body = state.join('\n').trim()
  const room = roomAfter('Git:\n', budget)
  if (!body || room === 0) return ''
  const isWhole = Buffer.byteLength(body) <= room
  // Four bytes are held back for the three dots: a budget of 100 leaves 95 after the prefix, so 91
  // of the body stay and the result has at most 99.
  return `Git:\n${isWhole ? body : `${cutUtf8Prefix(body, room - 4).trimEnd()}...`}`
}

export function summarizeLandmarksForSmallContext(section: string, budget: number): string {
  const prefix = 'Landmarks: '
  let left = roomAfter(prefix, budget)
  const names = listItems(section).map((item) => item.replace(/\s*\([^()]*\)$/, '').trim())
  const fitting: string[] = []
  for (const name of names.filter(Boolean)) {
    // From the second name on, ", " costs two bytes more. The first name that doesn't fit ends the
    // list, even if a shorter one follows.
    left -= Buffer.byteLength(name) + (fitting.length > 0 ? 2 : 0)
    if (left < 0) break
    fitting.push(name)
  }
  return fitting.length > 0 ? prefix + fitting.join(', ') : ''
}

export function summarizeRepositoriesForSmallContext(section: string, budget: number): string {
  const names = listItems(section)
  if (budget < smallestBudget || names.length === 0) return ''
  return shortened(`Workspace repos: ${names.join(', ')}`, budget)
}

function roomAfter(prefix: string, budget: number): number {
  const room = budget - Buffer.byteLength(prefix)
  return budget >= smallestBudget && room > smallestRoom ? room : 0
}

const listItems = (section: string) =>
  section.split('\n').flatMap((line) => {
    const item = line.trim()
    return item.startsWith('- ') ? [item.slice(2).trim()] : []
  })
